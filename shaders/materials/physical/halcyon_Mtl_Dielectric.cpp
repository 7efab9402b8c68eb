/*
 * Shades clear solids that reflect and refract, for rays arriving from outside or from within.
 * Shading, evaluation and sampling build the same bumped frame, take their two indices from media
 * and split the light with dielectricFresnel; transmission works from the unbumped normal. shade
 * leaves absorption and the wets flag in the context, then hands the lighting to shadeMasked as a
 * callback. Hits on the back side also lose light over the distance from the ray's origin, which
 * is the way travelled inside. The methods change no member, so results leave through the context
 * or the return value.
 */
#include "shaders/shared/Blocks.h"
#include "shaders/shared/Microfacet.h"

namespace zbq {

using namespace shading;

// Glass, water and other clear solids.
struct halcyon_Mtl_Dielectric final
    : Material<halcyon_Mtl_Dielectric, kShade | kTransmission | kEvaluate | kSample>,
      ClassicVaryings {
  Occlusion occlusion;
  Masking masking;
  bool NacreneAODisable = false;
  Clipping clipping;
  // Takes effect only together with u_falloffEnable, since absorption() returns before it looks at
  // the map otherwise.
  bool u_transmittanceMapEnable = false;
  Texture2D u_transmittanceMap;
  Mat3f u_transmittanceTransform;
  float u_transmittanceAmount = 1;
  // 1: ripples, where no height map is used; 2: a liquid; 3: both
  int u_procedureMapEnable = 0;
  Vec3f u_procedureMapTiling{1, 1, 1};
  float u_procedureMapAmount = 0;
  bool u_normal0MapEnable = false;
  Texture2D u_normal0Map;
  Mat3f u_normal0Transform;
  float u_normal0Amount = 0;
  float u_normal0UVScale = 1;
  bool u_normal1MapEnable = false;
  Texture2D u_normal1Map;
  Mat3f u_normal1Transform;
  float u_normal1Amount = 0;
  bool u_roughMapEnable = false;
  Texture2D u_roughMap;
  float u_roughValue = 0.0004f;
  Mat3f u_roughTransform;
  float u_glossyValue = 0;  // spread of the traced rays
  // Scales the map's value; u_roughValue is used as it stands.
  float u_roughAmount = 1;
  float u_ior = 1.52f;
  float u_reflectance = 0.1f;  // at normal incidence
  Vec3f u_absorptionCoef;      // decades per unit of length
  bool u_falloffEnable = false;
  Vec3f u_refractColor{1, 1, 1}, u_reflectColor{1, 1, 1};
  Tint tint;
  ZBQ_PARAMETERS(occlusion, uv1, vtxcolor, masking, NacreneAODisable, bitangent, tangent, uv,
                 clipping, u_transmittanceMapEnable, u_transmittanceMap, u_transmittanceTransform,
                 u_transmittanceAmount, u_procedureMapEnable, u_procedureMapTiling,
                 u_procedureMapAmount, u_normal0MapEnable, u_normal0Map, u_normal0Transform,
                 u_normal0Amount, u_normal0UVScale, u_normal1MapEnable, u_normal1Map,
                 u_normal1Transform, u_normal1Amount, u_roughMapEnable, u_roughMap, u_roughValue,
                 u_roughTransform, u_glossyValue, u_roughAmount, u_ior, u_reflectance,
                 u_absorptionCoef, u_falloffEnable, u_refractColor, u_reflectColor, tint)

  void shade(ShadingServices& services, ShadingContext& context) const override;
  void transmission(ShadingServices& services, ShadingContext& context) const override;
  void evaluateScattering(ShadingServices& services, ShadingContext& context) const override;
  void sampleScattering(ShadingServices& services, ShadingContext& context) const override;

 private:
  struct Media {
    float etaO, etaI;  // indices on the viewer's side and beyond the surface
  };
  // The pair swaps with the side that is hit. With air outside, etaO / etaI is 1 / 1.52 = 0.658 on
  // the way in and 1.52 on the way out, where total reflection becomes possible.
  Media media(const ShadingContext& context) const {
    if (context.frontSide) return {context.mediumIor, u_ior};
    return {u_ior, context.exitIor};
  }
  Frame buildDielectricFrame(ShadingServices& services, const ShadingContext& context) const;
  float dielectricRoughness(const ShadingContext& context) const;
  // Rises from u_reflectance head-on to 1 at grazing angles: with 0.1 and a cosine of 0.5 it is
  // 0.1 + 0.9 * 0.5^5 = 0.128. The clamp matters because sampleScattering uses the result as a
  // probability.
  float dielectricFresnel(float cosine) const {
    return clampUnit(schlickGeneral(cosine, 5, u_reflectance, 1));
  }
  Vec3f absorption(const ShadingContext& context) const;
  Vec3f absorptionTransmittance(const ShadingContext& context) const;
  SurfaceLight shadeDielectricLighting(ShadingServices& services,
                                       const ShadingContext& context) const;
};

namespace {

// From decades to powers of e. Negative coefficients would make light grow.
Vec3f absorptionOf(const Vec3f& decades) {
  // 2.3025851 is the natural logarithm of 10, so a coefficient of 1 leaves a tenth of the light
  // after one unit of length.
  return 2.3025851f * Vec3f(max(decades.x, 0), max(decades.y, 0), max(decades.z, 0));
}

// What is left of light over a distance.
Vec3f absorb(const Vec3f& absorption, float distance) {
  const auto channel = [&](float k) { return std::exp(-k * distance); };
  return {channel(absorption.x), channel(absorption.y), channel(absorption.z)};
}

}  // namespace

// The first height map takes precedence over the ripples. The second is applied to whatever frame
// the earlier step left, so the two bumps add up and their order counts.
Frame halcyon_Mtl_Dielectric::buildDielectricFrame(ShadingServices& services,
                                                   const ShadingContext& context) const {
  Frame frame = surfaceFrame(tangent(context), bitangent(context), context.objectTransform,
                             context.shadingNormal);
  const Vec2f at = uv(context);
  if (u_normal0MapEnable) {
    bumpFromHeightMap(frame, at, u_normal0Map, u_normal0Transform, u_normal0Amount,
                      u_normal0UVScale);
  } else if (u_procedureMapEnable & 1) {
    const Vec3f p =
        procedureCoordinates(context.position, u_procedureMapTiling, {-0.6f, -0.6f, 0.5f});
    const Vec3f slope = noiseBumpGradient(services, p, 2.6f, {.octaves = 2}, frame);
    tiltFrame(frame, slope * u_procedureMapAmount);
  }
  if (u_normal1MapEnable)
    bumpFromHeightMap(frame, at, u_normal1Map, u_normal1Transform, u_normal1Amount);
  return frame;
}

float halcyon_Mtl_Dielectric::dielectricRoughness(const ShadingContext& context) const {
  if (!u_roughMapEnable) return u_roughValue;
  return sampleTextureUV(u_roughMap, uv(context), u_roughTransform).x * u_roughAmount;
}

Vec3f halcyon_Mtl_Dielectric::absorption(const ShadingContext& context) const {
  if (!u_falloffEnable) return {};
  Vec3f decades = u_absorptionCoef;
  if (u_transmittanceMapEnable) {
    const Vec4f texel = sampleTextureUV(u_transmittanceMap, uv(context), u_transmittanceTransform);
    const auto channel = [&](float color, float coefficient) {
      // With a map the coefficient is a divisor, so a larger one absorbs less, the reverse of its
      // role without a map. A colour of 0.5 with coefficient 2 gives 0.693 / 2 = 0.347. The lower
      // limits keep black texels and zero coefficients finite, and the upper limit of 1 keeps the
      // result from going negative.
      return -std::log(clamp(color * u_transmittanceAmount, 1e-6f, 1)) / max(coefficient, 1e-6f);
    };
    decades = {channel(texel.x, decades.x), channel(texel.y, decades.y),
               channel(texel.z, decades.z)};
  }
  return absorptionOf(decades);
}

// Over the way that the ray took inside the material.
Vec3f halcyon_Mtl_Dielectric::absorptionTransmittance(const ShadingContext& context) const {
  // This is the way through the material only if the ray started inside it, so callers must ask
  // for it at back hits alone.
  return absorb(absorption(context), length(context.position - context.rayOrigin));
}

void halcyon_Mtl_Dielectric::shade(ShadingServices& services, ShadingContext& context) const {
  // The lighting callback reads neither of these two fields; they are outputs of the hit. The
  // second is set for procedure values 2 and 3, which share the liquid's bit.
  context.exitAbsorption = absorption(context);
  context.wets = u_procedureMapEnable & 2;
  shadeMasked(services, context, Hit(context, *this), masking, occlusion, tint,
              [&] { return shadeDielectricLighting(services, context); });
}

SurfaceLight halcyon_Mtl_Dielectric::shadeDielectricLighting(ShadingServices& services,
                                                             const ShadingContext& context) const {
  const Vec3f& D = context.rayDirection;
  const Vec3f& P = context.position;
  const Frame frame = buildDielectricFrame(services, context);
  // Turned to point at the viewer, so that wo.z is the cosine against the bumped normal.
  const Vec3f wo = -worldToFrame(frame, D);
  const auto [etaO, etaI] = media(context);
  const float fresnel = dielectricFresnel(wo.z);

  Vec3f color;
  const float a2 = dielectricRoughness(context);
  for (auto* light = services.lightSamples(0, P, frame.N); light; light = light->next) {
    // The lights add nothing but highlights here, as there is no diffuse part, so a light without
    // highlights can be skipped whole.
    if (light->kind == kHighlightFree) continue;
    const float fade = grazingFade(light->direction, context.shadingNormal, light->weight);
    if (fade <= 0) continue;
    const Vec3f wi = worldToFrame(frame, light->direction);
    const DielectricLobes lobes = evaluateDielectricLobes(wo, wi, etaO, etaI, a2);
    color += lobes.weighted(fresnel) * fade * light->color;
  }

  // From inside there is no reflected ray but the totally reflected one, which takes the place of
  // the refracted ray.
  const float reflected = context.frontSide ? fresnel : 0;
  // Needed even when reflectWeight is black, because total reflection from inside falls back on
  // this direction.
  const Vec3f mirrored = reflectAboveSurface(D, context.geometricNormal, frame.N);
  const Vec3f reflectWeight = reflected * u_reflectColor;
  if (reflectWeight != Vec3f())
    color += reflectWeight * services.traceGlossyReflection(P, mirrored, u_glossyValue,
                                                            maxComponent(reflectWeight));
  Vec3f refractWeight = (1 - reflected) * u_refractColor, open;
  Vec3f onward = refractVector(D, frame.N, etaO / etaI);
  // A zero vector stands for total reflection. Inside, reflected is 0, so the mirrored ray then
  // carries the full u_refractColor. From outside, a zero vector means that no ray is traced.
  if (onward == Vec3f() && !context.frontSide) onward = mirrored;
  if (refractWeight != Vec3f() && onward != Vec3f()) {
    const Vec4f refracted =
        services.traceRefraction(P, onward, u_glossyValue, maxComponent(refractWeight));
    // Applied after the trace, so the weight passed to traceRefraction does not yet contain the
    // loss inside.
    if (!context.frontSide) refractWeight *= absorptionTransmittance(context);
    color += refractWeight * refracted.rgb();
    // The part of the refracted ray that its w leaves uncovered goes out as open, under the same
    // weight and absorption as the colour.
    open = refractWeight * (1 - refracted.w);
  }
  return {.direct = color, .open = open};
}

void halcyon_Mtl_Dielectric::transmission(ShadingServices&, ShadingContext& context) const {
  // Uses the shading normal without bumps, which saves building a frame. Head-on with a
  // reflectance of 0.1, nine tenths of u_refractColor get through.
  const float fresnel = dielectricFresnel(-dot(context.rayDirection, context.shadingNormal));
  context.transmission = (1 - fresnel) * u_refractColor;
  if (!context.frontSide)
    context.transmission *=
        absorb(absorptionOf(u_absorptionCoef), length(context.position - context.rayOrigin));
  context.transmission = masking.openUp(context.transmission, context, uv(context));
}

void halcyon_Mtl_Dielectric::evaluateScattering(ShadingServices& services,
                                                ShadingContext& context) const {
  if (clipping.cutsAway(context) || masking.cutsAway(context, uv(context))) return;
  const Frame frame = buildDielectricFrame(services, context);
  const Vec3f wo = -worldToFrame(frame, context.rayDirection);
  const Vec3f wi = worldToFrame(frame, context.sampleDirection);
  const auto [etaO, etaI] = media(context);
  const float roughness = dielectricRoughness(context);
  const DielectricLobes lobes = evaluateDielectricLobes(wo, wi, etaO, etaI, roughness * roughness);
  context.sampleValue = Vec3f(lobes.weighted(dielectricFresnel(wo.z)));
  // Light that comes through the surface has a negative wi.z, hence the absolute value.
  context.sampleCosine = std::fabs(wi.z);
}

void halcyon_Mtl_Dielectric::sampleScattering(ShadingServices& services,
                                              ShadingContext& context) const {
  if (clipping.cutsAway(context) || masking.cutsAway(context, uv(context))) return;
  // Set ahead of the early returns below, so that giving up at any of them reports no sample.
  context.sampleKind = kNoLobe;
  const WantedLobes wanted(context);
  if (!wanted.reflection && !wanted.transmission) return;

  const Frame frame = buildDielectricFrame(services, context);
  const Vec3f wo = -worldToFrame(frame, context.rayDirection);
  const auto [etaO, etaI] = media(context);
  const float eta = etaO / etaI;
  const float fresnel = dielectricFresnel(wo.z);
  const float roughness = dielectricRoughness(context);
  const float a2 = roughness * roughness;

  // Back hits are treated as smooth whatever the roughness. The facet normal then stays the
  // frame's own, and the shadowing term further down is skipped.
  const bool smooth = !context.frontSide || roughness < 0.01f;
  Vec3f m(0, 0, 1);  // normal of the microfacet that the ray meets
  if (!smooth) {
    const Vec2f sample = services.randomSample2D();
    // Draws the facet's tilt from the GGX distribution: tan² theta = a2 * x / (1 - x). With a2 =
    // 0.04 and x = 0.5 the tangent is 0.2, a tilt of about 11 degrees.
    const float theta = std::atan(std::sqrt(a2 * sample.x / (1 - sample.x)));
    const float phi = 6.283185f * sample.y;
    m = {std::sin(theta) * std::cos(phi), std::sin(theta) * std::sin(phi), std::cos(theta)};
  }
  const float c = dot(m, wo);
  // The facet faces away from the viewer, so there is nothing to sample.
  if (c < 0) return;

  Vec3f weight(1);
  bool reflects = wanted.reflection;
  // When both lobes are wanted, choosing reflection with probability fresnel already accounts for
  // its share and the weight stays 1. A single wanted lobe is taken for certain, so its share must
  // go into the weight.
  if (wanted.reflection && wanted.transmission)
    reflects = services.randomFloat() <= fresnel;
  else
    weight = Vec3f(wanted.reflection ? fresnel : 1 - fresnel);

  Vec3f wi;
  if (!reflects) {
    // The squared cosine of the refracted ray by Snell's law. Leaving glass with eta 1.52, c = 0.8
    // gives 0.168 and refracts; c = 0.7 gives -0.178 and reflects totally.
    const float k = 1 + eta * eta * (c * c - 1);
    if (k >= 0) {
      wi = normalize((eta * c - std::sqrt(k)) * m - eta * wo);
    } else {  // total internal reflection
      // All the light is reflected here, so a caller that wants transmission alone gets no sample.
      if (!wanted.reflection) return;
      weight = Vec3f(1);
      reflects = true;
    }
  }
  if (reflects) wi = 2 * c * m - wo;

  if (!smooth) {
    const float shadowing = smithG1Ggx(wo, m, a2) * smithG1Ggx(wi, m, a2);
    // What remains of the GGX lobe after dividing by the density of the drawn facet. The limit of
    // 4 holds down the large values that a small wo.z would cause.
    weight *= clamp(shadowing * c / (m.z * wo.z), 0, 4);
  }
  if (!context.frontSide) weight *= absorptionTransmittance(context);
  context.sampleDirection = frameToWorld(frame, wi);
  context.sampleValue = weight;
  // The weight already includes the cosine and the density, so both factors are left at 1.
  context.sampleCosine = context.sampleInversePdf = 1;
  context.sampleKind = smooth ? kStraight : kGlossy;
  context.exitIor = etaI;
}

}  // namespace zbq

ZBQ_EXPORT_SHADER(halcyon_Mtl_Dielectric)
