/*
 * Turns the parameters of the system's own material into uniforms. The update starts in
 * LegacyBaseMIC, which uploads the shared channels and notes whether a diffuse picture is in use.
 * The plain table follows, then three helpers work out the values that hang on several parameters
 * at once: lighting with clear coat, reflection, and transparency. The occlusion and masking
 * layers come last. uploadTransparency reads the note about the diffuse picture, so the base call
 * has to stay ahead of it.
 */
#include "drawbridge/raytracing/instances/LumivistLegacyMIC.h"

#include <cmath>

namespace krDrawBridge::RayTracing {
namespace {

constexpr auto kColor = UniformRow::kDisplayColor;

// Only values that depend on no other parameter belong here; those that do are worked out in the
// helpers below.
constexpr UniformRow kRows[] = {
    {"transparency_no_highlights", false, "transparencyBlocksHighlights"},
    {"transparency_refractive_index", 1.f, "refractiveIndex"},
    {"transparency_simulate_thickness", 0.f, "simulatedThickness"},
    {"reverse_normal", false, "reverseNormal"},
    {"automatic", false, "faceForward"},
    {"automatic2", false, nullptr},
    {"normals_only", false, "showNormalsOnly"},
    {"envShadow_intensity", 1.f, "shadowIntensity"},
    {"envShadow_color", Vec3f(0), "shadowColor"},
    {"receiveshadow", 1.f, "receiveShadow"},
    {"triplanar_XY", false, "triplanarXY"},

    {"diffuse_light_gain_value", 1.f, "diffuseLightGainValue"},
    {"diffuse_texture_tint_color", Vec3f(1), "diffuseTextureTintColor", kColor},
    {"diffuse_IBL_channel_contrast_pivot", Vec3f(0.5f), "diffuseIBLChannelContrastPivot"},
    {"diffuse_IBL_channel_contrast_value", 1.f, "diffuseIBLChannelContrastValue"},
    {"diffuse_IBL_channel_gain_color", Vec3f(1), "diffuseIBLChannelGainColor", kColor},
    {"diffuse_IBL_channel_gain_source", 0, "diffuseIBLChannelGainSource"},
    {"diffuse_IBL_channel_gain_value", 1.f, "diffuseIBLChannelGainValue"},
    {"diffuse_IBL_channel_sat_value", 1.f, "diffuseIBLChannelSatValue"},

    {"specular_light_gain_value", 1.f, "specularLightGainValue"},
    {"specular2_light_gain_value", 1.f, "specular2LightGainValue"},
    {"specular_IBL_channel_contrast_pivot", Vec3f(0.5f), "specularIBLChannelContrastPivot"},
    {"specular_IBL_channel_contrast_value", 1.f, "specularIBLChannelContrastValue"},
    {"specular_IBL_channel_gain_color", Vec3f(1), "specularIBLChannelGainColor", kColor},
    {"specular_IBL_channel_gain_source", 0, "specularIBLChannelGainSource"},
    {"specular_IBL_channel_gain_value", 1.f, "specularIBLChannelGainValue"},
    {"specular_IBL_channel_sat_value", 1.f, "specularIBLChannelSatValue"},

    {"reflect_reflect_light", false, "reflectLight"},
    {"fresnel", Vec4f(0, 1, 3, 1)},
    {"clearCoat_fresnel", Vec4f(0, 1, 3, 1)},
    {"reflect_type", 0, "reflectType"},
    {"reflect_absorb", 1.f, "reflectAbsorb"},
    {"reflect_IBL_channel_gain_color", Vec3f(1), "reflectIBLChannelGainColor", kColor},
    {"reflect_IBL_channel_gain_source", 0, "reflectIBLChannelGainSource"},
    {"reflect_IBL_channel_gain_value", 1.f, "reflectIBLChannelGainValue"},

    {"HDR_snapshot", false, nullptr},
    {"RT_global_illumination_intensity", 0.3f, "globalIllumIntensity"},
    {"self_illuminance", false, "selfIlluminance"}};

// The shader's code for what lights a channel.
int lightingMode(bool environment, bool lights) {
  // The codes are not bit flags: both sources together give 0 and neither gives -1. The material's
  // defaults, environment on and lights off, give 2.
  constexpr int kNothing = -1, kBoth = 0, kLights = 1, kEnvironment = 2;
  if (environment) return lights ? kBoth : kEnvironment;
  return lights ? kLights : kNothing;
}

// By Beer's law: what is absorbed for each unit of length, so that `left` is left after `depth`.
float absorbance(float left, float depth) {
  // For a positive depth the clamp below keeps real absorbances above zero, so -1 can't be
  // mistaken for one.
  constexpr float kOpaque = -1;
  constexpr float kHalfStep = 0.5f / 255;  // keeps the logarithm of black finite
  // The test for zero also prevents a division by it. With 0.5 left after a depth of 2 the result
  // is 0.693 / 2, about 0.35; black at depth 1 gives about 6.23 instead of infinity.
  return depth == 0 ? kOpaque : -std::log(zbq::clamp(left, kHalfStep, 1 - kHalfStep)) / depth;
}

}  // namespace

LumivistLegacyMIC::LumivistLegacyMIC() : m_plain(this, kRows) {}

void LumivistLegacyMIC::updateUniforms(UniformWriter& shader) {
  LegacyBaseMIC::updateUniforms(shader);
  m_plain.upload(shader);
  uploadLighting(shader);
  uploadReflection(shader);
  uploadTransparency(shader);
  shader.set("faceLight", false);
  shader.set("usingHDRbuffer", true);
  // This class overrides the layers' version, so without this call neither the occlusion nor the
  // decal would reach the shader.
  AmbientOcclusionExtension::updateUniforms(shader);
}

void LumivistLegacyMIC::uploadLighting(UniformWriter& shader) const {
  shader.setTexture("diffuseIBLCube", m_diffuseCube);
  shader.setTexture("specularIBLCube", m_specularCube);
  shader.set("IBLDiffMode", lightingMode(*m_diffuseIBL, *m_diffuseLight));
  shader.set("IBLSpecMode", lightingMode(*m_specularIBL, *m_specularLight));
  // True only when all five sources of light are off. The clear coat has no say in it.
  shader.set("unlitSurface", !*m_diffuseLight && !*m_diffuseIBL && !*m_specularLight &&
                                 !*m_specularIBL && *m_reflectSource == ReflectSource::kNone);
  // Rolloff goes first and eccentricity second; with the defaults this is (0.5, 0.25, 0).
  shader.set("specularREG", Vec3f(*m_rolloff, *m_eccentricity, 0));
  shader.set("specular2REG", Vec3f(*m_coatRolloff, *m_coatEccentricity, 0));
  // Only kColor takes the coat's colour from the parameter. kNone gives black, which leaves no
  // coat, and the remaining sources give white.
  if (*m_coatSource == ColorSource::kColor)
    shader.setColor("specular2Color", *m_coatColor);
  else
    shader.set("specular2Color", Vec3f(*m_coatSource == ColorSource::kNone ? 0 : 1));
}

void LumivistLegacyMIC::uploadReflection(UniformWriter& shader) const {
  // kNone counts as uniform too: together with the zero reflectivity below it switches reflection
  // off, while kFresnel leaves the strength to the curve.
  shader.set("useUniformReflectivity", *m_reflectSource != ReflectSource::kFresnel);
  shader.set("reflectivityColor",
             Vec3f(*m_reflectSource == ReflectSource::kNone ? 0 : *m_reflectValue));
  // The parameter is squared, so 0.5 arrives as 0.25 and low settings are spread more finely.
  shader.set("surfaceRoughness", *m_roughness * *m_roughness);
  const bool hasPicture =
      shader.setTexture("reflectOverride", m_reflectOverride, {.wrapV = TextureSettings::kEdge});
  // The texture is uploaded whatever the switch says, but used only if it exists and the parameter
  // asks for it.
  shader.set("useReflectOverride", hasPicture && *m_usesReflectOverride);
}

void LumivistLegacyMIC::uploadTransparency(UniformWriter& shader) const {
  const ColorSource source = *m_transparencySource;
  const bool hasColor = source == ColorSource::kColor || source == ColorSource::kTexture;
  // When absorption alone is to count, white takes the place of the transparency colour, whatever
  // the source. Otherwise kNone and kAlpha get black, which is also the parameter's default.
  const Vec3f color = *m_absorbs && *m_absorbsOnly ? Vec3f(1)
                      : hasColor                   ? *m_transparencyColor
                                                   : Vec3f(0);
  // The upload stands first, so it runs for every source; its result counts only for kTexture. The
  // colour serves as the border here as well.
  const bool fromPicture = m_transparency.upload(shader, "transparency", {color, 1}, false) &&
                           source == ColorSource::kTexture;
  // The alpha comes from the diffuse picture, so without one this source has nothing to read.
  const bool fromAlpha = m_showsDiffusePicture && source == ColorSource::kAlpha;
  shader.set("transparencyColor", color);
  shader.set("transparencyMode", fromPicture ? m_transparency.projection() : 0);
  shader.set("transparencyFromDiffuse", fromAlpha);
  // Inversion applies to values read from a picture; a plain colour is never turned round.
  shader.set("transparencyInvert", (fromPicture || fromAlpha) && *m_invertsTransparency);

  const Vec3f left = linearizeColor(*m_absorbanceColor);
  const float depth = *m_absorbanceDepth;
  // Each colour channel is absorbed at its own rate, which gives the tint. Zero means that nothing
  // is absorbed, unlike the -1 that absorbance returns for a depth of zero.
  shader.set("absorbanceRGB", *m_absorbs
                                  ? Vec3f(absorbance(left.x, depth), absorbance(left.y, depth),
                                          absorbance(left.z, depth))
                                  : Vec3f(0));
}

}  // namespace krDrawBridge::RayTracing
