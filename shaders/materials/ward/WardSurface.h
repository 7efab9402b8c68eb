#pragma once

#include "shaders/materials/ward/WardLobe.h"
#include "shaders/shared/Blocks.h"

// The core of the Ward material and its generated variants. Where a variant has a graph of nodes
// in place of a map, it evaluates the graph first and hands its values in.
namespace zbq::shading {

struct WardInputs {
  float coverage = 1;    // 0 where the surface is cut away
  Vec4f diffuse;         // of the diffuse map
  Vec2f slope0, slope1;  // of the two normal maps, along the tangent and the bitangent
};

struct WardHit {
  const ShadingContext& context;
  Vec2f uv;
  Vec3f tangent, bitangent;

  template <class Varyings>
  WardHit(const ShadingContext& context, const Varyings& varyings)
      : context(context),
        uv(varyings.uv(context)),
        tangent(varyings.tangent(context)),
        bitangent(varyings.bitangent(context)) {}
};

struct WardSurface {
  int u_procedureMapEnable = 0;  // WardRelief::kind
  Vec3f u_procedureMapTiling{1, 1, 1};
  float u_procedureMapAmount = 0;
  Texture1D u_smokeMap;
  bool u_normal0MapEnable = false;
  Texture2D u_normal0Map;
  bool u_normal0AmountMapEnable = false;
  Texture2D u_normal0AmountMap;
  Mat3f u_normal0AmountTransform;
  float u_normal0Amount = 0;
  Mat3f u_normal0Transform;
  bool u_normal1MapEnable = false;  // takes the place of the relief
  Texture2D u_normal1Map;
  float u_normal1Amount = 0;
  Mat3f u_normal1Transform;
  bool u_normal1AsShadingNormal = false;
  bool u_diffuseMapEnable = false;
  Texture2D u_diffuseMap;
  Vec3f u_diffuseColor;
  Mat3f u_diffuseTransform;
  float u_diffuseAmount = 1;
  int u_imageFadeEnable = 0;  // Fade
  float u_imageFade = 1;
  Texture2D u_imageFadeMap;
  Mat3f u_imageFadeTransform;
  float u_imageFadeAmount = 1;
  Vec3f u_imageFadeColor;
  bool u_specularMapEnable = false;
  Texture2D u_specularMap;
  Vec3f u_specularColor{1, 1, 1};
  Mat3f u_specularTransform;
  float u_specularAmount = 1;
  bool u_roughMapEnable = false;
  Texture2D u_roughMap;
  float u_roughValue = 0.01f;
  Mat3f u_roughTransform;
  float u_roughAmount = 1;
  float u_reflectGlossyValue = 0;
  bool u_refractGlossyMapEnable = false;
  Texture2D u_refractGlossyMap;
  Mat3f u_refractGlossyTransform;
  float u_refractGlossyAmount = 1;
  float u_refractGlossyValue = 0;
  bool u_anisotropyMapEnable = false;
  Texture2D u_anisotropyMap;
  float u_anisotropyValue = 1;
  Mat3f u_anisotropyTransform;
  float u_anisotropyAmount = 1;
  bool u_anisoRotationMapEnable = false;
  Texture2D u_anisoRotationMap;
  float u_anisoRotationValue = 0;
  Mat3f u_anisoRotationTransform;
  float u_anisoRotationAmount = 1;
  float u_brdfCurvePower = 0;
  bool u_brdf00ReflectMapEnable = false;
  Texture2D u_brdf00ReflectMap;
  Mat3f u_brdf00ReflectTransform;
  float u_brdf00ReflectAmount = 1;
  float u_brdf00Reflectivity = 0.1f;
  bool u_brdf90ReflectMapEnable = false;
  Texture2D u_brdf90ReflectMap;
  Mat3f u_brdf90ReflectTransform;
  float u_brdf90Reflectivity = 1;
  float u_brdf90ReflectAmount = 1;
  float u_reflectivity = 1;
  bool u_isMetal = false;
  bool u_transparency = false;
  bool u_transparencyMapEnable = false;
  Texture2D u_transparencyMap;
  float u_transparencyValue = 0;
  Mat3f u_transparencyTransform;
  float u_transparencyFade = 0;  // from the value to the map
  float u_ior = 1.33f;
  float u_transparencyAmount = 1;
  bool u_translucencyMapEnable = false;
  Texture2D u_translucencyMap;
  float u_translucencyValue = 0;
  Mat3f u_translucencyTransform;
  float u_translucencyAmount = 1;
  bool u_cutoutMapEnable = false;
  Texture2D u_cutoutMap;
  Mat3f u_cutoutTransform;
  float u_cutoutAmount = 1;
  bool u_additionalMapEnable = false;
  Texture2D u_additionalMap;
  Vec3f u_additionalColor;
  Mat3f u_additionalMapTransform;
  float u_additionalAmount = 1;
  bool u_cosineUsesBump = false;
  bool u_reflectionHighlightOnly = false;
  ZBQ_PARAMETERS(
      u_procedureMapEnable, u_procedureMapTiling, u_procedureMapAmount, u_smokeMap,
      u_normal0MapEnable, u_normal0Map, u_normal0AmountMapEnable, u_normal0AmountMap,
      u_normal0AmountTransform, u_normal0Amount, u_normal0Transform, u_normal1MapEnable,
      u_normal1Map, u_normal1Amount, u_normal1Transform, u_normal1AsShadingNormal,
      u_diffuseMapEnable, u_diffuseMap, u_diffuseColor, u_diffuseTransform, u_diffuseAmount,
      u_imageFadeEnable, u_imageFade, u_imageFadeMap, u_imageFadeTransform, u_imageFadeAmount,
      u_imageFadeColor, u_specularMapEnable, u_specularMap, u_specularColor, u_specularTransform,
      u_specularAmount, u_roughMapEnable, u_roughMap, u_roughValue, u_roughTransform, u_roughAmount,
      u_reflectGlossyValue, u_refractGlossyMapEnable, u_refractGlossyMap, u_refractGlossyTransform,
      u_refractGlossyAmount, u_refractGlossyValue, u_anisotropyMapEnable, u_anisotropyMap,
      u_anisotropyValue, u_anisotropyTransform, u_anisotropyAmount, u_anisoRotationMapEnable,
      u_anisoRotationMap, u_anisoRotationValue, u_anisoRotationTransform, u_anisoRotationAmount,
      u_brdfCurvePower, u_brdf00ReflectMapEnable, u_brdf00ReflectMap, u_brdf00ReflectTransform,
      u_brdf00ReflectAmount, u_brdf00Reflectivity, u_brdf90ReflectMapEnable, u_brdf90ReflectMap,
      u_brdf90ReflectTransform, u_brdf90Reflectivity, u_brdf90ReflectAmount, u_reflectivity,
      u_isMetal, u_transparency, u_transparencyMapEnable, u_transparencyMap, u_transparencyValue,
      u_transparencyTransform, u_transparencyFade, u_ior, u_transparencyAmount,
      u_translucencyMapEnable, u_translucencyMap, u_translucencyValue, u_translucencyTransform,
      u_translucencyAmount, u_cutoutMapEnable, u_cutoutMap, u_cutoutTransform, u_cutoutAmount,
      u_additionalMapEnable, u_additionalMap, u_additionalColor, u_additionalMapTransform,
      u_additionalAmount, u_cosineUsesBump, u_reflectionHighlightOnly)

  // The inputs as the plain maps give them.
  float mapCoverage(Vec2f uv) const {
    return sampleTextureUV(u_cutoutMap, uv, u_cutoutTransform).x * u_cutoutAmount;
  }
  Vec4f mapDiffuse(Vec2f uv) const {
    const Vec4f texel = sampleTextureUV(u_diffuseMap, uv, u_diffuseTransform);
    return {texel.rgb() * u_diffuseAmount, texel.w};
  }

  // Where the plain material and its variants differ: what lessens the occlusion of ambient light
  // is the specular colour in the plain one, in a variant the light that passes through.
  enum Kind { kPlain, kVariant };

  SurfaceLight shadeWardSurface(ShadingServices& services, const WardHit& hit,
                                const WardInputs& inputs, Kind kind, bool withoutOcclusion) const;
  Vec3f shadowTransmission(const WardHit& hit, float coverage) const;
  bool isOpaque() const { return !u_transparency && !u_cutoutMapEnable; }
  void evaluateScattering(ShadingServices& services, ShadingContext& context, const WardHit& hit,
                          const WardInputs& inputs) const;
  void sampleScattering(ShadingServices& services, ShadingContext& context, const WardHit& hit,
                        const WardInputs& inputs) const;

 private:
  enum Fade { kFadeByAlpha = 1, kFadeToMap, kFadeToColor, kFadeToGrey };
  struct Frames {
    Frame bumped;   // by everything, and turned by the anisotropy: the frame of the lobe
    Vec3f normal0;  // bumped by the first normal map only
  };
  struct Colors {
    WardColors front;
    float reflectance = 0;  // share of light that doesn't enter the surface
    Vec3f transmitted;      // weight of the light that passes through, on the side of the ray
    Vec3f translucent;      // what shines through from the far side, for a ray from inside
  };

  Frames buildWardFrames(ShadingServices& services, const WardHit& hit,
                         const WardInputs& inputs) const;
  Vec3f diffuseInput(Vec2f uv, const Vec4f& diffuse) const;
  Colors evaluateSurfaceColors(const WardHit& hit, const WardInputs& inputs, float cosine) const;
  float reflectanceCurve(Vec2f uv, float cosine) const;
  void wardRoughness(Vec2f uv, WardColors& colors) const;
  float transparencyFactor(Vec2f uv) const;
  float translucencyFactor(Vec2f uv) const;
  Vec3f transmissionTint(float transparency) const;
  float relativeIndex(const ShadingContext& context) const {
    return context.frontSide ? context.mediumIor / u_ior : u_ior / context.exitIor;
  }
  // What is seen through the surface, which counts with this weight.
  Vec4f refraction(ShadingServices& services, const WardHit& hit, const Vec3f& normal,
                   const Vec3f& weight) const;
  Vec3f additionalColor(Vec2f uv) const;
  void sampleRefraction(ShadingContext& context, const Vec3f& weight) const;
};

}  // namespace zbq::shading
