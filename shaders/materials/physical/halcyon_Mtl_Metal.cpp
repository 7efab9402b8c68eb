/*
 * Shades metal as a Ward highlight over a diffuse base, with optional cutouts, patina, flecks and
 * coloured finishes. Shading, evaluation and sampling follow one path: check the coverage, build
 * the frame, rotate it, then let metalReflectance split the light by the cosine measured in that
 * frame. Shading takes its colour and rotation from selectMetalSources, whereas the other two use
 * u_specularColor and the material's own rotation. Coverage scales the shaded and evaluated light,
 * sets how much passes in transmission, and acts as a probability in sampling.
 */
#include "shaders/materials/physical/MetalPatterns.h"
#include "shaders/materials/ward/WardLobe.h"
#include "shaders/shared/Blocks.h"

namespace zbq {

using namespace shading;

// Brushed, anodised, perforated and weathered metal.
struct halcyon_Mtl_Metal final
    : Material<halcyon_Mtl_Metal, kShade | kTransmission | kEvaluate | kSample>,
      ClassicVaryings {
  Occlusion occlusion;
  Masking masking;
  bool NacreneAODisable = false;
  Clipping clipping;
  bool u_flecksEnable = false;
  Vec3f u_flecksDiffuseColor{1, 1, 1}, u_flecksSpecularColor{1, 1, 1};
  float u_flecksSize = 0.5f;
  float u_flecksDensity = 5.5f;
  bool u_patternEnable = false;
  Texture2D u_patternMap;  // a height map
  Mat3f u_patternTransform;
  float u_patternAmount = 0;  // also of the ramps
  bool u_diffuseMapEnable = false;
  Texture2D u_diffuseMap;
  Vec3f u_diffuseColor;
  Mat3f u_diffuseTransform;
  // Added to what the specular colour leaves over when metalReflectance scales the base for the
  // map and anodised sources.
  float u_diffuseWeight = 0.5f;
  bool u_specularMapEnable = false;
  Texture2D u_specularMap;
  Vec3f u_specularColor{1, 1, 1};
  Mat3f u_specularTransform;
  bool u_roughMapEnable = false;
  Texture2D u_roughMap;
  float u_roughValue = 0;
  Mat3f u_roughTransform;
  float u_glossyValueU = 0, u_glossyValueV = 0;  // spread of traced reflections
  bool u_anisotropyMapEnable = false;
  Texture2D u_anisotropyMap;
  float u_anisotropyValue = 0;  // width across the tangent over the width along it
  Mat3f u_anisotropyTransform;
  bool u_anisoRotationMapEnable = false;
  Texture2D u_anisoRotationMap;
  float u_anisoRotationValue = 0;  // radians
  Mat3f u_anisoRotationTransform;
  float u_brdfCurvePower = 0;
  float u_brdf00Reflectivity = 0, u_brdf90Reflectivity = 0;
  int u_cutoutsSwitcher = 0;  // Cutouts::Pattern
  Texture2D u_cutoutMap;
  Mat3f u_cutoutTransform;
  float u_cutoutsCenter = 0, u_cutoutsSize = 0, u_cutoutsSpace = 0;
  float u_uvScale = 1;  // of patina and ramps
  float u_otherScale = 0, u_uvDefScale = 0;
  float u_cutoutAmount = 1;
  // Takes the cosine of a sampled direction from the bumped frame instead of the shading normal.
  bool u_cosineUsesBump = false;
  int u_bumpSwitcher = 0;  // 1: ramps
  float u_metalPatternScale = 0;
  int u_reflectSwitcher = 0, u_anisoSwitcher = 0, u_anisoRotSwitcher = 0;  // Source
  Vec3f u_anisoColor, u_reflectColor;
  // The first amount multiplies whichever reflection colour was selected, so its default of 0
  // makes that colour black.
  float u_reflMapAmount = 0, u_anisoMapAmount = 0, u_anisorotMapAmount = 0;
  bool u_brushMapEnable = false;
  Texture2D u_brushMap;
  Mat3f u_brushTransform;
  bool u_breakMapEnable = false;
  Texture2D u_breakMap;
  Mat3f u_breakTransform;
  bool u_bumpMapColorEnable = false;
  Texture2D u_bumpMapColor;
  Mat3f u_bumpMapColorTransform;
  Vec3f u_noiseanodized_tiling{1, 1, 1};
  float u_bumpMapAmount = 1;
  bool u_patinaEnable = false;
  Texture2D u_patinaMap;
  Vec3f u_patinaColor;
  float u_patinaGlossy = 0;
  float u_patinaBrdf00Reflectivity = 1;
  // Drops the traced reflection and keeps the highlights of the lights.
  bool u_reflectionHighlightOnly = false;
  // A fraction that plays two parts in patinaCoverage: how much of the noise range is covered, and
  // the value returned where it is.
  float n_patinaPercent = 0;
  Tint tint;
  ZBQ_PARAMETERS(occlusion, uv1, vtxcolor, masking, NacreneAODisable, clipping, u_flecksEnable,
                 u_flecksDiffuseColor, u_flecksSpecularColor, u_flecksSize, u_flecksDensity,
                 u_patternEnable, u_patternMap, u_patternTransform, u_patternAmount,
                 u_diffuseMapEnable, u_diffuseMap, u_diffuseColor, u_diffuseTransform,
                 u_diffuseWeight, u_specularMapEnable, u_specularMap, u_specularColor,
                 u_specularTransform, u_roughMapEnable, u_roughMap, u_roughValue, u_roughTransform,
                 u_glossyValueU, u_glossyValueV, u_anisotropyMapEnable, u_anisotropyMap,
                 u_anisotropyValue, u_anisotropyTransform, u_anisoRotationMapEnable,
                 u_anisoRotationMap, u_anisoRotationValue, u_anisoRotationTransform,
                 u_brdfCurvePower, u_brdf00Reflectivity, u_brdf90Reflectivity, u_cutoutsSwitcher,
                 u_cutoutMap, u_cutoutTransform, u_cutoutsCenter, u_cutoutsSize, u_cutoutsSpace,
                 u_uvScale, u_otherScale, u_uvDefScale, u_cutoutAmount, u_cosineUsesBump,
                 u_bumpSwitcher, u_metalPatternScale, u_reflectSwitcher, u_anisoSwitcher,
                 u_anisoRotSwitcher, u_anisoColor, u_reflectColor, u_reflMapAmount,
                 u_anisoMapAmount, u_anisorotMapAmount, u_brushMapEnable, u_brushMap,
                 u_brushTransform, u_breakMapEnable, u_breakMap, u_breakTransform,
                 u_bumpMapColorEnable, u_bumpMapColor, u_bumpMapColorTransform,
                 u_noiseanodized_tiling, u_bumpMapAmount, u_patinaEnable, u_patinaMap,
                 u_patinaColor, u_patinaGlossy, u_patinaBrdf00Reflectivity,
                 u_reflectionHighlightOnly, n_patinaPercent, tint, bitangent, tangent, uv)

  void shade(ShadingServices& services, ShadingContext& context) const override;
  void transmission(ShadingServices& services, ShadingContext& context) const override;
  // Choosing a cutout pattern is enough to lose opacity, even if its sizes leave the sheet whole.
  bool isOpaque() const override { return u_cutoutsSwitcher < 1 && masking.isOpaque(); }
  void evaluateScattering(ShadingServices& services, ShadingContext& context) const override;
  void sampleScattering(ShadingServices& services, ShadingContext& context) const override;

 private:
  // Numbers both the reflection and the rotation switch; the rotation answers to kBreakMap and
  // kAnodized alone.
  enum Source { kColorMap = 1, kBrushMap, kBreakMap, kAnodized };
  struct Sources {
    Vec3f reflectColor;
    float rotation = 0;
  };
  struct Reflectance {
    float share;  // of light that is reflected rather than scattered
    WardColors colors;
  };

  float coverage(const ShadingContext& context) const;
  bool cutsAway(ShadingContext& context) const;
  Frame buildMetalFrame(const ShadingContext& context) const;
  Sources selectMetalSources(ShadingServices& services, const ShadingContext& context) const;
  void rotateAnisotropy(Frame& frame, float angle, Vec2f at) const;
  float patina(ShadingServices& services, Vec2f at) const;
  Reflectance metalReflectance(float cosine, float patina, Vec3f specular, Vec2f at) const;
  SurfaceLight shadeMetalSurface(ShadingServices& services, const ShadingContext& context) const;
};

namespace {

// A value that gives way to the patina's where the patina is thick enough.
float withPatina(float value, float patinaValue, float patina) {
  // Eases in with a square: a patina of 0.15 gives t = 0.5 and moves a quarter of the way to the
  // patina's value. From 0.3 on, that value applies in full.
  const float t = patina < 0.3f ? patina / 0.3f : 1;
  return patina > 0 ? lerp(value, patinaValue, t * t) : value;
}

}  // namespace

float halcyon_Mtl_Metal::coverage(const ShadingContext& context) const {
  if (u_cutoutsSwitcher < 1) return 1;
  const Vec2f at = uv(context);
  if (u_cutoutsSwitcher == Cutouts::kMap) {
    const Vec4f texel = sampleTextureUV(u_cutoutMap, at, u_cutoutTransform);
    // A grey texel gives partial coverage, so callers must handle values between 0 and 1.
    return (texel.x + texel.y + texel.z) / 3;
  }
  // The scale is a product, so if either factor is 0 every coordinate falls on the same point of
  // the pattern.
  const Cutouts cutouts{u_cutoutsSwitcher, u_uvDefScale * u_otherScale, u_cutoutsCenter,
                        u_cutoutsSpace, u_cutoutsSize};
  return cutouts.cutoutCoverage(at);
}

// Whether nothing of the metal is left at a hit, which then lets the ray pass.
bool halcyon_Mtl_Metal::cutsAway(ShadingContext& context) const {
  if (clipping.cutsAway(context) || masking.cutsAway(context, uv(context))) return true;
  // Just a coverage of exactly 0 passes the ray here. Partial coverage is left to the callers,
  // which scale by it or draw a random number.
  context.cutoutPassThrough = coverage(context) == 0;
  return context.cutoutPassThrough;
}

Frame halcyon_Mtl_Metal::buildMetalFrame(const ShadingContext& context) const {
  const Vec2f at = uv(context);
  Frame frame = surfaceFrame(tangent(context), bitangent(context), context.objectTransform,
                             context.shadingNormal);
  if (u_patternEnable)
    bumpFromHeightMap(frame, at, u_patternMap, u_patternTransform, u_patternAmount);
  if (u_bumpSwitcher == 1) {
    // u_uvScale sets the size of the ramps, while their steepness shares u_patternAmount with the
    // height map. Both bumps can be on, and the ramps then tilt the frame that the map has already
    // bent.
    const Vec2f slope = rampBumpGradient(at * u_uvScale) * u_patternAmount;
    tiltFrame(frame, Vec3f(slope.x, slope.y, 0));
  }
  // Bumps can tip the normal away from the viewer, so it is turned back once they are all applied.
  // The tangents are made perpendicular after that, as they have to fit the final normal.
  frame.N = turnToRay(frame.N, context.rayDirection);
  orthonormalizeFrame(frame);
  return frame;
}

halcyon_Mtl_Metal::Sources halcyon_Mtl_Metal::selectMetalSources(
    ShadingServices& services, const ShadingContext& context) const {
  // With no source chosen, the specular colour is passed on without u_reflMapAmount and with a
  // rotation of 0. The rotation switch is therefore not consulted on this path.
  if (u_reflectSwitcher <= 0 && !u_bumpMapColorEnable) return {u_specularColor};
  const Vec2f at = uv(context);
  const auto map = [&](bool enable, const Texture2D& texture, const Mat3f& transform) {
    // A disabled map reads as black, which turns a colour black and a rotation to 0.
    return enable ? sampleTextureUV(texture, at, transform).rgb() : Vec3f();
  };
  const auto broken = [&] { return map(u_breakMapEnable, u_breakMap, u_breakTransform); };
  const auto anodized = [&] {
    return anodizedNoiseColor(services, context.objectPosition * u_noiseanodized_tiling);
  };

  Sources sources{u_reflectColor};
  // An enabled colour map overrides the switch. It and the brush map multiply u_reflectColor,
  // while the break map and the anodised noise replace it.
  switch (u_bumpMapColorEnable ? kColorMap : u_reflectSwitcher) {
    case kColorMap:
      if (u_bumpMapColorEnable)
        sources.reflectColor *= map(true, u_bumpMapColor, u_bumpMapColorTransform);
      break;
    case kBrushMap:
      sources.reflectColor *= map(u_brushMapEnable, u_brushMap, u_brushTransform);
      break;
    case kBreakMap:
      sources.reflectColor = broken();
      break;
    case kAnodized:
      sources.reflectColor = anodized();
      break;
  }
  sources.reflectColor *= u_reflMapAmount;
  // The rotation may come from a different source than the colour, and uses the red channel as an
  // angle.
  if (u_anisoRotSwitcher == kBreakMap) sources.rotation = broken().x * u_anisorotMapAmount;
  if (u_anisoRotSwitcher == kAnodized) sources.rotation = anodized().x * u_anisorotMapAmount;
  return sources;
}

void halcyon_Mtl_Metal::rotateAnisotropy(Frame& frame, float angle, Vec2f at) const {
  // An angle this small, or a negative one, counts as not given, and the material's own value or
  // map takes over. Evaluation and sampling pass 0 to ask for that.
  if (angle < 0.0001f) {
    angle = u_anisoRotationValue;
    if (u_anisoRotationMapEnable)
      angle = sampleTextureUV(u_anisoRotationMap, at, u_anisoRotationTransform).x;
  }
  rotateFrame(frame, angle);
}

float halcyon_Mtl_Metal::patina(ShadingServices& services, Vec2f at) const {
  return u_patinaEnable ? patinaCoverage(patinaNoise(services, at * u_uvScale), n_patinaPercent)
                        : 0;
}

// Splits the light between the reflection and the diffuse colour by the viewing angle.
halcyon_Mtl_Metal::Reflectance halcyon_Mtl_Metal::metalReflectance(float cosine, float patina,
                                                                   Vec3f specular, Vec2f at) const {
  Reflectance result{0, {}};
  WardColors& colors = result.colors;
  float rough = u_roughValue, anisotropy = u_anisotropyValue;
  if (u_roughMapEnable) rough = sampleTextureUV(u_roughMap, at, u_roughTransform).x;
  if (u_anisotropyMapEnable)
    anisotropy = sampleTextureUV(u_anisotropyMap, at, u_anisotropyTransform).x;
  colors.alphaX = withPatina(rough, u_patinaGlossy, patina);
  // Derived after the patina has changed alphaX, so the ratio of the widths survives: a roughness
  // of 0.2 with anisotropy 0.5 gives widths of 0.2 and 0.1.
  colors.alphaY = anisotropy * colors.alphaX;
  // A surface seen from behind gets its widths but a share of 0 and no colours.
  if (cosine < 0) return result;

  // Brushed metal scatters in the colour of its reflection rather than the diffuse colour.
  Vec3f base = u_reflectSwitcher == kBrushMap ? specular : u_diffuseColor;
  float facing = u_brdf00Reflectivity;
  if (u_patinaEnable) {
    // Mixes from u_diffuseColor, so an enabled patina discards the brush colour chosen above, even
    // where its own amount is 0.
    base = clamp(lerp(u_diffuseColor, u_patinaColor, patina), 0, 1);
    facing = withPatina(facing, u_patinaBrdf00Reflectivity, patina);
  }
  if (u_reflectSwitcher >= 1 && u_reflectSwitcher != kBrushMap) {
    // The less the metal reflects, the more it scatters: a luminance of 0.6 with a diffuse weight
    // of 0.5 gives 0.9.
    const float scattered = 1 - luminance(specular) + u_diffuseWeight;
    // Must come before the base is scaled, so that the reflection is tinted by the full colour.
    // With patina enabled the base holds the patina's mix, which must not tint the reflection.
    if (!u_patinaEnable) specular *= base;
    base = clamp(base * scattered, 0, 1);
  }
  // One share feeds both colours: at 0.7 the specular colour is scaled by 0.7 and the base by 0.3,
  // so raising one lowers the other.
  result.share = schlickGeneral(cosine, u_brdfCurvePower, facing, u_brdf90Reflectivity);
  colors.specular = result.share * specular;
  colors.diffuse = (1 - result.share) * base;
  return result;
}

void halcyon_Mtl_Metal::shade(ShadingServices& services, ShadingContext& context) const {
  shadeMasked(services, context, Hit(context, *this), masking, occlusion, tint,
              [&] { return shadeMetalSurface(services, context); });
}

SurfaceLight halcyon_Mtl_Metal::shadeMetalSurface(ShadingServices& services,
                                                  const ShadingContext& context) const {
  const Vec3f& D = context.rayDirection;
  const Vec3f& P = context.position;
  const Vec2f at = uv(context);
  const float solid = coverage(context);
  // Worked out before the early return, because a hit inside a hole still has to deliver it.
  const Vec4f beside = lightBeside(services, context, solid);
  if (solid == 0) return {.beside = beside};

  Frame frame = buildMetalFrame(context);
  const Sources sources = selectMetalSources(services, context);
  // Has to precede the change of the ray into the frame, since the highlight's two widths are
  // measured along the rotated axes.
  rotateAnisotropy(frame, sources.rotation, at);
  const Vec3f& N = frame.N;
  const Vec3f ray = worldToFrame(frame, D);
  auto [share, colors] = metalReflectance(-ray.z, patina(services, at), sources.reflectColor, at);

  Vec3f reflectionTint = colors.specular;
  if (u_flecksEnable) {
    const float fleck = flecksNoise(services, P, u_flecksSize, u_flecksDensity);
    // Noise outside this window leaves the metal plain. Inside it, flecks add diffuse light in
    // proportion to the noise, limited to the part that is not reflected.
    if (fleck >= 0.02f && fleck <= 0.5f) {
      colors.diffuse += fleck * (1 - share) * u_flecksDiffuseColor;
      // Recolours the traced reflection alone; the highlights below go on using colors.specular.
      if (u_flecksSpecularColor != Vec3f()) reflectionTint = share * u_flecksSpecularColor;
    }
  }
  const bool hasSpecular = maxComponent(colors.specular) > 1e-5f;
  // The diffuse slot is left empty because scattered is added separately for each light. Filling
  // it would count the diffuse colour twice.
  const WardColors lobe{{}, colors.specular, colors.alphaX, colors.alphaY};

  Vec3f scattered = colors.diffuse;
  Vec3f light;
  for (auto* sample = services.lightSamples(0, P, N); sample; sample = sample->next) {
    const float fade = grazingFade(sample->direction, N, sample->weight);
    if (fade < 0) continue;
    // The new colour stays in place after the loop, so it also reaches the indirect and ambient
    // light.
    if (!hasSpecular && u_bumpMapColorEnable) scattered = u_reflectColor;
    Vec3f color = scattered;
    // A highlight-free light still contributes the scattered colour.
    if (sample->kind != kHighlightFree && hasSpecular)
      color += wardBrdf(ray, worldToFrame(frame, sample->direction), lobe);
    light += fade * color * sample->color;
  }

  // Follows the rotated tangents with separate spreads along each, so brushed metal smears its
  // reflections in the same direction as its highlights.
  if (hasSpecular && !u_reflectionHighlightOnly)
    light +=
        reflectionTint * services.traceAnisotropicReflection(
                             P, reflectAboveSurface(D, context.geometricNormal, N), frame.T,
                             frame.B, u_glossyValueU, u_glossyValueV, maxComponent(reflectionTint));
  light += indirectLighting(services, scattered, P, N);
  const Vec3f ambient = ambientLighting(services, scattered, P, N, NacreneAODisable);
  // Direct and ambient light shrink with the metal's coverage. The light beside it was computed
  // from solid already and must not be scaled again.
  return {.direct = solid * light, .ambient = solid * ambient, .beside = beside};
}

void halcyon_Mtl_Metal::transmission(ShadingServices&, ShadingContext& context) const {
  // Light gets through the holes alone: a coverage of 0.25 lets 0.75 pass before the mask is
  // applied.
  context.transmission = masking.openUp(Vec3f(1 - coverage(context)), context, uv(context));
}

void halcyon_Mtl_Metal::evaluateScattering(ShadingServices& services,
                                           ShadingContext& context) const {
  if (cutsAway(context)) return;
  const Vec2f at = uv(context);
  Frame frame = buildMetalFrame(context);
  rotateAnisotropy(frame, 0, at);
  const Vec3f ray = worldToFrame(frame, context.rayDirection);
  const Vec3f toLight = worldToFrame(frame, context.sampleDirection);
  const float cosine =
      u_cosineUsesBump ? toLight.z : dot(context.sampleDirection, context.shadingNormal);
  // Cleared before the test, so that a rejected direction reads as black with a cosine of 0.
  context.sampleValue = {};
  context.sampleCosine = 0;
  // Light and viewer must both be above the bumped surface. The separate cosine may be against the
  // shading normal, so it needs its own check.
  if (!(toLight.z > 0 && ray.z < 0 && cosine > 0)) return;
  const Reflectance metal = metalReflectance(-ray.z, patina(services, at), u_specularColor, at);
  // Partial coverage scales the value here, where there is no random choice to stand in for it.
  context.sampleValue = coverage(context) * wardBrdf(ray, toLight, metal.colors);
  context.sampleCosine = cosine;
}

void halcyon_Mtl_Metal::sampleScattering(ShadingServices& services, ShadingContext& context) const {
  if (cutsAway(context)) return;
  // Partly covered metal is decided by chance: at a coverage of 0.25, three rays in four pass
  // through. The colours below are therefore not multiplied by the coverage.
  context.cutoutPassThrough = services.randomFloat() >= coverage(context);
  if (context.cutoutPassThrough) return;
  const Vec2f at = uv(context);
  Frame frame = buildMetalFrame(context);
  rotateAnisotropy(frame, 0, at);
  const Vec3f ray = worldToFrame(frame, context.rayDirection);
  context.sampleKind = kNoLobe;
  // A ray from behind the bumped surface leaves with kNoLobe, which was set just before for this
  // case.
  if (ray.z >= 0) return;
  const Reflectance metal = metalReflectance(-ray.z, patina(services, at), u_specularColor, at);
  // Carries the same choice of cosine as evaluateScattering, so that both agree on which normal it
  // is measured from.
  const WardSampler sample{.cosineFromFrame = u_cosineUsesBump};
  sample(services, context, frame, ray, metal.colors);
}

}  // namespace zbq

ZBQ_EXPORT_SHADER(halcyon_Mtl_Metal)
