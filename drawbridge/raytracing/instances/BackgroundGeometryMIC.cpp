/*
 * Feeds the shader of the dome and the ground: first the channels shared through LegacyBaseMIC,
 * then the table of plain values, and last the picture that reflections see.
 */
#include "drawbridge/raytracing/instances/BackgroundGeometryMIC.h"

namespace krDrawBridge::RayTracing {
namespace {

constexpr UniformRow kRows[] = {
    {"diffuse_texture_gain_source", 0, "diffuseTextureGainSource"},
    {"diffuse_texture_gain_color", Vec3f(1), "diffuseTextureGainColor", UniformRow::kDisplayColor},
    {"diffuse_texture_gain_value", 1.f, "diffuseTextureGainValue"},
    {"diffuse_texture_sat_value", 1.f, "diffuseTextureSatValue"},
    {"envShadow_intensity", 1.f, "shadowIntensity"},
    {"envShadow_color", Vec3f(0), "shadowColor"},
    {"receiveshadow", 1.f, "receiveShadow"},
    {"draw_mere_shadow", false}};

}  // namespace

BackgroundGeometryMIC::BackgroundGeometryMIC() : m_plain(this, kRows) {}

void BackgroundGeometryMIC::updateUniforms(UniformWriter& shader) {
  LegacyBaseMIC::updateUniforms(shader);
  m_plain.upload(shader);
  const bool hasPicture = shader.setTexture("reflectLatlong", m_reflected, {.isPanorama = true});
  // Both conditions count: without a picture the switch stays false even if the parameter asks for
  // it, so reflections don't rely on a texture that isn't there.
  shader.set("useOverriddenReflection", hasPicture && *m_usesReflected);
}

}  // namespace krDrawBridge::RayTracing
