#include <cstdio>

#include "krOS/Environment.h"
#include "qvr/Fragments.h"
#include "qvr/Globals.h"
#include "qvr/raytracing/BrixtelProxy.h"
#include "qvr/raytracing/krEnvironment.h"

// What BrixtelProxy gives the ray tracer to shade with: materials, environment and backplate.
namespace krQVR {

using QVR::Brixtel::ARefCountedEnvironment;

krEnvironment& BrixtelProxy::environment() const {
  return static_cast<krEnvironment&>(*m_environment->Environment());
}

void BrixtelProxy::setClearColor(const vec4<float>& color) {
  const zbq::Vec3f opaque(color.x, color.y, color.z);
  if (m_clearColor != opaque) setDirty(kDirtyClearColor, true);
  m_clearColor = opaque;
}

void BrixtelProxy::setEnvironmentLight(const GroupRef& group) {
  environment().setEnvironmentLight(group);
  setDirty(kDirtyEnvironment, true);
}

void BrixtelProxy::setUseBackgroundGeometry(bool use) {
  environment().setUseBackgroundGeometry(use);
  setDirty(kDirtyEnvironment, true);
  if (krOS::GetEnvExists(u"LUMIVIST_DEBUG"))
    std::puts(use ? "Geometry Dome is being used." : "No Geometry Dome in the scene.");
}

AShader* BrixtelProxy::shownBackground() const {
  if (!getBXTFragment()) return nullptr;
  const InParameter* const input = getBXTFragment()->Input(ABrixtelFragment::PARAM_BACKGROUND());
  const auto* const background = dynamic_cast<ARefCountedEnvironment*>(input->AsObject());
  return background ? background->Environment() : nullptr;
}

void BrixtelProxy::showBackplate(bool on) {
  AShader* const shader = shownBackground();
  if (shader && setShaderParameterIfChanged<bool>(shader, u"is_shown", on)) shader->update();
}

void BrixtelProxy::updateBackplate(const vec2<float>& cameraScale, const vec2<float>& cameraOffset,
                                   const vec2<float>& curtainOffset, const vec2<float>& renderSize,
                                   const vec2<float>& viewportSize) {
  AShader* const shader = shownBackground();
  if (!shader) return;
  const std::pair<const char16_t*, vec2<float>> values[] = {{u"camera_scale", cameraScale},
                                                            {u"camera_offset", cameraOffset},
                                                            {u"curtain_offset", curtainOffset},
                                                            {u"render_size", renderSize},
                                                            {u"viewport_size", viewportSize}};
  bool changed = false;
  for (const auto& [name, value] : values)
    changed |= setShaderParameterIfChanged<zbq::Vec2f>(shader, name, zbq::Vec2f(value.x, value.y));
  if (changed) shader->update();
}

void BrixtelProxy::setRTUsePrecalculatedAO(bool use) {
  m_usePrecalculatedOcclusion = use;
  setDirty(kDirtyOcclusionSource, true);
}

void BrixtelProxy::drawMereShadow(bool on) {
  const IString name(u"draw_mere_shadow");
  for (AShader* material : Globals::instance().getMICs())
    if (setShaderParameterIfChanged<bool>(material, name, on)) material->update();
}

bool BrixtelProxy::realizeMICs(Materials& pending) {
  bool any = false;
  for (AShader* material : Globals::instance().getUnrealizedMICs()) {
    pending.insert(material);
    any |= Globals::instance().realizeMIC(material);
  }
  return any;
}

// Also values that are not marked as modified are compared: the backplate may be a new one.
void BrixtelProxy::updateBackplateMICParameters(Materials& pending) {
  AShader* const backplate = Globals::instance().getBackplateMIC();
  if (!backplate) return;
  forEachParameter(Globals::instance().getGlobalParameters(), [&](const ValueRef& value) {
    const IString& name = value->getName();
    if ((name == kBackplateTransform->String() &&
         setShaderParameterFromValue<zbq::Mat4f>(backplate, value)) ||
        (name == kCameraWindowSize->String() &&
         setShaderParameterFromValue<zbq::Vec2f>(backplate, value)))
      pending.insert(backplate);
    value->setProperty(krSupport::Parameter::kModified, false);
  });
}

void BrixtelProxy::updateMICSettings(Materials& pending) {
  const IString baked(u"usePrecalcAO"), traced(u"usingRaytracedAO");
  for (AShader* material : Globals::instance().getMICs()) {
    bool changed = setShaderParameterIfChanged<bool>(material, baked, m_usePrecalculatedOcclusion);
    changed |= setShaderParameterIfChanged<bool>(material, traced, !m_usePrecalculatedOcclusion);
    if (changed) pending.insert(material);
  }
}

// While a backplate is shown, what the environment has missed stays marked.
void BrixtelProxy::updateBackground(Materials& pending) {
  AShader* const backplate = Globals::instance().getBackplateMIC();
  auto* background = dynamic_cast<ARefCountedEnvironment*>(backplate);
  if (background) {
    if (m_clearColor &&
        setShaderParameterIfChanged<zbq::Vec3f>(backplate, u"background_color", *m_clearColor))
      pending.insert(backplate);
  } else {
    background = m_environment;
    if (takeDirty(kDirtyEnvironment) || environment().hasPictureChanged()) {
      environment().applyEnvironmentLight();
      environment().update();  // tells the shader whether there is a picture
    }
    if (takeDirty(kDirtyClearColor) && m_clearColor) environment().applyClearColor(*m_clearColor);
  }
  setInput(getBXTFragment(), kBackground, background);
}

// Replacing the background may have ended one of them.
void BrixtelProxy::updateMICs(const Materials& pending) {
  if (pending.begin() == pending.end()) return;
  const Materials alive = Globals::instance().getMICs();
  for (AShader* material : pending)
    if (alive.contains(material)) material->update();
}

}  // namespace krQVR
