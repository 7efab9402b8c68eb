/*
 * Shades a surface made of stacked layers and answers four questions about it: its colour, what a
 * shadow ray keeps, the scattering toward a given direction, and a random way on. The four share
 * mask, which splits a hit into the part cut away and the transparency of the rest. For the
 * colour, shade fills a Layers record and shadeLayers blends it from the bottom up. There refract
 * has to run before reflect, because total reflection raises the reflectivity that reflect reads.
 * Textures are laid on by place and read mostly through lookupChannel.
 */
#include "shaders/shared/Blocks.h"
#include "shaders/shared/Microfacet.h"

namespace zbq {

using namespace shading;

// The classic material of most scenes. From the bottom up: diffuse colour, transparency,
// reflection, clear coat, and a mask that cuts it all away.
struct LumivistLegacy final
    : Material<LumivistLegacy, kShade | kTransmission | kEvaluate | kSample> {
  Vec3f shadowColor;
  // Together with shadowColor this softens the shadows in the diffuse light of kind 1 lights:
  // black at 0.75 still leaves 0.25 in full shadow.
  float shadowIntensity = 1;
  float receiveShadow = 1;  // 0: lights count as if nothing stood before them
  bool reverseNormal = false;
  bool faceForward = false;  // false: inner sides are lit from outside
  bool faceLight = false;
  bool showNormalsOnly = false;
  bool showAmbientOnly = false;
  Vec3f diffuseColor{0, 0, 1};
  int diffuseMode = kConstant;  // all modes: MapMode
  Texture2D diffuseTexture;
  Mat4f diffuseTextureMatrix;
  Vec3f diffuseTextureTintColor{1, 1, 1};
  float diffuseAngularRepeat = 1;
  Mat3f diffuseUVMatrix;
  // Scales the kind 1 lights only, as the two specular gains below do.
  float diffuseLightGainValue = 1;
  Vec3f specularColor{0.5f, 0.5f, 0.5f};
  Vec3f specularREG{0.66f, 0.33f, 1};   // reflectance seen head-on, eccentricity
  Vec3f specular2REG{0.66f, 0.33f, 1};  // of the clear coat
  int specularMode = kConstant;
  Texture2D specularTexture;
  Mat4f specularTextureMatrix;
  float specularAngularRepeat = 1;
  Vec3f specular2Color{0.5f, 0.5f, 0.5f};  // black: no clear coat
  Mat3f specularUVMatrix;
  float specularLightGainValue = 1, specular2LightGainValue = 1;
  Vec3f transparencyColor{0.8f, 0.8f, 0.8f};
  int transparencyMode = kConstant;
  Texture2D transparencyTexture;
  Mat4f transparencyTextureMatrix;
  float transparencyAngularRepeat = 1;
  bool transparencyInvert = false;
  bool transparencyFromDiffuse = false;  // from the diffuse texture's alpha
  Mat3f transparencyUVMatrix;
  bool transparencyBlocksHighlights = false;  // transparency counts as mask
  int bumpMode = kNoMap;
  Texture2D bumpTexture;
  Mat4f bumpTextureMatrix, bumpTextureMatrixInverse;
  float bumpAngularRepeat = 1;
  float bumpDepth = 1;
  Mat3f bumpUVMatrix;
  Masking masking;
  Vec3f reflectivityColor;
  bool useUniformReflectivity = true;
  Vec4f fresnel, clearCoat_fresnel;  // bias, scale, exponent, maximum
  int reflectType = 0;  // specular colour from: 0 the diffuse colour, 1 grey, 2 its own
  float reflectAbsorb = 0;
  bool reflectLight = false;
  Texture2D reflectOverride;
  bool useReflectOverride = false;
  float surfaceRoughness = 0;  // spread of traced rays
  float refractiveIndex = 1;
  float simulatedThickness = 0;            // above 0: a slab, not the surface of a solid
  int IBLDiffMode = -1, IBLSpecMode = -1;  // -1 nothing, 0 all, 1 lamps, 2 the surroundings
  Vec3f globalIBLContrastPivot{1, 1, 1};
  float globalIBLContrastValue = 1;
  float globalIBLSatValue = 1;
  Mat3f globalIBLMatrix;
  float reflectIBLChannelSatValue = 1;
  Texture2D ambientOcclusionTexture;
  int ambientOcclusionMode = 0;
  float ambientOcclusionFactor = 1;
  Vec3f ambientOcclusionColor;
  bool usePrecalcAO = true;
  Vec3f absorbanceRGB{-1, -1, -1};  // for each unit of length; -1 lets nothing through
  bool useAlpha = true;
  bool unlitSurface = false;
  bool selfIlluminance = false;
  bool triplanarXY = false;
  bool draw_mere_shadow = false;

  // Materials set these, but nothing reads them.
  Vec3f diffuseIBLGainColor{1, 1, 1}, diffuseIBLContrastPivot{1, 1, 1};
  float diffuseIBLContrastValue = 1;
  int diffuseIBLGainSource = 0;
  Vec3f specularIBLGainColor{1, 1, 1}, specularIBLContrastPivot{1, 1, 1};
  float specularIBLContrastValue = 1;
  int specularIBLGainSource = 0;
  Vec3f reflectIBLGainColor{1, 1, 1};
  int reflectIBLGainSource = 0;
  float reflectIBLGainValue = 1;
  float diffuseIBLGainValue = 1, specularIBLGainValue = 1;
  TextureCube diffuseIBLCube, specularIBLCube;
  Vec3f globalIBLGainColor{1, 1, 1};
  int globalIBLGainSource = 0;
  float globalIBLGainValue = 1;
  Vec3f diffuseIBLChannelContrastPivot{1, 1, 1};
  float diffuseIBLChannelContrastValue = 1;
  Vec3f diffuseIBLChannelGainColor{1, 1, 1};
  int diffuseIBLChannelGainSource = 0;
  float diffuseIBLChannelGainValue = 1, diffuseIBLChannelSatValue = 1;
  Vec3f specularIBLChannelContrastPivot{1, 1, 1};
  float specularIBLChannelContrastValue = 1;
  Vec3f specularIBLChannelGainColor{1, 1, 1};
  int specularIBLChannelGainSource = 0;
  float specularIBLChannelGainValue = 1, specularIBLChannelSatValue = 1;
  Vec3f reflectIBLChannelContrastPivot{1, 1, 1};
  float reflectIBLChannelContrastValue = 1;
  Vec3f reflectIBLChannelGainColor{1, 1, 1};
  int reflectIBLChannelGainSource = 0;
  float reflectIBLChannelGainValue = 1;
  float globalIllumIntensity = 1;
  bool usingHDRbuffer = false;

  // Offsets in bytes, packed without gaps: two floats take 8 and three take 12, so vtxcolor starts
  // at 16 + 12 + 12 = 40. A change to one moves those after it.
  static constexpr Varying<Vec2f> uv{0}, uv1{8};
  static constexpr Varying<Vec3f> tangent{16}, bitangent{28};
  static constexpr Varying<Vec4f> vtxcolor{40};
  ZBQ_PARAMETERS(
      shadowColor, shadowIntensity, receiveShadow, reverseNormal, faceForward, faceLight,
      showNormalsOnly, showAmbientOnly, diffuseColor, diffuseMode, diffuseTexture,
      diffuseTextureMatrix, diffuseTextureTintColor, diffuseAngularRepeat, diffuseUVMatrix,
      diffuseLightGainValue, specularColor, specularREG, specular2REG, specularMode,
      specularTexture, specularTextureMatrix, specularAngularRepeat, specular2Color,
      specularUVMatrix, specularLightGainValue, specular2LightGainValue, transparencyColor,
      transparencyMode, transparencyTexture, transparencyTextureMatrix, transparencyAngularRepeat,
      transparencyInvert, transparencyFromDiffuse, transparencyUVMatrix,
      transparencyBlocksHighlights, bumpMode, bumpTexture, bumpTextureMatrix,
      bumpTextureMatrixInverse, bumpAngularRepeat, bumpDepth, bumpUVMatrix, masking,
      reflectivityColor, useUniformReflectivity, fresnel, clearCoat_fresnel, reflectType,
      reflectAbsorb, reflectLight, reflectOverride, useReflectOverride, surfaceRoughness,
      refractiveIndex, simulatedThickness, IBLDiffMode, IBLSpecMode, globalIBLContrastPivot,
      globalIBLContrastValue, globalIBLSatValue, globalIBLMatrix, reflectIBLChannelSatValue,
      ambientOcclusionTexture, ambientOcclusionMode, ambientOcclusionFactor, ambientOcclusionColor,
      usePrecalcAO, absorbanceRGB, useAlpha, unlitSurface, selfIlluminance, triplanarXY,
      draw_mere_shadow, diffuseIBLGainColor, diffuseIBLContrastPivot, diffuseIBLContrastValue,
      diffuseIBLGainSource, specularIBLGainColor, specularIBLContrastPivot,
      specularIBLContrastValue, specularIBLGainSource, reflectIBLGainColor, reflectIBLGainSource,
      reflectIBLGainValue, diffuseIBLGainValue, specularIBLGainValue, diffuseIBLCube,
      specularIBLCube, globalIBLGainColor, globalIBLGainSource, globalIBLGainValue,
      diffuseIBLChannelContrastPivot, diffuseIBLChannelContrastValue, diffuseIBLChannelGainColor,
      diffuseIBLChannelGainSource, diffuseIBLChannelGainValue, diffuseIBLChannelSatValue,
      specularIBLChannelContrastPivot, specularIBLChannelContrastValue, specularIBLChannelGainColor,
      specularIBLChannelGainSource, specularIBLChannelGainValue, specularIBLChannelSatValue,
      reflectIBLChannelContrastPivot, reflectIBLChannelContrastValue, reflectIBLChannelGainColor,
      reflectIBLChannelGainSource, reflectIBLChannelGainValue, globalIllumIntensity, usingHDRbuffer,
      uv, uv1, tangent, bitangent, vtxcolor)

  void shade(ShadingServices& services, ShadingContext& context) const override;
  void transmission(ShadingServices& services, ShadingContext& context) const override;
  bool isOpaque() const override;
  void evaluateScattering(ShadingServices& services, ShadingContext& context) const override;
  void sampleScattering(ShadingServices& services, ShadingContext& context) const override;

 private:
  // One texture of the material and how it is laid on.
  struct Channel {
    Projection projection;
    // Both references point into the material or at a value of the caller, so a Channel is built
    // for one lookup and not kept.
    const Texture2D& texture;
    const Vec3f& constant;
  };
  struct Placed {
    MapCoordinates map;
    int axes[3] = {0, 1, 2};  // of a box projection: the two of the texture, the one across
  };
  struct Mask {
    // By channel: a cut of 1 means nothing is there, 0 the whole surface. The transparency applies
    // to what the cut leaves.
    Vec3f cut, transparency;  // after transparencyBlocksHighlights
    bool maskedAway = false;  // by the mask alone
  };
  struct LightSums {  // A: lights with a gain of their own, B: all others
    // The gains and the IBL modes decide whether and how strongly A counts, while B goes in as it
    // is; hence two sums for each layer.
    Vec3f diffuseA, diffuseB, specularA, specularB, coatA, coatB;
  };
  struct Layers;

  Placed place(const Projection& projection, const ShadingContext& context) const;
  Vec3f lookupChannel(const Channel& channel, const ShadingContext& context,
                      bool fromAlpha = false) const;
  Vec3f diffuse(const ShadingContext& context) const;
  Vec3f specular(const ShadingContext& context, const Vec3f& diffuse) const;
  // Where a reflection should have its own colour and there is none, it only mirrors.
  bool hasHighlights() const { return reflectType != 2 || specularMode != kNoMap; }
  Vec3f lookupTransparency(const ShadingContext& context) const;
  Mask mask(const ShadingContext& context) const;
  Vec3f bumpedNormal(const ShadingContext& context, const Vec3f& normal, bool turned) const;
  Vec3f solidAbsorption() const;
  Vec3f absorbanceTransmission(float distance) const;
  Vec3f reflectivity(float cosine) const;
  Vec3f outerNormal(const ShadingContext& context) const;

  Vec4f normalsColor(const ShadingContext& context, const Vec3f& normal) const;
  LightSums sumLights(ShadingServices& services, const ShadingContext& context,
                      const Vec3f& normal) const;
  Vec3f occlusionColor(ShadingServices& services, const ShadingContext& context,
                       const Layers& layers) const;
  Vec3f diffuseLight(ShadingServices& services, const ShadingContext& context, const Layers& layers,
                     const LightSums& sums) const;
  Vec3f shadeLayers(ShadingServices& services, const ShadingContext& context, Layers& layers) const;
  void refract(ShadingServices& services, const ShadingContext& context, Layers& layers) const;
  void reflect(ShadingServices& services, const ShadingContext& context, Layers& layers) const;
};

// What shade works out about a hit.
struct LumivistLegacy::Layers {
  Vec3f normal;  // bumped
  Vec3f cut, transparency, diffuse, specular, reflectivity;
  float coat = 0;     // weight of the clear coat
  float opacity = 1;  // of the least opaque channel

  Vec3f absorbed{1, 1, 1};  // what the way through the material leaves
  // Stays false after total reflection as well, when no ray was sent and refraction is still
  // black.
  bool refracts = false;
  Vec3f refraction;
  float refractionAlpha = 1;
  // Kept raw beside `reflection`, because the clear coat tints it with its own colour.
  Vec3f mirrored;    // as traced
  Vec3f reflection;  // adjusted and tinted
  float alpha = 1;
};

namespace {

// Reflectance grows from head-on to grazing as bias + scale * (1 - |cosine|)^exponent, up to the
// maximum. With (0.04, 0.96, 5, 1) a cosine of 0.5 gives 0.04 + 0.96 * 0.03125 = 0.07 and a cosine
// of 0 gives 1. Thanks to the absolute value callers may pass the product of ray and normal with
// either sign.
float curve(const Vec4f& fresnel, float cosine) {
  const float grazing = 1 - clampUnit(std::fabs(cosine));
  return min(fresnel.x + fresnel.y * std::pow(grazing, fresnel.z), fresnel.w);
}

// What the highlights of one light share, whatever layer makes them.
class Highlight {
 public:
  Highlight(const Vec3f& ray, const Vec3f& toLight, const Vec3f& normal) {
    // `ray` runs toward the surface, hence the minus. The cosine is a divisor below, so it is kept
    // 0.0001 away from zero without changing its sign.
    float toViewer = -dot(ray, normal);
    toViewer = toViewer > 0 ? max(toViewer, 0.0001f) : min(toViewer, -0.0001f);
    // This is the usual half vector turned round, pointing into the surface; the signs in the next
    // two cosines make up for it.
    const Vec3f half = normalize(ray - toLight);
    const float viewerToHalf = max(dot(ray, half), 0.0001f);
    const float toHalf = -dot(normal, half);
    const float narrowest = min(clampUnit(dot(toLight, normal)), toViewer);
    m_toHalf2 = toHalf * toHalf;
    // What facets hide from each other, divided by the cosine to the viewer but not by the one to
    // the light. The result therefore already holds the light's cosine: sumLights adds highlights
    // without another one, and evaluateScattering divides it out.
    m_masking = min(1, 2 * toHalf * narrowest / viewerToHalf) / toViewer;
    const float grazing = 1 - viewerToHalf;
    m_grazing = grazing * grazing * grazing;
  }
  // REG: reflectance seen head-on, eccentricity.
  float operator()(const Vec3f& reg) const {
    // The distribution is 1 at its peak, where the half vector is the normal. Seen and lit
    // head-on, the default REG thus gives 0.66. At m_toHalf2 = 0.9 an eccentricity of 0.33 gives
    // 0.1089 / 0.198 = 0.55, squared 0.30. The lower limit on the eccentricity avoids 0 / 0 at the
    // peak.
    const float e = max(reg.y, 1e-4f), e2 = e * e;
    const float distribution = e2 / ((e2 - 1) * m_toHalf2 + 1);
    return clampUnit(lerp(reg.x, 1, m_grazing) * m_masking * distribution * distribution);
  }

 private:
  float m_toHalf2, m_masking, m_grazing;
};

Vec3f row(const Mat4f& matrix, int i) {
  return {matrix.m[4 * i], matrix.m[4 * i + 1], matrix.m[4 * i + 2]};
}

}  // namespace

// For a box the side is chosen by the largest component of the normal in the map's space: (0.2,
// -0.9, 0.3) has y across, so x and z become the coordinates. The axes are returned as well,
// because bumpedNormal has to build its tangents along the same two.
LumivistLegacy::Placed LumivistLegacy::place(const Projection& projection,
                                             const ShadingContext& context) const {
  const Vec3f& normal = context.objectNormal;
  Placed placed{projection(uv(context), context.objectPosition, normal)};
  if (projection.mode != kBox) return placed;

  const Vec3f n = abs(transformVector(normal, projection.matrix));
  // Ties are settled too: x wins over y, y over z and z over x, and three equal components give y.
  const int across = n.x >= n.y && n.x > n.z ? 0 : n.z > n.y ? 2 : 1;
  int first = across == 0 ? 1 : 0, second = across == 2 ? 1 : 2;
  // Changes only the sides across x, which then use z and y instead of y and z.
  if (triplanarXY && across == 0) std::swap(first, second);
  const float p[3] = {placed.map.point.x, placed.map.point.y, placed.map.point.z};
  return {{{p[first], p[second]}, placed.map.point}, {first, second, across}};
}

Vec3f LumivistLegacy::lookupChannel(const Channel& channel, const ShadingContext& context,
                                    bool fromAlpha) const {
  const int mode = channel.projection.mode;
  // A constant needs no projection. Modes outside kUV to kSpherical give black, which for the
  // transparency means opaque until it is inverted.
  if (mode == kConstant) return channel.constant;
  if (mode < kUV || mode > kSpherical) return {};
  const Vec4f texel = lookupTexture(channel.texture, place(channel.projection, context).map.at);
  return fromAlpha ? Vec3f(texel.w) : texel.rgb();
}

// The tint multiplies texels only; a constant colour is returned as it is.
Vec3f LumivistLegacy::diffuse(const ShadingContext& context) const {
  if (diffuseMode == kConstant) return diffuseColor;
  const Channel channel{{diffuseMode, diffuseTextureMatrix, diffuseAngularRepeat, diffuseUVMatrix},
                        diffuseTexture,
                        diffuseColor};
  return lookupChannel(channel, context) * diffuseTextureTintColor;
}

// The colour that highlights and traced reflections are multiplied by. reflectAbsorb acts on the
// diffuse and the grey choice, where 0.1 leaves 0.9. White is returned where there are no
// highlights, so that a pure mirror keeps the colours it shows.
Vec3f LumivistLegacy::specular(const ShadingContext& context, const Vec3f& diffuse) const {
  if (reflectType == 0) return diffuse * (1 - reflectAbsorb);
  if (reflectType == 1) return Vec3f(1 - reflectAbsorb);
  if (!hasHighlights()) return Vec3f(1);
  return lookupChannel(
      {{specularMode, specularTextureMatrix, specularAngularRepeat, specularUVMatrix},
       specularTexture,
       specularColor},
      context);
}

Vec3f LumivistLegacy::lookupTransparency(const ShadingContext& context) const {
  Vec3f clear;
  if (transparencyFromDiffuse)
    clear =
        lookupChannel({{diffuseMode, diffuseTextureMatrix, diffuseAngularRepeat, diffuseUVMatrix},
                       diffuseTexture,
                       transparencyColor},
                      context, true);
  else
    clear = lookupChannel({{transparencyMode, transparencyTextureMatrix, transparencyAngularRepeat,
                            transparencyUVMatrix},
                           transparencyTexture,
                           transparencyColor},
                          context);
  // An alpha tells how opaque a texel is, so taking it from the diffuse texture already needs one
  // inversion, which transparencyInvert then cancels. An alpha of 0.25 gives a transparency of
  // 0.75, or 0.25 with the flag set.
  return transparencyInvert != transparencyFromDiffuse ? Vec3f(1) - clear : clear;
}

LumivistLegacy::Mask LumivistLegacy::mask(const ShadingContext& context) const {
  Vec3f cut = masking.withoutMap();
  if (masking.hasMap()) {
    const MapCoordinates map = place(masking.projection(), context).map;
    cut = masking.isBeyondSlab(map) ? Vec3f(1) : masking.mapAmount(map);
  }
  // Cut away in all channels, the hit needs no transparency, so that lookup is skipped. maskedAway
  // is set only here: a cut that reaches 1 by way of transparency is still shaded.
  if (cut == Vec3f(1)) return {cut, {}, true};
  const Vec3f clear = lookupTransparency(context);
  if (!transparencyBlocksHighlights) return {cut, clear};
  // The transparency moves into the cut: 0.5 cut and 0.4 clear make 0.5 + 0.5 * 0.4 = 0.7. The
  // transparency returned is 0, so refract is not called, and highlights fade with the surface.
  return {lerp(cut, Vec3f(1), clear), {}};
}

// `turned` rotates the frame with the texture coordinates, which shade leaves out.
Vec3f LumivistLegacy::bumpedNormal(const ShadingContext& context, const Vec3f& normal,
                                   bool turned) const {
  if (bumpMode < kUV || bumpMode > kSpherical || bumpDepth == 0 || !bumpTexture.texture)
    return normal;
  const Projection projection{bumpMode, bumpTextureMatrix, bumpAngularRepeat, bumpUVMatrix};
  const Placed placed = place(projection, context);
  const Vec4f texel = lookupTexture(bumpTexture, placed.map.at);
  // Texels from 0 to 1 become slopes from -1 to 1, and the neutral (0.5, 0.5, 1) returns the
  // normal itself. bumpDepth scales the sideways parts alone, and the lower limit on dz keeps the
  // result on the normal's side.
  const float dx = (2 * texel.x - 1) * bumpDepth, dy = (2 * texel.y - 1) * bumpDepth;
  const float dz = max(2 * texel.z - 1, 0.001f);

  // The directions of the two texture coordinates, up to sign, in object space: from the mesh for
  // uv and spherical maps, around and along the axis for cylinders, and from the rows of the
  // inverse matrix otherwise.
  Vec3f T, B;
  const Mat4f& inverse = bumpTextureMatrixInverse;
  if (bumpMode == kUV || bumpMode == kSpherical) {
    T = tangent(context) * (reverseNormal ? 1.f : -1.f);
    B = bitangent(context);
  } else if (bumpMode == kCylindrical) {
    const Vec3f p = placed.map.point - Vec3f(0.5f);  // from the cylinder's axis
    T = transformVector(normalize({-p.y, p.x, 0}), inverse);
    B = row(inverse, 2);
  } else {
    T = -row(inverse, placed.axes[0]);
    B = row(inverse, placed.axes[1]);
  }
  T = transformVector(T, context.objectTransform);
  B = transformVector(B, context.objectTransform);
  // The slightly short normal leaves about 2e-6 of a tangent that is parallel to it, so normalize
  // still has a length to divide by. B is made square to the finished T as well, so T has to come
  // first.
  const Vec3f n = 0.999999f * normal;
  T = normalize(T - n * dot(n, T));
  B = normalize(B - n * dot(n, B) - T * dot(T, B));
  if (turned && bumpMode == kUV) {
    const float* m = bumpUVMatrix.m;
    // T is overwritten first, but the second row of the matrix needs the old one too.
    const Vec3f before = T;
    T = m[0] * before + m[1] * B;
    B = m[3] * before + m[4] * B;
  }
  return normalize(dx * T + dy * B + dz * normal);
}

// The coefficients that shade hands on in exitAbsorption. A slab gives zeros, because refract
// charges its thickness itself. Exactly -1 becomes 1e9, which leaves e^-1000 after a millionth of
// a unit; other negative values count as 0.
Vec3f LumivistLegacy::solidAbsorption() const {
  constexpr float kNothingPasses = 1e9f;
  const auto channel = [](float a) { return a == -1 ? kNothingPasses : max(a, 0); };
  if (simulatedThickness > 0) return {};
  return {channel(absorbanceRGB.x), channel(absorbanceRGB.y), channel(absorbanceRGB.z)};
}

Vec3f LumivistLegacy::absorbanceTransmission(float distance) const {
  // A coefficient of 1.151293 leaves 0.316 after 1 unit and 0.1 after 2. Without the test for -1
  // the lower limit of 0 would turn the value that blocks light into one that passes all of it.
  const auto channel = [&](float a) { return a == -1 ? 0 : std::exp(-distance * max(a, 0)); };
  return {channel(absorbanceRGB.x), channel(absorbanceRGB.y), channel(absorbanceRGB.z)};
}

// A uniform reflectivity ignores the angle and is used as set; the curve is held between 0 and 1,
// as the layers are blended with it.
Vec3f LumivistLegacy::reflectivity(float cosine) const {
  return useUniformReflectivity ? reflectivityColor : Vec3f(clampUnit(curve(fresnel, cosine)));
}

// The record's normal faces the ray. Light is gathered on the outer side, unless faceForward.
Vec3f LumivistLegacy::outerNormal(const ShadingContext& context) const {
  // A front hit keeps the normal that faces the ray. A back hit gets the opposite one, so an inner
  // wall shows the light that falls on its outer side. reverseNormal swaps the two answers.
  const bool outside = context.frontSide || faceForward;
  return outside != reverseNormal ? context.shadingNormal : -context.shadingNormal;
}

Vec4f LumivistLegacy::normalsColor(const ShadingContext& context, const Vec3f& normal) const {
  // `facing` is negative where the normal faces the ray. A front side seen head-on becomes blue,
  // (0.05, 0.05, 0.8), and a back side equal parts of red and green. faceForward and faceLight
  // have colours of their own that do not tell the sides apart.
  const float facing = dot(context.rayDirection, normal), size = std::fabs(facing);
  const float alpha = context.color.w;
  if (faceForward) return {clampUnit(0.7f * size), clampUnit(0.35f * size), 0.05f, alpha};
  if (faceLight) return {0.05f, clampUnit(0.8f * size), 0.05f, alpha};
  Vec3f outward, geometric;
  context.outwardNormals(outward, geometric);
  const bool back = dot(context.rayDirection, geometric) > 0;
  if (back != reverseNormal) return {clampUnit(facing), clampUnit(facing), 0, alpha};
  return {0.05f, 0.05f, clampUnit(-0.8f * facing), alpha};
}

LumivistLegacy::LightSums LumivistLegacy::sumLights(ShadingServices& services,
                                                    const ShadingContext& context,
                                                    const Vec3f& normal) const {
  LightSums sums;
  if (unlitSurface) return sums;
  const bool coated = specular2Color != Vec3f();
  const Vec3f inShadow = lerp(Vec3f(1), shadowColor, shadowIntensity);
  // The samples form a chain; if it is empty the sums stay black.
  const LightSample* light = services.lightSamples(-1024, context.position, normal);
  for (; light; light = light->next) {
    if (light->unshadowedColor == Vec3f()) continue;
    const Vec3f& color = receiveShadow == 0 ? light->unshadowedColor : light->color;
    const float cosine = clampUnit(dot(light->direction, normal));
    const bool own = light->kind == 1;
    Vec3f diffuse = color;
    // Only the diffuse part of kind 1 lights gets the softened shadow, the highlights below use
    // `color`. With 0.25 left in full shadow, a transmission of 0.5 gives 0.25 + 0.75 * 0.5 =
    // 0.625 of the unshadowed light.
    if (own && receiveShadow != 0)
      diffuse = light->unshadowedColor * lerp(inShadow, Vec3f(1), light->transmission);
    (own ? sums.diffuseA : sums.diffuseB) += cosine * diffuse;
    // Such lights have already added their diffuse part and leave before the highlights.
    if (light->kind == kHighlightFree) continue;

    const Highlight highlight(context.rayDirection, light->direction, normal);
    (own ? sums.specularA : sums.specularB) += highlight(specularREG) * color;
    if (coated) (own ? sums.coatA : sums.coatB) += highlight(specular2REG) * color;
  }
  return sums;
}

Vec3f LumivistLegacy::occlusionColor(ShadingServices& services, const ShadingContext& context,
                                     const Layers& layers) const {
  // A clear surface is darkened less, in step with its opacity. With a visibility of 0.25 and a
  // black occlusion colour, a strength of 1 leaves 0.25 and a strength of 0.5 leaves 0.625.
  const float strength = ambientOcclusionFactor * layers.opacity;
  Vec3f visibility;
  if (usePrecalcAO && ambientOcclusionMode == 1)
    visibility = Vec3f(lookupTexture(ambientOcclusionTexture, uv1(context)).x);
  else if (usePrecalcAO && ambientOcclusionMode == 2)
    visibility = Vec3f(vtxcolor(context).x);
  else
    visibility = services.ambientOcclusion(context.position, layers.normal,
                                           (1 - minComponent(layers.cut)) * strength);
  return lerp(Vec3f(1), ambientOcclusionColor, (Vec3f(1) - visibility) * strength);
}

Vec3f LumivistLegacy::diffuseLight(ShadingServices& services, const ShadingContext& context,
                                   const Layers& layers, const LightSums& sums) const {
  // The B lights count in each mode, and selfIlluminance puts 1 in their place. A negative
  // IBLDiffMode returns just this, without surroundings and without the A lights.
  const Vec3f given = layers.diffuse * (selfIlluminance ? Vec3f(1) : sums.diffuseB);
  if (IBLDiffMode < 0) return given;
  const Vec3f& P = context.position;
  // How much of the indirect light can still show after transparency and cut. It only goes along
  // with the query and does not scale the sum below, since shadeLayers and shade blend those in
  // later.
  Vec3f weight = layers.diffuse * (Vec3f(1) - layers.transparency) * (Vec3f(1) - layers.cut);
  if (reflectLight) weight *= Vec3f(1) - layers.reflectivity;
  Vec3f light = services.indirectDiffuse(P, layers.normal, maxComponent(weight));
  // Occlusion darkens the ambient light alone, not the indirect light gathered before it.
  if (IBLDiffMode == 0 || IBLDiffMode == 2)
    light += occlusionColor(services, context, layers) * services.ambientLight(P, layers.normal);
  if (IBLDiffMode == 0 || IBLDiffMode == 1) light += diffuseLightGainValue * sums.diffuseA;
  return layers.diffuse * light + given;
}

// Sends the ray on through the surface and records what comes back. A solid absorbs where the ray
// leaves it: a front hit charges nothing, a back hit the whole way since rayOrigin, so a stretch
// is counted once. A slab is one surface for both sides and charges its thickness here.
void LumivistLegacy::refract(ShadingServices& services, const ShadingContext& context,
                             Layers& layers) const {
  const Vec3f& D = context.rayDirection;
  const Vec3f& P = context.position;
  const float inside = length(context.rayOrigin - P);
  const Vec3f towardRay = flipToward(layers.normal, layers.normal, D);
  Vec3f start = P, direction = D;
  if (simulatedThickness > 0) {  // the ray goes on in its old direction, moved sideways
    if (refractiveIndex != 1)
      direction = normalize(refractVector(D, towardRay, 1 / refractiveIndex));
    // The way through the slab is its thickness over the cosine: at 60 degrees and an index of 1 a
    // thickness of 2 becomes 4. The lower limit keeps the offset finite at grazing angles.
    const float across = max(-dot(towardRay, direction), 1e-4f);
    const Vec3f offset = direction * (simulatedThickness / across);
    start += offset;
    direction = D;
    layers.absorbed = absorbanceTransmission(length(offset));
  } else {
    if (refractiveIndex != 1) {
      // The ratio of the indices turns round when the ray leaves the solid.
      const float eta = context.frontSide ? 1 / refractiveIndex : refractiveIndex;
      direction = normalize(refractVector(D, towardRay, eta));
    }
    if (direction == Vec3f()) {  // total reflection
      // The clear share now mirrors too: a reflectivity of 0.1 at transparency 0.5 becomes 0.55.
      // No ray is sent from here; reflect traces the mirrored one with the raised value.
      layers.reflectivity = lerp(layers.reflectivity, Vec3f(1), layers.transparency);
      layers.absorbed = absorbanceTransmission(inside);
      return;
    }
    if (!context.frontSide) layers.absorbed = absorbanceTransmission(inside);
  }
  Vec3f weight = (Vec3f(1) - layers.cut) * layers.transparency;
  if (reflectLight) weight *= Vec3f(1) - layers.reflectivity;
  const Vec4f behind =
      services.traceRefraction(start, direction, surfaceRoughness, maxComponent(weight));
  layers.refracts = true;
  layers.refraction = behind.rgb();
  layers.refractionAlpha = behind.w;
  // Alpha drops only as far as the background shows through. With an empty background, an opacity
  // of 0.25 and nothing absorbed it is 0.25, while glass that absorbs everything keeps it at 1.
  if (useAlpha)
    layers.alpha = lerp(lerp(1, behind.w, maxComponent(layers.absorbed)), 1, layers.opacity);
  // shadeLayers multiplies the whole blend by `absorbed`. Setting it back to 1 spares the diffuse
  // layer and the reflection.
  if (simulatedThickness > 0) {  // a slab absorbs only what passes through it
    layers.refraction *= layers.absorbed;
    layers.refractionAlpha = lerp(1, behind.w, maxComponent(layers.absorbed));
    layers.absorbed = Vec3f(1);
  }
}

void LumivistLegacy::reflect(ShadingServices& services, const ShadingContext& context,
                             Layers& layers) const {
  const Vec3f& P = context.position;
  const Vec3f direction = normalize(reflectVector(context.rayDirection, layers.normal));
  const bool reflects = layers.reflectivity != Vec3f();
  if (reflects) {
    // The override replaces the ray by a lookup in a picture, so objects of the scene do not show
    // in it.
    if (useReflectOverride) {
      const Vec3f turned = normalize(direction * globalIBLMatrix);
      layers.mirrored = lookupTexture(reflectOverride, directionToLatLong(turned)).rgb();
    } else {
      const Vec3f weight = globalIBLContrastValue * layers.reflectivity * (Vec3f(1) - layers.cut);
      layers.mirrored =
          services.traceGlossyReflection(P, direction, surfaceRoughness, maxComponent(weight));
    }
    // Contrast comes first, then saturation: a contrast of 1 keeps the traced colour and 0 gives
    // the pivot, and a saturation of 0 leaves only the grey.
    const Vec3f color = lerp(globalIBLContrastPivot, layers.mirrored, globalIBLContrastValue);
    const Vec3f grey(dot(color, {0.2125f, 0.7154f, 0.0721f}));
    layers.reflection =
        lerp(grey, color, reflectIBLChannelSatValue * globalIBLSatValue) * layers.specular;
    if (useAlpha) layers.alpha = lerp(layers.alpha, 1, maxComponent(layers.reflectivity));
  }
  // The coat mirrors sharply. A reflection found without roughness serves it as well, so another
  // ray is sent only if there was none or it was spread. This overwrites `mirrored`, so
  // `reflection` has to be finished before.
  if (layers.coat > 0 && (!reflects || surfaceRoughness != 0))
    layers.mirrored = services.traceReflection(P, direction, 1);
}

// The special views are tested in a fixed order: draw_mere_shadow lets the ray pass before all
// else, normals show even where the mask cuts, and occlusion only where the mask leaves something.
void LumivistLegacy::shade(ShadingServices& services, ShadingContext& context) const {
  const Vec3f normal = outerNormal(context);
  if (!draw_mere_shadow && showNormalsOnly) {
    context.color = normalsColor(context, normal);
    return;
  }
  Mask surface;
  if (!draw_mere_shadow) surface = mask(context);
  if (draw_mere_shadow || surface.maskedAway) {
    context.cutoutPassThrough = true;
    return;
  }
  Layers layers;
  layers.cut = surface.cut;
  layers.transparency = surface.transparency;
  // The clearest channel decides. occlusionColor reads the opacity, the cut and the normal, so
  // they are set before the branch for showAmbientOnly.
  layers.opacity = 1 - maxComponent(surface.transparency);
  layers.normal = bumpedNormal(context, normal, false);
  if (showAmbientOnly) {
    const float open = minComponent(occlusionColor(services, context, layers));
    context.color = {open, open, open, 1};
    return;
  }
  context.exitAbsorption = solidAbsorption();
  Vec3f color = shadeLayers(services, context, layers);
  const Vec3f& cut = layers.cut;
  if (cut != Vec3f()) {
    const float most = maxComponent(cut);
    // A refracted ray has already found what lies behind and is used again; otherwise a straight
    // one is traced. With transparencyBlocksHighlights the transparency is 0, so it is the
    // straight one.
    const Vec4f behind = layers.refracts
                             ? Vec4f(layers.refraction, layers.refractionAlpha)
                             : services.traceBehind(context.position, context.rayDirection, most);
    // A cut of 0.6 keeps 0.4 of the surface colour and adds 0.6 of what is behind, channel by
    // channel. With transparencyBlocksHighlights the most cut channel dims the surface in all
    // three.
    color = color * (Vec3f(1) - (transparencyBlocksHighlights ? Vec3f(most) : cut)) +
            cut * behind.rgb();
    if (useAlpha) layers.alpha = lerp(layers.alpha, behind.w, most);
  }
  context.color = {color, clampUnit(layers.alpha)};
}

// An example of the blend: at transparency 0.5 a diffuse 0.8 and a refraction of 0.2 make 0.5, and
// a reflectivity of 0.1 with reflection and highlights of 1 lifts that to 0.55; the coat then
// covers it by its own weight. Reflectivity and coat are set first, because the calls after them
// read both.
Vec3f LumivistLegacy::shadeLayers(ShadingServices& services, const ShadingContext& context,
                                  Layers& layers) const {
  layers.diffuse = diffuse(context);
  layers.specular = specular(context, layers.diffuse);
  const float cosine = dot(context.rayDirection, layers.normal);
  layers.reflectivity = reflectivity(cosine);
  if (specular2Color != Vec3f()) layers.coat = curve(clearCoat_fresnel, cosine);

  const LightSums sums = sumLights(services, context, layers.normal);
  const Vec3f diffused = diffuseLight(services, context, layers, sums);
  // Modes 0 and 1 count the A lights here, -1 and 2 do not. The coat below differs at -1, where it
  // still counts them.
  const float gain = IBLSpecMode == 0 || IBLSpecMode == 1 ? specularLightGainValue : 0;
  const Vec3f highlights =
      hasHighlights() ? layers.specular * (sums.specularB + gain * sums.specularA) : Vec3f();
  const float coatGain = IBLSpecMode != 2 ? specular2LightGainValue : 0;
  const Vec3f coatHighlights = specular2Color * (sums.coatB + coatGain * sums.coatA);

  // An opaque surface skips this, which leaves `absorbed` at 1 for the last line.
  if (layers.transparency != Vec3f()) refract(services, context, layers);
  reflect(services, context, layers);
  const Vec3f& R = layers.reflectivity;
  Vec3f coat;
  if (layers.coat > 0) {
    coat = layers.mirrored * specular2Color;
    const Vec3f bright = specular2Color * sums.coatB + layers.coat * coatHighlights +
                         (1 - layers.coat) * highlights * R;
    if (useAlpha) layers.alpha = lerp(layers.alpha, 1, maxComponent(bright));
  }
  const Vec3f below = lerp(diffused, layers.refraction, layers.transparency);
  // Highlights are weighted by R like the traced reflection, so at a reflectivity of 0 only those
  // of the coat remain.
  const Vec3f reflecting = lerp(below, layers.reflection + highlights, R);
  return lerp(reflecting, coat + coatHighlights, layers.coat) * layers.absorbed;
}

// The cut passes whole, and of the rest whatever is clear and mirrored neither by the surface nor
// by the coat. Clear glass with a reflectivity of 0.1 passes 0.9, or 0.95 if half of it is cut
// away. The refractive index plays no part.
void LumivistLegacy::transmission(ShadingServices&, ShadingContext& context) const {
  const Mask surface = mask(context);
  context.transmission = surface.cut;
  if (surface.transparency == Vec3f()) return;

  const Vec3f& D = context.rayDirection;
  const Vec3f normal = reverseNormal ? -context.shadingNormal : context.shadingNormal;
  Vec3f reflected = reflectivityColor;
  if (!useUniformReflectivity)
    reflected = Vec3f(curve(fresnel, dot(D, bumpedNormal(context, normal, true))));
  const float coat = specular2Color != Vec3f() ? curve(clearCoat_fresnel, dot(D, normal)) : 0;
  Vec3f clear = surface.transparency;
  // Where nearly everything is mirrored nothing is left to absorb. Otherwise a slab takes its
  // plain thickness whatever the angle, and a solid the way since rayOrigin when the ray leaves
  // it, as in refract.
  if (minComponent(reflected) < 0.999f) {
    if (simulatedThickness > 0)
      clear *= absorbanceTransmission(simulatedThickness);
    else if (!context.frontSide)
      clear *= absorbanceTransmission(length(context.rayOrigin - context.position));
  }
  context.transmission = lerp(surface.cut, Vec3f(1), (Vec3f(1) - reflected) * clear * (1 - coat));
}

// Without maps the mask is the same at every hit.
bool LumivistLegacy::isOpaque() const {
  // True promises that transmission gives 0 at each hit, so whatever can vary between hits answers
  // false first. After that mask reads nothing from the empty context.
  if (masking.hasMap() || transparencyFromDiffuse || transparencyMode >= kUV) return false;
  const Mask everywhere = mask(ShadingContext());
  return everywhere.cut == Vec3f() && everywhere.transparency == Vec3f();
}

// Adds to sampleValue the scattering from rayDirection toward sampleDirection, without the cosine,
// which goes out in sampleCosine. Unlike in shade, a cut that reached 1 through the transparency
// lets the ray pass here as well.
void LumivistLegacy::evaluateScattering(ShadingServices&, ShadingContext& context) const {
  const Mask surface = mask(context);
  if (surface.cut == Vec3f(1)) {
    context.cutoutPassThrough = true;
    return;
  }
  const Vec3f& D = context.rayDirection;
  const Vec3f& L = context.sampleDirection;
  const Vec3f normal = outerNormal(context);
  const Vec3f reflected = reflectivity(dot(D, normal));
  const Vec3f color = diffuse(context);
  const float cosine = dot(context.shadingNormal, L);

  Vec3f& value = context.sampleValue;
  // 0.3183099 is 1 / pi: summed over the hemisphere with the cosine, the diffuse part gives back
  // just its colour.
  value += (Vec3f(1) - reflected) * color * (Vec3f(1) - surface.transparency) * 0.3183099f;
  // Highlight already holds the cosine to the light, so it is divided out; close to the horizon,
  // where the quotient would explode, the highlight is left off.
  if (hasHighlights() && std::fabs(cosine) >= 1e-6f)
    value += reflected * specular(context, color) * (Highlight(D, L, normal)(specularREG) / cosine);
  const Vec3f& cut = surface.cut;
  value *= Vec3f(1) - (transparencyBlocksHighlights ? Vec3f(maxComponent(cut)) : cut);
  context.sampleCosine = cosine;
}

namespace {

// Any frame around a unit normal.
Frame buildOrthonormalBasis(const Vec3f& n) {
  // The general formula divides by 1 + n.z, so directions near -z need a frame of their own, with
  // y turned round to keep it right-handed. Elsewhere, n = (1, 0, 0) gives (0, 0, -1) and (0, 1,
  // 0).
  if (std::fabs(n.z) > 0.99999f) return {{1, 0, 0}, {0, n.z < 0 ? -1.f : 1.f, 0}, n};
  const float a = 1 / (1 + n.z), b = -n.x * n.y * a;
  return {{n.z + n.y * n.y * a, b, -n.x}, {b, n.z + n.x * n.x * a, -n.y}, n};
}

// Spreads points evenly over a disc and lifts them onto the hemisphere, which makes a direction as
// likely as its cosine to z. A sample.y of 0.25 gives a radius of 0.5 and a height of 0.866; above
// 1 the second root would fail.
Vec3f cosineWeightedDirection(Vec2f sample) {
  const float angle = 6.283185f * sample.x, r = std::sqrt(sample.y);
  return {std::cos(angle) * r, std::sin(angle) * r, std::sqrt(1 - sample.y)};
}

}  // namespace

// One random number picks the way through the mask, the mirror, the transparency or the diffuse
// colour, each with its share of the light; what is left is absorbed.
void LumivistLegacy::sampleScattering(ShadingServices& services, ShadingContext& context) const {
  const Vec3f& D = context.rayDirection;
  const Vec3f& N = context.shadingNormal;
  // The chance of choosing a lobe already contains its brightest channel. The weight is therefore
  // the colour divided by that channel, and cosine and inverse density go out as 1.
  const auto take = [&](LobeKind kind, const Vec3f& direction, const Vec3f& weight) {
    context.sampleDirection = direction;
    context.sampleValue = weight;
    context.sampleCosine = context.sampleInversePdf = 1;
    context.sampleKind = kind;
  };
  // Remains if the light is absorbed or the chosen lobe is not allowed.
  context.sampleKind = kNoLobe;
  const Mask surface = mask(context);
  // With a cut of 0.2, reflectivity 0.5, mirror colour 0.9, transparency 0.5 and a diffuse 0.8 the
  // shares are 0.2, 0.36, 0.2 and 0.16, and the other 0.08 is absorbed. u is lowered by each share
  // it passes, so the next comparison starts from 0 again.
  const float cut = maxComponent(surface.cut), left = 1 - cut;
  float u = services.randomFloat();
  if (u < cut) return take(kStraight, D, Vec3f(1));
  u -= cut;

  const float reflected = reflectivity(dot(D, N)).x;
  const Vec3f color = diffuse(context);
  const Vec3f mirror = specular(context, color);
  const float mirrorShare = left * reflected * maxComponent(mirror);
  // A black mirror has a share of 0 that u cannot fall into, so the division below has a divisor
  // above 0. The same holds for the transparency and the diffuse colour.
  if (u < mirrorShare) {
    // A lobe that is not allowed still uses up its share; handing it to the others would make them
    // too bright.
    if (context.allowMirrorSample)
      take(kMirror, reflectVector(D, N), mirror / maxComponent(mirror));
    return;
  }
  u -= mirrorShare;

  const Vec3f& clear = surface.transparency;
  const float clearest = maxComponent(clear);
  const float clearShare = (1 - reflected) * left * clearest;
  if (u < clearShare) {
    // Goes on along the ray without bending, as in transmission.
    if (context.allowMirrorSample) take(kStraight, D, clear / clearest);
    return;
  }
  u -= clearShare;

  const float brightest = maxComponent(color);
  if (context.allowDiffuseSample && u < (1 - clearest) * (1 - reflected) * left * brightest) {
    // Directions are drawn in proportion to the cosine, which cancels the cosine and pi of diffuse
    // light, so the weight holds the colour alone.
    const Vec3f local = cosineWeightedDirection(services.randomSample2D());
    take(kDiffuse, frameToWorld(buildOrthonormalBasis(N), local),
         color * (Vec3f(1) - clear) / (brightest * (1 - clearest)));
  }
}

}  // namespace zbq

ZBQ_EXPORT_SHADER(LumivistLegacy)
