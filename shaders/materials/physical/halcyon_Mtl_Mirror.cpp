/*
 * Reflects like a perfect mirror, tinted by one colour. shade traces a single reflection, while
 * sampleScattering hands the mirror direction to the caller as a sample to follow.
 * evaluateScattering writes no value, because a direction chosen elsewhere practically never meets
 * the one a mirror reflects.
 */
#include "shaders/shared/Blocks.h"
#include "shaders/shared/Microfacet.h"

namespace zbq {

using namespace shading;

struct halcyon_Mtl_Mirror final
    : Material<halcyon_Mtl_Mirror, kShade | kTransmission | kEvaluate | kSample> {
  Occlusion occlusion;
  static constexpr auto uv1 = ClassicVaryings::uv1;
  static constexpr auto vtxcolor = ClassicVaryings::vtxcolor;
  Masking masking;
  bool NacreneAODisable = false;
  Clipping clipping;
  Vec3f u_tintColor;
  Tint tint;
  static constexpr Varying<Vec2f> uv{24};
  ZBQ_PARAMETERS(occlusion, uv1, vtxcolor, masking, NacreneAODisable, clipping, u_tintColor, tint,
                 uv)

  void shade(ShadingServices& services, ShadingContext& context) const override {
    const Hit hit(context, *this);
    shadeMasked(services, context, hit, masking, occlusion, tint, [&] {
      // A bumped normal could send the reflection into the surface, so it is kept above the
      // geometric one.
      const Vec3f direction = reflectAboveSurface(hit.ray, hit.geometricNormal, hit.normal);
      const float importance = maxComponent(u_tintColor);
      return SurfaceLight{u_tintColor * services.traceReflection(hit.point, direction, importance)};
    });
  }

  void transmission(ShadingServices&, ShadingContext& context) const override {
    context.transmission = masking.evaluateMasking(context, uv(context));
  }
  bool isOpaque() const override { return masking.isOpaque(); }

  void evaluateScattering(ShadingServices&, ShadingContext& context) const override {
    if (!clipping.cutsAway(context)) masking.cutsAway(context, uv(context));
  }

  void sampleScattering(ShadingServices&, ShadingContext& context) const override {
    if (clipping.cutsAway(context) || masking.cutsAway(context, uv(context))) return;
    // Negative when the ray comes from behind the shading normal; such rays are reflected too.
    const float cosine = -dot(context.rayDirection, context.shadingNormal);
    context.sampleKind = kNoLobe;
    // The cosine is a divisor below, so rays along the surface give no sample.
    if (!context.allowMirrorSample || std::fabs(cosine) < 1e-6f) return;
    context.sampleDirection = reflectVector(context.rayDirection, context.shadingNormal);
    // Cancels the cosine that the sample is weighted with: a tint of 0.8 at cosine 0.5 gives 1.6,
    // and 1.6 * 0.5 = 0.8. From behind both factors are negative and the product is the same.
    context.sampleValue = u_tintColor / cosine;
    context.sampleCosine = cosine;
    context.sampleInversePdf = 1;
    context.sampleKind = kMirror;
  }
};

}  // namespace zbq

ZBQ_EXPORT_SHADER(halcyon_Mtl_Mirror)
