/*
 * Shades a Ward surface for two kinds of renderer: one gathers lights, reflections and refraction
 * in a single call, the other evaluates and samples scattering directions along a path. Both build
 * the bumped frame first, because its cosine to the ray decides how evaluateSurfaceColors divides
 * the light between reflection, diffuse, transmission and translucency. Shadow rays take a shorter
 * way with the unbumped normal and repeat the same transparency formulas, so a change to one
 * belongs in the other. The scattering methods return nothing and leave their results in the
 * context.
 */
#include "shaders/materials/ward/WardSurface.h"

#include <cmath>

#include "shaders/materials/ward/WardRelief.h"

namespace zbq::shading {
namespace {

// Keeps a bumped normal from turning away from the viewer.
Vec3f limitBumpNormal(const Vec3f& toViewer, const Vec3f& unbumped, const Vec3f& bumped) {
  const float a = clamp(dot(toViewer, unbumped), -1, 1);  // rounding makes more than 1
  const float b = clamp(dot(toViewer, bumped), -1, 1);
  if (b >= a) return bumped;
  const float fromBumped = std::acos(b), fromUnbumped = std::acos(a);
  // The nearer the unbumped normal is to grazing, the less of the bump's extra tilt is kept. With
  // the unbumped normal at 80 degrees and the bumped one at 100, a is 0.17 and the result lies at
  // about 83.5 degrees.
  const float angle = clamp(lerp(fromUnbumped, fromBumped, a), 0, 1.553343f);  // 89 degrees
  float alongBumped = a, alongViewer = 1 - a;
  // The weights below divide by the sine of this angle, which is useless near 0, so small angles
  // keep the plain mix by a.
  if (fromBumped >= 0.08f) {
    // These two weights give a vector in the plane of viewer and bumped normal whose cosine to the
    // viewer is exactly cos(angle).
    alongBumped = std::sin(angle) / max(std::sin(fromBumped), 1e-4f);
    alongViewer = std::cos(angle) - alongBumped * b;
  }
  return normalize(alongBumped * bumped + alongViewer * toViewer);
}

// Overlays the two colours and then multiplies them, both to the same degree.
Vec3f imageFadeBlend(const Vec3f& base, const Vec3f& fade, float amount) {
  // With d = 0.8, f = 0.25 and amount = 0.5 the overlay is 0.7, d becomes 0.75, and the
  // multiplication takes it to 0.469. An amount of 0 returns d unchanged.
  const auto channel = [&](float d, float f) {
    const float overlay = d < 0.5f ? 2 * d * f : 1 - 2 * (1 - d) * (1 - f);
    d += (overlay - d) * amount;
    return d + (d * f - d) * amount;
  };
  return {channel(base.x, fade.x), channel(base.y, fade.y), channel(base.z, fade.z)};
}

// Width of the lobe for a map value: a fit, not quite continuous at 0.5 and 0.9.
float roughnessFromMap(float value) {
  // The map is inverted: white gives the narrowest lobe, about 0.05, and black gives 1.
  const float x = 1 - clampUnit(value);
  if (x < 0.5f) return (1.11078f * x - 0.225494f) * x + 0.0505339f;
  if (x < 0.9f) return ((24.1745f * x - 45.6128f) * x + 28.605f) * x - 5.72202f;
  return 0.7f + 3 * (x - 0.9f);
}

float refractionGlossFromMap(float value) {
  // The ends are set by hand because the exponential misses them: it would give 0.81 at 0 and
  // 0.0057 at 1. In between, 0.5 gives about 0.068.
  if (std::fabs(value) <= 0.01f) return 1;
  if (std::fabs(value - 1) < 0.01f) return 0.0001f;
  return clamp(0.8082f * std::exp(-4.956f * value), 0.0001f, 1);
}

}  // namespace

// The steps build on each other: the first normal map, then the second one or the relief, then the
// rotation, which has to turn the tangents as the bumps left them.
WardSurface::Frames WardSurface::buildWardFrames(ShadingServices& services, const WardHit& hit,
                                                 const WardInputs& inputs) const {
  const ShadingContext& context = hit.context;
  Frame frame =
      surfaceFrame(hit.tangent, hit.bitangent, context.objectTransform, context.shadingNormal);
  if (u_normal0MapEnable) {
    float amount = u_normal0Amount;
    if (u_normal0AmountMapEnable)
      amount *= sampleTextureUV(u_normal0AmountMap, hit.uv, u_normal0AmountTransform).x;
    tiltFrame(frame, inputs.slope0, amount);
  }
  // Copied here because the steps below go on changing the frame.
  const Vec3f normal0 = frame.N;
  if (u_normal1MapEnable) {
    tiltFrame(frame, inputs.slope1, u_normal1Amount);
  } else if (u_procedureMapEnable) {
    const WardRelief relief{u_procedureMapEnable, u_procedureMapTiling, u_procedureMapAmount};
    const Frame given{hit.tangent, hit.bitangent, context.shadingNormal};
    tiltFrame(frame, relief(services, context.position, frame, given));
  }
  float rotation = u_anisoRotationValue;
  if (u_anisoRotationMapEnable)
    rotation = sampleTextureUV(u_anisoRotationMap, hit.uv, u_anisoRotationTransform).x *
               u_anisoRotationAmount;
  rotateFrame(frame, rotation);
  return {frame, normal0};
}

// The map replaces the plain colour, except in the alpha mode, where alpha times u_imageFade is
// the map's share: 0.5 and 0.5 leave a quarter of the map.
Vec3f WardSurface::diffuseInput(Vec2f uv, const Vec4f& diffuse) const {
  Vec3f color = u_diffuseColor;
  if (u_diffuseMapEnable)
    color = u_imageFadeEnable == kFadeByAlpha
                ? lerp(u_diffuseColor, diffuse.rgb(), diffuse.w * u_imageFade)
                : diffuse.rgb();
  // Relies on the order of the enumerators: no fade and the alpha mode are both below kFadeToMap
  // and are finished here.
  if (u_imageFadeEnable < kFadeToMap) return color;

  Vec3f fade;
  if (u_imageFadeEnable == kFadeToMap)
    fade = sampleTextureUV(u_imageFadeMap, uv, u_imageFadeTransform).rgb() * u_imageFadeAmount;
  if (u_imageFadeEnable == kFadeToColor) fade = u_imageFadeColor;
  if (u_imageFadeEnable == kFadeToGrey) fade = Vec3f(0.5951250f);
  return imageFadeBlend(color, fade, u_imageFade);
}

// Each end of the curve has its own map, which replaces the value rather than scaling it. The
// clamp is needed because a map times its amount can exceed 1, and callers use 1 minus the
// reflectance as a share.
float WardSurface::reflectanceCurve(Vec2f uv, float cosine) const {
  float facing = u_brdf00Reflectivity, grazing = u_brdf90Reflectivity;
  if (u_brdf00ReflectMapEnable)
    facing =
        sampleTextureUV(u_brdf00ReflectMap, uv, u_brdf00ReflectTransform).x * u_brdf00ReflectAmount;
  if (u_brdf90ReflectMapEnable)
    grazing =
        sampleTextureUV(u_brdf90ReflectMap, uv, u_brdf90ReflectTransform).x * u_brdf90ReflectAmount;
  return clampUnit(schlickGeneral(cosine, u_brdfCurvePower, facing, grazing));
}

void WardSurface::wardRoughness(Vec2f uv, WardColors& colors) const {
  colors.alphaX = u_roughValue;
  if (u_roughMapEnable)
    colors.alphaX =
        roughnessFromMap(sampleTextureUV(u_roughMap, uv, u_roughTransform).x * u_roughAmount);
  float anisotropy = u_anisotropyValue;
  if (u_anisotropyMapEnable)
    anisotropy = sampleTextureUV(u_anisotropyMap, uv, u_anisotropyTransform).x * u_anisotropyAmount;
  // The anisotropy is a ratio of the two widths, so 1 makes a round lobe, and 0.5 with an alphaX
  // of 0.2 gives 0.1. It has to come after alphaX is final.
  colors.alphaY = anisotropy * colors.alphaX;
}

// Unlike the other maps, this one is blended with the value: 0.2 and a map of 0.8 give 0.5 at a
// fade of 0.5, and at a fade of 0 the map has no influence.
float WardSurface::transparencyFactor(Vec2f uv) const {
  if (!u_transparencyMapEnable) return u_transparencyValue;
  const float map =
      sampleTextureUV(u_transparencyMap, uv, u_transparencyTransform).x * u_transparencyAmount;
  return lerp(u_transparencyValue, map, u_transparencyFade);
}

float WardSurface::translucencyFactor(Vec2f uv) const {
  if (!u_translucencyMapEnable) return u_translucencyValue;
  return sampleTextureUV(u_translucencyMap, uv, u_translucencyTransform).x * u_translucencyAmount;
}

// The clearer the surface, the less it colours the light: a channel of 0.4 becomes 0.7 at a
// transparency of 0.5. The diffuse map has no part in this.
Vec3f WardSurface::transmissionTint(float transparency) const {
  return lerp(u_diffuseColor, Vec3f(1), transparency);
}

WardSurface::Colors WardSurface::evaluateSurfaceColors(const WardHit& hit, const WardInputs& inputs,
                                                       float cosine) const {
  const Vec2f uv = hit.uv;
  Vec3f specular = u_specularColor;
  if (u_specularMapEnable)
    specular = clamp(
        sampleTextureUV(u_specularMap, uv, u_specularTransform).rgb() * u_specularAmount, 0, 1);
  const Vec3f base = diffuseInput(uv, inputs.diffuse);

  Colors colors;
  wardRoughness(uv, colors.front);
  const float reflectance = reflectanceCurve(uv, cosine) * u_reflectivity;
  colors.reflectance = reflectance;
  colors.front.specular = reflectance * specular;
  colors.front.diffuse = (1 - reflectance) * base;
  // Metal colours its reflection with the base and darkens the diffuse part a second time. With a
  // reflectance of 0.5, a white specular colour and a base of 0.8, both end up as: specular 0.4,
  // diffuse 0.4 * 0.5 = 0.2.
  if (u_isMetal) {
    colors.front.specular *= base;
    colors.front.diffuse *= 1 - luminance(specular) * reflectance;
  }
  if (!u_transparency) return colors;

  const float transparency = transparencyFactor(uv), translucency = translucencyFactor(uv);
  const Vec3f tint = transmissionTint(transparency);
  // The diffuse part gives up the share that the transmission takes over. From inside, that share
  // is divided again: transparency 0.5 and translucency 0.2 let 0.4 pass straight on and scatter
  // 0.1, before tinting.
  colors.front.diffuse *= 1 - transparency;
  if (hit.context.frontSide) {
    colors.transmitted = (1 - reflectance) * transparency * tint;
  } else {  // nothing is reflected on the way out
    colors.transmitted = (1 - translucency) * transparency * tint;
    colors.translucent = transparency * translucency * base * tint;
  }
  return colors;
}

// The share of light that gets past the surface, per channel. An uncovered part lets everything
// by, so a coverage of 0.25 over a clear value of 0.4 gives 0.85.
Vec3f WardSurface::shadowTransmission(const WardHit& hit, float coverage) const {
  if (!u_transparency) return Vec3f(1 - coverage);
  const ShadingContext& context = hit.context;
  const float cosine = -dot(context.rayDirection, context.shadingNormal);
  const float reflectance = reflectanceCurve(hit.uv, cosine) * u_reflectivity;
  const float transparency = transparencyFactor(hit.uv);
  const float direct = context.frontSide ? 1 : 1 - translucencyFactor(hit.uv);
  const Vec3f clear = direct * (1 - reflectance) * transparency * transmissionTint(transparency);
  return lerp(Vec3f(1), clear, coverage);
}

SurfaceLight WardSurface::shadeWardSurface(ShadingServices& services, const WardHit& hit,
                                           const WardInputs& inputs, Kind kind,
                                           bool withoutOcclusion) const {
  const ShadingContext& context = hit.context;
  const Vec3f& D = context.rayDirection;
  const Vec3f& P = context.position;
  const float coverage = inputs.coverage;
  // Computed ahead of the early return, since a surface that is cut away entirely still has to
  // hand this on.
  const Vec4f beside = lightBeside(services, context, coverage);
  if (coverage == 0) return {.beside = beside};

  Frames frames = buildWardFrames(services, hit, inputs);
  Frame& frame = frames.bumped;
  // A frame that was merely rotated keeps its normal and skips this. Once the normal is moved, the
  // tangents no longer stand at right angles to it and must be rebuilt before the lobe uses them.
  if (frame.N != context.shadingNormal) {
    frame.N = limitBumpNormal(-D, context.shadingNormal, frame.N);
    orthonormalizeFrame(frame);
  }
  // This normal serves the gathering of light. The lobe and the mirror direction keep the fully
  // bumped frame whichever is chosen.
  const Vec3f& N = u_normal1AsShadingNormal ? frame.N : frames.normal0;
  const Vec3f ray = worldToFrame(frame, D);
  // The ray runs toward the surface, so its z is negative and the sign is turned to get the cosine
  // to the viewer.
  const Colors colors = evaluateSurfaceColors(hit, inputs, -ray.z);
  const bool hasSpecular = maxComponent(colors.front.specular) > 1e-5f;
  // The lobe goes without diffuse because the loop adds that itself, also for lights that make no
  // highlight. Left in, it would count twice.
  WardColors lobe = colors.front;
  lobe.diffuse = {};

  Vec3f light;
  for (auto* sample = services.lightSamples(0, P, N); sample; sample = sample->next) {
    const float fade = grazingFade(sample->direction, N, sample->weight);
    if (fade == 0 || sample->color == Vec3f()) continue;
    Vec3f color = colors.front.diffuse;
    if (hasSpecular && sample->kind != kHighlightFree)
      color += wardBrdf(ray, worldToFrame(frame, sample->direction), lobe);
    light += fade * color * sample->color;
  }
  // Light on the far side is gathered with the reversed normal and has no highlight, just the
  // sample's weight.
  if (colors.translucent != Vec3f())
    for (auto* sample = services.lightSamples(0, P, -N); sample; sample = sample->next)
      light += sample->weight * colors.translucent * sample->color;

  if (context.frontSide && hasSpecular && !u_reflectionHighlightOnly)
    light +=
        colors.front.specular *
        services.traceGlossyReflection(P, reflectAboveSurface(D, context.geometricNormal, frame.N),
                                       u_reflectGlossyValue, maxComponent(colors.front.specular));
  const Vec3f ambient = ambientLighting(services, colors.front.diffuse, P, N, withoutOcclusion) +
                        ambientLighting(services, colors.translucent, P, -N, withoutOcclusion);
  light += indirectLighting(services, colors.front.diffuse, P, N) +
           indirectLighting(services, colors.translucent, P, -N);
  light += additionalColor(hit.uv);

  const Vec4f refracted = refraction(services, hit, N, colors.transmitted);
  light += colors.transmitted * refracted.rgb();
  // What the traced ray didn't account for: a w of 1 leaves nothing open, a w of 0 leaves all of
  // the transmitted weight.
  const Vec3f open = colors.transmitted * (1 - refracted.w);

  Vec3f unoccluded = colors.transmitted;
  if (kind == kPlain) unoccluded = context.frontSide ? colors.front.specular : Vec3f();
  // The unoccluded weight is the one passed on without the factor of coverage; `beside` was
  // already given it when it was computed.
  return {coverage * light, coverage * ambient, unoccluded, coverage * open, beside};
}

Vec4f WardSurface::refraction(ShadingServices& services, const WardHit& hit, const Vec3f& normal,
                              const Vec3f& weight) const {
  const ShadingContext& context = hit.context;
  // Black with a w of 1, so that the caller adds no light and leaves nothing open.
  constexpr Vec4f nothing{0, 0, 0, 1};
  if (weight == Vec3f()) return nothing;
  Vec3f direction = refractVector(context.rayDirection, normal, relativeIndex(context));
  // A zero direction stands for total reflection. From inside, the light stays in the body and the
  // mirrored ray is traced in its place.
  if (direction == Vec3f()) {
    if (context.frontSide) return nothing;
    direction = reflectAboveSurface(context.rayDirection, context.geometricNormal, normal);
  }
  float spread = u_refractGlossyValue;
  if (u_refractGlossyMapEnable)
    spread = refractionGlossFromMap(
        sampleTextureUV(u_refractGlossyMap, hit.uv, u_refractGlossyTransform).x *
        u_refractGlossyAmount);
  return services.traceRefraction(context.position, direction, spread, maxComponent(weight));
}

Vec3f WardSurface::additionalColor(Vec2f uv) const {
  if (!u_additionalMapEnable) return u_additionalColor;
  const Vec3f map = sampleTextureUV(u_additionalMap, uv, u_additionalMapTransform).rgb();
  // The clamp comes before the amount, so the result may still exceed 1: a map of 0.5 with an
  // amount of 4 doubles the colour.
  return u_additionalColor * clamp(map, 0, 1) * u_additionalAmount;
}

void WardSurface::evaluateScattering(ShadingServices& services, ShadingContext& context,
                                     const WardHit& hit, const WardInputs& inputs) const {
  // Partial coverage doesn't pass through here; it scales the value below.
  context.cutoutPassThrough = inputs.coverage == 0;
  if (context.cutoutPassThrough) return;
  const Frame frame = buildWardFrames(services, hit, inputs).bumped;
  const Vec3f ray = worldToFrame(frame, context.rayDirection);
  const Vec3f toLight = worldToFrame(frame, context.sampleDirection);
  const float cosine =
      u_cosineUsesBump ? toLight.z : dot(context.sampleDirection, context.shadingNormal);
  // Cleared first, so that a direction rejected below leaves no value from an earlier call.
  context.sampleValue = {};
  context.sampleCosine = 0;
  // The normal isn't limited toward the viewer here, so a strong bump can turn from the ray, and
  // such rays give nothing. Written as a negation, the test also rejects NaN.
  if (!(toLight.z > 0 && ray.z < 0 && cosine > 0)) return;
  context.sampleValue =
      inputs.coverage * wardBrdf(ray, toLight, evaluateSurfaceColors(hit, inputs, -ray.z).front);
  context.sampleCosine = cosine;
}

void WardSurface::sampleScattering(ShadingServices& services, ShadingContext& context,
                                   const WardHit& hit, const WardInputs& inputs) const {
  // Coverage is settled by chance: at 0.3, seven rays in ten pass through, and the rest go on
  // without being scaled. A fully covered surface draws no random number.
  context.cutoutPassThrough = inputs.coverage < 1 && services.randomFloat() >= inputs.coverage;
  if (context.cutoutPassThrough) return;
  const Frame frame = buildWardFrames(services, hit, inputs).bumped;
  const Vec3f ray = worldToFrame(frame, context.rayDirection);
  // Set before the test, so that a ray behind the bumped normal ends without a lobe.
  context.sampleKind = kNoLobe;
  if (ray.z >= 0) return;
  Colors colors = evaluateSurfaceColors(hit, inputs, -ray.z);

  // A path goes through or back as often as the light does.
  float through = 0;
  if (u_transparency) {
    if (!context.frontSide) colors.front.specular = {};
    const WantedLobes wanted(context);
    const float passing = wanted.transmission ? maxComponent(colors.transmitted) : 0;
    const float returning =
        wanted.reflection ? maxComponent(colors.front.diffuse + colors.front.specular) : 0;
    // With 0.6 passing and 0.2 returning, 0.75 of the paths go through. The test also avoids 0 / 0
    // when neither side carries anything.
    if (passing > 0) through = passing / (passing + returning);
    // Dividing by the chance of this choice makes up for the paths that go the other way.
    if (through > 0 && services.randomFloat() < through)
      return sampleRefraction(context, colors.transmitted / through);
  }
  const WardSampler sample{.cosineFromFrame = u_cosineUsesBump};
  sample(services, context, frame, ray, colors.front);
  // The counterpart for the paths that stay: with `through` at 0.75 they are a quarter of all and
  // count four times. It must follow the sampler, which sets the value.
  context.sampleInversePdf /= 1 - through;
}

void WardSurface::sampleRefraction(ShadingContext& context, const Vec3f& weight) const {
  const Vec3f& D = context.rayDirection;
  const Vec3f& N = context.shadingNormal;
  context.sampleDirection = refractVector(D, N, relativeIndex(context));
  context.sampleKind = kStraight;
  // Without a refracted direction, a path from outside ends, while one from inside is mirrored and
  // keeps the full weight.
  if (context.sampleDirection == Vec3f()) {
    if (context.frontSide) {
      context.sampleKind = kNoLobe;
      return;
    }
    context.sampleDirection = reflectVector(D, N);
    context.sampleKind = kMirror;
  }
  if (context.frontSide) context.exitIor = u_ior;
  context.sampleCosine = std::fabs(dot(context.sampleDirection, N));
  // Divided so that value times cosine times inverse pdf comes back to the weight: 0.6 at a cosine
  // of 0.5 is stored as 1.2.
  context.sampleValue = weight / context.sampleCosine;
  context.sampleInversePdf = 1;
}

}  // namespace zbq::shading
