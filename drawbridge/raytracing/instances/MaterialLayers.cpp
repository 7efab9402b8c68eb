/*
 * Works out for the decal and occlusion layers which mode the shader should use and uploads it
 * with the values that go with it. Both classes attach their parameters to the material that owns
 * them, and the layer templates call upload at each update.
 */
#include "drawbridge/raytracing/instances/MaterialLayers.h"

namespace krDrawBridge::RayTracing {
namespace {

constexpr UniformRow kOcclusionRows[] = {
    {"ambientOcclusionFactor", 1.f},
    {"ambientOcclusionColor", Vec3f(0), "ambientOcclusionColor", UniformRow::kDisplayColor},
    {"showAmbientOnly", false},
    {"usingRaytracedAO", false, nullptr}};

// These numbers go to the shader as they are, so their order matters.
enum OcclusionMode { kNothingBaked, kBakedTexture, kBakedVertices };

}  // namespace

DecalParameters::DecalParameters(ParameterContainer* owner)
    : m_map(owner, "decal"),
      m_source(owner, "decal_source", ColorSource::kColor),
      m_color(owner, "decal_color", Vec3f(0)),
      m_invert(owner, "decal_invert_texture", false) {}

void DecalParameters::upload(UniformWriter& shader) const {
  constexpr int kNoMask = -1, kConstantMask = 0;
  const int mode = isTextured(*m_source)             ? m_map.projection()
                   : *m_source == ColorSource::kNone ? kNoMask
                                                     : kConstantMask;
  shader.set("maskingMode", mode);
  if (mode <= kConstantMask || !m_map.hasPicture()) return;
  // The mask is the decal's opposite, hence the flipped switch below. Beyond the edge a plain
  // decal reads 0, which the shader inverts to 1; an inverted one reads 1 and is left alone.
  // Either way the layer is masked there.
  const Vec4f nothing(*m_invert ? 1 : 0);  // beyond its edge
  m_map.upload(shader, "masking", nothing, false);
  shader.set("maskingFromAlpha", *m_source == ColorSource::kAlpha);
  shader.set("maskingInvertTexture", !*m_invert);
  shader.set("maskingColor", Vec3f(1) - *m_color);
}

OcclusionParameters::OcclusionParameters(ParameterContainer* owner)
    : m_plain(owner, kOcclusionRows),
      m_texture(owner, "ambientOcclusionTexture"),
      m_mode(owner, "ambientOcclusionMode", kBakedTexture),
      m_useBaked(owner, "usePrecalcAO", true) {}

void OcclusionParameters::upload(UniformWriter& shader) const {
  const bool hasPicture =
      shader.setTexture("ambientOcclusionTexture", m_texture, {.linearize = false});
  // Only the texture mode needs a picture; occlusion baked into the vertices passes through
  // unchanged.
  const bool isMissing = *m_mode == kBakedTexture && !hasPicture;
  shader.set("ambientOcclusionMode", isMissing ? kNothingBaked : *m_mode);
  m_plain.upload(shader);
  shader.set("usePrecalcAO", *m_useBaked);
  shader.set("usingRaytracedAO", !*m_useBaked);
  shader.set("NacreneAODisable", true);  // an asset's own occlusion would come on top
}

}  // namespace krDrawBridge::RayTracing
