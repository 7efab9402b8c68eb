/*
 * Shades thin glass by mixing a mirrored ray with one that goes straight on, using a reflectance
 * that does not change with the angle. shade passes shadeGlazingLighting to shadeMasked as a
 * callback; it adds up highlights, the traced reflection and what lies behind. evaluateScattering
 * shares lightShare with it, while sampleScattering picks one of the two rays. The split comes
 * from glazingReflectance throughout, with the remainder going through the sheet.
 */
#include "shaders/shared/Blocks.h"
#include "shaders/shared/Microfacet.h"

namespace zbq {

using namespace shading;

// Thin glass modelled as a single sheet: both sides look alike and nothing is bent.
struct halcyon_Mtl_Glazing final
    : Material<halcyon_Mtl_Glazing, kShade | kTransmission | kEvaluate | kSample>,
      ClassicVaryings {
  Occlusion occlusion;
  Masking masking;
  bool NacreneAODisable = false;
  Clipping clipping;
  float u_reflectance = 0.1f;
  Vec3f u_reflectColor{1, 1, 1}, u_refractColor{1, 1, 1};
  float u_rough = 0.0001f;  // squared width of the highlights
  float u_level = 1;        // divides the reflectance; root taken of the map's colour
  bool u_transmittanceMapEnable = false;
  Texture2D u_transmittanceMap;
  Mat3f u_transmittanceTransform;
  float u_transmittanceAmount = 1;
  Tint tint;
  ZBQ_PARAMETERS(occlusion, uv1, vtxcolor, masking, NacreneAODisable, bitangent, tangent, uv,
                 clipping, u_reflectance, u_reflectColor, u_refractColor, u_rough, u_level,
                 u_transmittanceMapEnable, u_transmittanceMap, u_transmittanceTransform,
                 u_transmittanceAmount, tint)

  void shade(ShadingServices& services, ShadingContext& context) const override;
  void transmission(ShadingServices& services, ShadingContext& context) const override;
  void evaluateScattering(ShadingServices& services, ShadingContext& context) const override;
  void sampleScattering(ShadingServices& services, ShadingContext& context) const override;

 private:
  // Zero and negative levels count as 1, because the level is used as a divisor for the
  // reflectance and for the root's exponent.
  float level() const { return u_level > 0 ? u_level : 1; }
  // The reflectance is squared: the default 0.1 at level 1 gives 0.01, which leaves 0.99 to go
  // through. Without the clamp a small level could push the share above 1 and make the remainder
  // negative.
  float glazingReflectance() const { return clampUnit(u_reflectance * u_reflectance / level()); }
  Vec3f transmittedColor(const ShadingContext& context) const;
  SurfaceLight shadeGlazingLighting(ShadingServices& services, const ShadingContext& context) const;
  // Share of the light from wi that goes to the viewer.
  float lightShare(const Frame& frame, const ShadingContext& context, const Vec3f& wi) const {
    const Vec3f wo = -worldToFrame(frame, context.rayDirection);
    // Equal indices on both sides stand for a sheet that bends nothing.
    return evaluateDielectricLobes(wo, wi, 1, 1, u_rough).weighted(glazingReflectance());
  }
};

// An enabled map replaces u_refractColor instead of tinting it.
Vec3f halcyon_Mtl_Glazing::transmittedColor(const ShadingContext& context) const {
  if (!u_transmittanceMapEnable) return u_refractColor;
  const Vec4f texel = sampleTextureUV(u_transmittanceMap, uv(context), u_transmittanceTransform);
  const auto root = [&](float c) {
    // Level 2 takes the square root, so a texel of 0.25 becomes 0.5. Negative products are raised
    // to 0 first, since a fractional power of them would be NaN.
    return std::pow(max(c * u_transmittanceAmount, 0), 1 / level());
  };
  return {root(texel.x), root(texel.y), root(texel.z)};
}

void halcyon_Mtl_Glazing::shade(ShadingServices& services, ShadingContext& context) const {
  shadeMasked(services, context, Hit(context, *this), masking, occlusion, tint,
              [&] { return shadeGlazingLighting(services, context); });
}

SurfaceLight halcyon_Mtl_Glazing::shadeGlazingLighting(ShadingServices& services,
                                                       const ShadingContext& context) const {
  const Vec3f& D = context.rayDirection;
  const Vec3f& P = context.position;
  const Vec3f& N = context.shadingNormal;
  const Frame frame =
      surfaceFrame(tangent(context), bitangent(context), context.objectTransform, N);

  Vec3f color;
  for (auto* light = services.lightSamples(0, P, N); light; light = light->next) {
    // Highlights are all that lights contribute directly to this glass, so these have nothing to
    // add.
    if (light->kind == kHighlightFree) continue;
    const float fade = grazingFade(light->direction, N, light->weight);
    if (fade <= 0) continue;
    const Vec3f wi = worldToFrame(frame, light->direction);
    color += lightShare(frame, context, wi) * fade * light->color;
  }

  const float reflected = glazingReflectance();
  const Vec3f reflectWeight = reflected * u_reflectColor;
  // A black weight saves the cost of tracing a ray; the ray behind the sheet is treated alike.
  if (reflectWeight != Vec3f())
    color += reflectWeight *
             services.traceReflection(P, reflectAboveSurface(D, context.geometricNormal, N),
                                      maxComponent(reflectWeight));
  const Vec3f throughWeight = (1 - reflected) * transmittedColor(context);
  // The w of 1 means fully covered, so nothing counts as open when no ray is traced.
  Vec4f behind(0, 0, 0, 1);
  if (throughWeight != Vec3f()) behind = services.traceBehind(P, D, maxComponent(throughWeight));
  return {.direct = color + throughWeight * behind.rgb(), .open = throughWeight * (1 - behind.w)};
}

// Depends on neither the angle nor the side that was hit, so no cosine is needed.
void halcyon_Mtl_Glazing::transmission(ShadingServices&, ShadingContext& context) const {
  const Vec3f through = (1 - glazingReflectance()) * u_refractColor;
  context.transmission = masking.openUp(through, context, uv(context));
}

void halcyon_Mtl_Glazing::evaluateScattering(ShadingServices&, ShadingContext& context) const {
  if (clipping.cutsAway(context) || masking.cutsAway(context, uv(context))) return;
  const Frame frame = surfaceFrame(tangent(context), bitangent(context), context.objectTransform,
                                   context.shadingNormal);
  const Vec3f wi = worldToFrame(frame, context.sampleDirection);
  context.sampleValue = Vec3f(lightShare(frame, context, wi));
  // The sampled direction may lie behind the sheet, where wi.z is negative.
  context.sampleCosine = std::fabs(wi.z);
}

void halcyon_Mtl_Glazing::sampleScattering(ShadingServices& services,
                                           ShadingContext& context) const {
  if (clipping.cutsAway(context) || masking.cutsAway(context, uv(context))) return;
  context.sampleKind = kNoLobe;
  const WantedLobes wanted(context);
  const float cosine = -dot(context.rayDirection, context.shadingNormal);
  // An edge-on ray is refused because the value is divided by this cosine below.
  if ((!wanted.reflection && !wanted.transmission) || std::fabs(cosine) < 1e-6f) return;

  const float reflected = glazingReflectance();
  float weight = 1;
  bool reflects = wanted.reflection;
  // With both lobes wanted, the random choice stands in for the share and the weight stays 1;
  // otherwise the one wanted lobe carries its share as weight.
  if (wanted.reflection && wanted.transmission)
    reflects = services.randomFloat() <= reflected;
  else
    weight = wanted.reflection ? reflected : 1 - reflected;

  const Vec3f& D = context.rayDirection;
  context.sampleDirection = reflects ? reflectVector(D, context.shadingNormal) : D;
  // Value times sampleCosine must come out as the bare weight and colour: at a cosine of 0.5 a
  // weight of 1 is stored as 2. The cosine keeps its sign, which cancels in that product for hits
  // from behind.
  context.sampleValue = weight / cosine * (reflects ? u_reflectColor : u_refractColor);
  context.sampleCosine = cosine;
  context.sampleInversePdf = 1;
  context.sampleKind = reflects ? kMirror : kStraight;
}

}  // namespace zbq

ZBQ_EXPORT_SHADER(halcyon_Mtl_Glazing)
