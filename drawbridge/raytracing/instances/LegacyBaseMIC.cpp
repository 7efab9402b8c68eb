/*
 * Uploads what the materials on LegacyBaseMIC share: diffuse and specular as a colour with an
 * optional map, bump as a map alone, then the table of adjustments to the environment's light. The
 * names of a channel's uniforms grow from its prefix, so "diffuse" fills diffuseColor and
 * diffuseMode. Whether a diffuse picture is in use is kept in m_showsDiffusePicture, which
 * subclasses may rely on only after this update has run.
 */
#include "drawbridge/raytracing/instances/LegacyBaseMIC.h"

namespace krDrawBridge::RayTracing {
namespace {

constexpr auto kColor = UniformRow::kDisplayColor;

constexpr UniformRow kRows[] = {
    {"bump_proj_matrix_inverse", Mat4f(), "bumpTextureMatrixInverse"},
    {"bump_scale", 1.f, "bumpDepth"},

    {"global_ibl_contrast_pivot", Vec3f(1), "globalIBLContrastPivot"},
    {"global_ibl_contrast_value", 1.f, "globalIBLContrastValue"},
    {"global_ibl_gain_color", Vec3f(1), "globalIBLGainColor"},
    {"global_ibl_gain_source", 0, "globalIBLGainSource"},
    {"global_ibl_gain_value", 1.f, "globalIBLGainValue"},
    {"global_ibl_sat_value", 1.f, "globalIBLSatValue"},
    {"global_ibl_matrix", Mat3f(), "globalIBLMatrix"},

    {"diffuse_ibl_gain_color", Vec3f(1), "diffuseIBLGainColor", kColor},
    {"diffuse_ibl_contrast_pivot", Vec3f(1), "diffuseIBLContrastPivot"},
    {"diffuse_ibl_contrast_value", 1.f, "diffuseIBLContrastValue"},
    {"diffuse_ibl_gain_source", 0, "diffuseIBLGainSource"},
    {"diffuse_ibl_gain_value", 1.f, "diffuseIBLGainValue"},

    {"specular_ibl_gain_color", Vec3f(1), "specularIBLGainColor", kColor},
    {"specular_ibl_contrast_pivot", Vec3f(1), "specularIBLContrastPivot"},
    {"specular_ibl_contrast_value", 1.f, "specularIBLContrastValue"},
    {"specular_ibl_gain_source", 0, "specularIBLGainSource"},
    {"specular_ibl_gain_value", 1.f, "specularIBLGainValue"},

    {"reflect_ibl_channel_gain_color", Vec3f(1), "reflectIBLChannelGainColor", kColor},
    {"reflect_ibl_channel_gain_source", 0, "reflectIBLChannelGainSource"},
    {"reflect_ibl_channel_gain_value", 1.f, "reflectIBLChannelGainValue"},
    {"reflect_ibl_channel_sat_value", 1.f, "reflectIBLChannelSatValue"}};

// A channel has its plain colour where there is no picture, and beyond the edges of one. Returns
// whether there is one.
bool uploadColorChannel(UniformWriter& shader, const std::string& name, const Vec3f& displayColor,
                        const MappedTexture& map) {
  constexpr int kConstant = 0;
  // Made linear once and used twice, as the channel's colour and as the border of its map, so that
  // the two match where the picture ends.
  const Vec3f color = AShader::linearizeColor(displayColor);
  const bool isMapped = map.projection() > 0;
  // An unmapped channel stops at the first test and uploads no texture.
  const bool hasPicture = isMapped && map.upload(shader, name, {color, 1}, true);
  shader.set((name + "Color").c_str(), color);
  // A map with projection 2 sends 2 if its picture could be set and 0 if not, so the shader then
  // shows the plain colour. An unmapped channel sends its projection as it is.
  shader.set((name + "Mode").c_str(), isMapped && !hasPicture ? kConstant : map.projection());
  return hasPicture;
}

}  // namespace

LegacyBaseMIC::LegacyBaseMIC() : m_plain(this, kRows) {
  // The order of these calls is the order of the indices that varying and varyingType answer to.
  // Layers further up put their own attributes in front.
  addVarying("bitangent", kThree);
  addVarying("tangent", kThree);
  addVarying("uv", kTwo);
}

void LegacyBaseMIC::updateUniforms(UniformWriter& shader) {
  m_showsDiffusePicture = uploadColorChannel(shader, "diffuse", *m_diffuseColor, m_diffuse);
  uploadColorChannel(shader, "specular", *m_specularColor, m_specular);
  shader.set("bumpMode", m_bump.projection());
  if (m_bump.projection() > 0) m_bump.upload(shader, "bump", Vec4f(0.5f), false);  // no slope
  m_plain.upload(shader);
}

}  // namespace krDrawBridge::RayTracing
