/*
 * Shades a two-layer paint: a Ward base coat under a smooth mirroring coat. shade,
 * evaluateScattering and sampleScattering all build the same layers from the context's shading
 * normal: two frames, the ray in each, and the base colours left after the coat's loss. shade then
 * sums lights, a traced glossy reflection and indirect light. The other two give single directions
 * their reflectance and density, with the diffuse colour as the layers hold it, without hue shift,
 * flecks or pearl per light.
 */
#include "shaders/materials/ward/WardLobe.h"
#include "shaders/shared/Blocks.h"

namespace zbq {

using namespace shading;

// Car paint: a base coat with flecks and pearl under a clear coat.
struct halcyon_Mtl_MetallicPaint final
    : Material<halcyon_Mtl_MetallicPaint, kShade | kTransmission | kEvaluate | kSample>,
      ClassicVaryings {
  enum Pearl { kNoPearl, kPearlPerLight, kPearlInBaseColour };
  Occlusion occlusion;
  Masking masking;
  bool NacreneAODisable = false;
  Clipping clipping;
  bool u_topcoatEnable = false;
  int u_pearl = kNoPearl;  // a tint that grows toward grazing views
  Vec4f u_pearlColor{0.8f, 0.12f, 0, 0};
  // Half the exponent of the facing term in diffuseToward: the default 0.2 raises the cosine to
  // the power 0.4.
  float u_pearlIor = 0.2f;
  float u_pearlAmount = 0.5f;
  int u_finish = 0;  // 1: orange peel
  float u_finishPeelamount = 0.5f;
  // Also scales how much the coat's reflection takes from the base, and multiplies
  // u_baseBiasFactor in the falloff exponent.
  float u_baseHighlightSpread = 0.6f;  // above 0.6 it also shapes the diffuse light
  bool u_flecksEnable = false;
  Vec4f u_flecksColor{1, 1, 1, 1};
  bool u_baseMapEnable = false;
  Texture2D u_baseMap;
  Vec4f u_baseColor{1, 1, 1, 1};
  Mat3f u_baseTransform;
  Vec3f u_shiftedColor;
  float u_hueWeight = 0;
  float u_baseBiasFactor = 0;
  float u_baseRoughValue = 0.01f, u_topcoatRoughValue = 0.01f;
  float u_baseCurvePower = 0;
  float u_base00Reflectivity = 0.1f, u_base90Reflectivity = 1;
  float u_flecksSize = 0;
  Tint tint;
  bool reverseNormal = false;
  bool faceForward = false;
  ZBQ_PARAMETERS(occlusion, uv1, vtxcolor, masking, NacreneAODisable, bitangent, tangent, uv,
                 clipping, u_topcoatEnable, u_pearl, u_pearlColor, u_pearlIor, u_pearlAmount,
                 u_finish, u_finishPeelamount, u_baseHighlightSpread, u_flecksEnable, u_flecksColor,
                 u_baseMapEnable, u_baseMap, u_baseColor, u_baseTransform, u_shiftedColor,
                 u_hueWeight, u_baseBiasFactor, u_baseRoughValue, u_topcoatRoughValue,
                 u_baseCurvePower, u_base00Reflectivity, u_base90Reflectivity, u_flecksSize, tint,
                 reverseNormal, faceForward)

  void shade(ShadingServices& services, ShadingContext& context) const override;
  void transmission(ShadingServices&, ShadingContext& context) const override {
    context.transmission = masking.evaluateMasking(context, uv(context));
  }
  bool isOpaque() const override { return masking.isOpaque(); }
  void evaluateScattering(ShadingServices& services, ShadingContext& context) const override;
  void sampleScattering(ShadingServices& services, ShadingContext& context) const override;

 private:
  // The frames differ only with orange peel, which tilts the base and leaves the coat smooth. A
  // ray's z is negative when it arrives at the front of its frame.
  struct Layers {
    Frame coat, base;
    Vec3f coatRay, baseRay;  // the ray in each
    WardColors colors;       // of the base, as far as the coat lets light through
  };
  Layers buildPaintLayers(ShadingServices& services, const ShadingContext& context,
                          const Vec3f& normal) const;
  WardColors paintLayerWeights(float coatCosine, float baseCosine, Vec2f at) const;
  Vec3f diffuseToward(const Vec3f& diffuse, float light, float fade, float baseCosine,
                      float cosine) const;
  SurfaceLight shadePaintSurface(ShadingServices& services, const ShadingContext& context,
                                 const Hit& hit) const;
};

namespace {

// Takes the same Schlick arguments as the coat's loss in paintLayerWeights; change both together.
// The sign turns the arriving ray's negative z into a cosine.
float coatReflectance(const Vec3f& coatRay) { return schlickGeneral(-coatRay.z, 5, 0.3f, 1); }

// Works per channel, so a fleck replaces the base highlight where it is stronger instead of adding
// to it.
Vec3f brighter(const Vec3f& a, const Vec3f& b) {
  return {max(a.x, b.x), max(a.y, b.y), max(a.z, b.z)};
}

}  // namespace

halcyon_Mtl_MetallicPaint::Layers halcyon_Mtl_MetallicPaint::buildPaintLayers(
    ShadingServices& services, const ShadingContext& context, const Vec3f& normal) const {
  Layers layers;
  layers.coat = layers.base =
      surfaceFrame(tangent(context), bitangent(context), context.objectTransform, normal);
  // Tilt the base before the rays are converted below, or baseRay would still refer to the smooth
  // surface.
  if (u_finish == 1) {
    const Vec3f slope =
        noiseBumpGradient(services, 0.9f * context.position, 2.6f, {.octaves = 2}, layers.base);
    tiltFrame(layers.base, slope * u_finishPeelamount);
  }
  layers.coatRay = worldToFrame(layers.coat, context.rayDirection);
  layers.baseRay = worldToFrame(layers.base, context.rayDirection);
  layers.colors = paintLayerWeights(-layers.coatRay.z, -layers.baseRay.z, uv(context));
  return layers;
}

// Splits the light between the parts: what the base reflects is missing from its diffuse colour,
// and the coat's loss dims both. With 0.1 reflected, 0.82 let through and a colour of 0.5, diffuse
// is 0.9 * 0.82 * 0.5 = 0.369 and specular 0.082. The colour isn't applied to the specular part,
// so highlights stay neutral.
WardColors halcyon_Mtl_MetallicPaint::paintLayerWeights(float coatCosine, float baseCosine,
                                                        Vec2f at) const {
  float through = 1;
  // A coat reflectance of 0.3 with a spread of 0.6 lets 1 - 0.18 = 0.82 through.
  if (u_topcoatEnable) through -= schlickGeneral(coatCosine, 5, 0.3f, 1) * u_baseHighlightSpread;
  const float reflected =
      schlickGeneral(baseCosine, u_baseCurvePower, u_base00Reflectivity, u_base90Reflectivity);
  Vec3f color =
      (u_baseMapEnable ? sampleTextureUV(u_baseMap, at, u_baseTransform) : u_baseColor).rgb();
  // A cosine of 0.2 and an amount of 0.5 mix in 0.5 * 0.8 = 0.4 of the pearl; a head-on view mixes
  // in none.
  if (u_pearl == kPearlInBaseColour)
    color = lerp(color, u_pearlColor.rgb(), u_pearlAmount * (1 - clampUnit(std::fabs(coatCosine))));
  // One width for both axes makes the lobe round, whatever the tangents are.
  return {(1 - reflected) * through * color, Vec3f(reflected * through), u_baseRoughValue,
          u_baseRoughValue};
}

// The normals must be final before shadeMasked runs the function, which reads hit by reference.
void halcyon_Mtl_MetallicPaint::shade(ShadingServices& services, ShadingContext& context) const {
  Hit hit(context, *this);
  context.outwardNormals(hit.normal, hit.geometricNormal);
  // Each normal is tested against the ray on its own. Reversal comes first, so faceForward has the
  // last word and turns back a reversed normal that points away from the viewer.
  for (Vec3f* normal : {&hit.normal, &hit.geometricNormal}) {
    if (reverseNormal) *normal = -*normal;
    if (faceForward && dot(*normal, hit.ray) > 0) *normal = -*normal;
  }
  shadeMasked(services, context, hit, masking, occlusion, tint,
              [&] { return shadePaintSurface(services, context, hit); });
}

// The diffuse colour for one light: shaped by how steeply it falls in (fade), with the hue shift
// and the pearl added.
Vec3f halcyon_Mtl_MetallicPaint::diffuseToward(const Vec3f& diffuse, float light, float fade,
                                               float baseCosine, float cosine) const {
  // A fade of 0.25 with an exponent of 0.5 gives 0.5. With the default bias of 0 the falloff is 1,
  // and without a hue shift the pearl term below is then 0. The caller has dropped fades of 0 or
  // less, which pow couldn't take with such exponents.
  float falloff = std::pow(fade, u_baseHighlightSpread * u_baseBiasFactor);
  Vec3f color = u_baseHighlightSpread > 0.6f ? diffuse * falloff : diffuse;
  if (u_hueWeight > 0) {
    // The reduced falloff is also used by the pearl below, so a hue shift strengthens the pearl at
    // slanted views.
    falloff *= std::fabs(baseCosine);
    color += u_hueWeight * falloff * u_shiftedColor;
  }
  if (u_pearl > 0 && u_pearl != kPearlInBaseColour) {
    // The cosine is cut off at 0 because a negative base with a fractional exponent gives NaN.
    const float facing = std::pow(max(cosine, 0), 2 * u_pearlIor);
    // Facing 0.5, falloff 0.5 and light 1 give 0.5 * (1 - 0.125) = 0.4375.
    const float pearl = (1 - facing) * (1 - falloff * falloff * falloff) * light * light;
    // The clamp holds the whole diffuse colour to 0..1, but only in this pearl mode.
    color = clamp(color + pearl * u_pearlAmount * u_pearlColor.rgb(), 0, 1);
  }
  return color;
}

// The layers face the viewer on both sides of a panel. Light is gathered on the side of the hit's
// normal, so that inner sides are lit from outside.
SurfaceLight halcyon_Mtl_MetallicPaint::shadePaintSurface(ShadingServices& services,
                                                          const ShadingContext& context,
                                                          const Hit& hit) const {
  const Vec3f& P = hit.point;
  // Built from the context's normal, not the hit's, so reverseNormal and faceForward change the
  // side that gathers light but not the layers.
  const Layers layers = buildPaintLayers(services, context, context.shadingNormal);
  const Vec3f N = sign(dot(hit.normal, context.shadingNormal)) * layers.base.N;
  const WardColors& colors = layers.colors;
  const bool hasSpecular = maxComponent(colors.specular) > 1e-5f;
  // The lobe needs a ray in front of the tilted base; the traced reflection further down only
  // needs a specular colour.
  const bool highlights = hasSpecular && layers.baseRay.z < 0;
  // Leaves the diffuse part empty, since diffuseToward supplies it for each light and wardBrdf
  // would add it a second time.
  const WardColors lobe{{}, colors.specular, colors.alphaX, colors.alphaY};

  // Flecks get a lobe four times as wide, at most 1, so they sparkle well beside the mirror
  // direction: a width of 0.01 becomes 0.04.
  WardColors flecks{{}, {}, min(4 * colors.alphaX, 1), min(4 * colors.alphaX, 1)};
  if (u_flecksEnable && highlights)
    flecks.specular = flecksNoise(services, P, u_flecksSize, 2.5f) * u_flecksColor.rgb();

  Vec3f light;
  for (auto* sample = services.lightSamples(0, P, N); sample; sample = sample->next) {
    // The fade uses the hit's normal without orange peel, and multiplies diffuse light and
    // highlights alike.
    const float fade = grazingFade(sample->direction, hit.normal, sample->weight);
    if (fade <= 0) continue;
    Vec3f color = diffuseToward(colors.diffuse, sample->weight, fade, dot(hit.ray, N),
                                -dot(hit.ray, context.shadingNormal));
    if (sample->kind != kHighlightFree && highlights) {
      const Vec3f toLight = worldToFrame(layers.base, sample->direction);
      Vec3f specular = wardBrdf(layers.baseRay, toLight, lobe);
      if (u_flecksEnable) specular = brighter(specular, wardBrdf(layers.baseRay, toLight, flecks));
      color += specular;
    }
    light += fade * color * sample->color;
  }
  // The ray is mirrored at the tilted normal but kept above the geometric surface. The largest
  // specular channel tells the trace how much its result can count.
  if (hasSpecular)
    light += colors.specular *
             services.traceGlossyReflection(
                 P, reflectAboveSurface(hit.ray, context.geometricNormal, layers.base.N),
                 u_topcoatRoughValue, maxComponent(colors.specular));
  light += indirectLighting(services, colors.diffuse, P, N);
  return {light, ambientLighting(services, colors.diffuse, P, N, NacreneAODisable)};
}

// Gives reflectance and cosine for a direction chosen elsewhere. Both are 0 unless ray and light
// lie in front of the tilted base. The cosine comes from the base frame, as in the samples that
// sampleScattering draws from the base.
void halcyon_Mtl_MetallicPaint::evaluateScattering(ShadingServices& services,
                                                   ShadingContext& context) const {
  if (clipping.cutsAway(context) || masking.cutsAway(context, uv(context))) return;
  const Layers layers = buildPaintLayers(services, context, context.shadingNormal);
  const Vec3f toLight = worldToFrame(layers.base, context.sampleDirection);
  const bool above = toLight.z > 0 && layers.baseRay.z < 0;
  context.sampleValue = above ? wardBrdf(layers.baseRay, toLight, layers.colors) : Vec3f();
  context.sampleCosine = above ? toLight.z : 0;
}

void halcyon_Mtl_MetallicPaint::sampleScattering(ShadingServices& services,
                                                 ShadingContext& context) const {
  if (clipping.cutsAway(context) || masking.cutsAway(context, uv(context))) return;
  const Layers layers = buildPaintLayers(services, context, context.shadingNormal);
  const Vec3f& ray = layers.coatRay;
  // Set before the test below, so that a ray from behind leaves no sample.
  context.sampleKind = kNoLobe;
  if (ray.z >= 0) return;

  const float reflected = coatReflectance(ray);
  const bool baseToo = context.allowDiffuseSample || context.allowGlossySample;
  // The coat is picked as often as it reflects: at 0.3, value 0.3 times inverse density 1 / 0.3
  // weighs 1. Where no base sample is allowed, the share is 1 and the weight is 0.3 itself.
  const float coatShare = baseToo ? reflected : 1;
  if (services.randomFloat() > coatShare) {
    const WardSampler sample{.cosineFromFrame = true};
    sample(services, context, layers.base, layers.baseRay, layers.colors);
    return;
  }
  // Flipping z in the coat's frame mirrors the ray at the smooth normal: (0.6, 0, -0.8) leaves as
  // (0.6, 0, 0.8).
  context.sampleDirection = frameToWorld(layers.coat, {ray.x, ray.y, -ray.z});
  context.sampleValue = Vec3f(reflected);
  context.sampleCosine = 1;
  context.sampleInversePdf = 1 / coatShare;
  context.sampleKind = kMirror;
}

}  // namespace zbq

ZBQ_EXPORT_SHADER(halcyon_Mtl_MetallicPaint)
