#include "qvr/raytracing/krEnvironment.h"

#include <cmath>

#include "krLinear/tolerances.h"
#include "qvr/Textures.h"

namespace krQVR {
namespace {

// What leaves the picture as it is.
constexpr zbq::Vec2f kNeutralContrast(0.5f, 1);  // pivot and factor
constexpr zbq::Vec3f kNeutralGain(1);
constexpr float kNeutralSaturation = 1;

enum GainMode { kNoGain, kGreyGain, kColoredGain };

GainMode gainMode(const zbq::Vec3f& gain) {
  if (gain == kNeutralGain) return kNoGain;
  const bool isGrey = std::abs(gain.x - gain.y) < krLinear::epsilonTolFlt &&
                      std::abs(gain.y - gain.z) < krLinear::epsilonTolFlt;
  return isGrey ? kGreyGain : kColoredGain;
}

}  // namespace

krEnvironment::krEnvironment()
    : m_reflectIBLContrast(kNeutralContrast),
      m_reflectIBLGain(kNeutralGain),
      m_reflectIBLSaturation(kNeutralSaturation) {
  addParameter("background_color", &m_background_color);
  addParameter("reflectIBLContrast", &m_reflectIBLContrast);
  addParameter("reflectIBLGainMode", &m_reflectIBLGainMode);
  addParameter("reflectIBLGain", &m_reflectIBLGain);
  addParameter("reflectIBLSaturation", &m_reflectIBLSaturation);
  addParameter("reflectLatlong", &m_reflectLatlong);
  addParameter("global_ibl_matrix", &m_global_ibl_matrix);
  addParameter("use_background_geometry", &m_use_background_geometry);
}

bool krEnvironment::updateHandle() {
  const bool isValid =
      hasValidHandle() || createNewBrixShader("halcyon_Env_Default", kShaderModule);
  set_hasLightRepresentation(m_reflectionMap.valid());
  AEnvironment::updateHandle();
  return isValid;
}

void krEnvironment::setEnvironmentLight(const GroupRef& group) {
  const GroupRef values = group ? group : new krSupport::ValueParameterGroup(u"", u"", u"");
  setShaderParameterFromGroup(this, u"global_ibl_matrix", values, u"globalIBLMatrix", zbq::Mat3f());
  applyIBLChannel(values, u"reflect");
}

// The channel's own gain only chooses the mode; the shader multiplies by the global one.
void krEnvironment::applyIBLChannel(const GroupRef& group, const IString& channel) {
  const IString gain = channel + u"IBLGain";
  setShaderParameterIfChanged<int>(this, channel + u"IBLGainMode",
                                   gainMode(groupValueOr(group, gain, kNeutralGain)));
  setShaderParameterIfChanged<zbq::Vec3f>(
      this, gain, zbq::Vec3f(groupValueOr(group, u"globalIBLGainValue", 1.0f)));

  const auto picture = groupValueOr(group, u"sourceImage", TextureInfo_UnifiedBitmap());
  ParameterTexture texture;
  if (picture.get_fileName() != "") texture.setLinkedTexture(&picture);
  setShaderParameterIfChanged(this, channel + u"Latlong", texture);

  const IString contrast = channel + u"IBLContrast", saturation = channel + u"IBLSaturation";
  setShaderParameterFromGroup(this, contrast, group, contrast, kNeutralContrast);
  setShaderParameterFromGroup(this, saturation, group, saturation, kNeutralSaturation);
}

void krEnvironment::applyEnvironmentLight() {
  zbq::Edit shader(getActiveShader());
  m_pictureFile = linkedFile(get_linked_texture_reflectLatlong());
  m_pictureTime = fileTimeOf(m_pictureFile.asWChar());
  m_reflectionMap = createLinkedTexture(get_linked_texture_reflectLatlong(), {.isPanorama = true});
  bindTexture(getActiveShader(), "reflectionLatlong", m_reflectionMap);
  shader->setUniform2f("reflectIBLContrast", get_reflectIBLContrast());
  shader->setUniform1i("reflectIBLGainMode", get_reflectIBLGainMode());
  shader->setUniform3f("reflectIBLGain", get_reflectIBLGain());
  shader->setUniform1f("reflectIBLSaturation", get_reflectIBLSaturation());
  shader->setUniform3x3f("globalIBLMatrix", false, get_global_ibl_matrix());
}

bool krEnvironment::hasPictureChanged() const {
  return fileTimeOf(m_pictureFile.asWChar()) != m_pictureTime;
}

void krEnvironment::applyClearColor(const zbq::Vec3f& color) {
  set_background_color(color);
  zbq::Edit(getActiveShader())->setUniform3f("backgroundColor", color);
}

void krEnvironment::setUseBackgroundGeometry(bool use) {
  set_use_background_geometry(use);
  zbq::Edit(getActiveShader())->setUniform1b("useBackgroundGeometry", use);
}

}  // namespace krQVR
