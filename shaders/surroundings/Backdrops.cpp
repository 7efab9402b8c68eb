#include "shaders/shared/Blocks.h"

// Surfaces that belong to the surroundings: they let rays pass or show a picture, and catch the
// shadows of what stands on them.
namespace zbq {

using namespace shading;

struct halcyon_Mtl_ShadowPlane final
    : Material<halcyon_Mtl_ShadowPlane, kShade | kTransmission | kSample> {
  Vec3f shadowColor;              // what full shadow and full occlusion tend to
  float shadowIntensity = 0.7f;   // share of it in light shadow
  float receiveShadow = 1;        // 0 switches the plane off
  bool draw_mere_shadow = false;  // it never shows anything else
  ZBQ_PARAMETERS(shadowColor, shadowIntensity, receiveShadow, draw_mere_shadow)

  void shade(ShadingServices& services, ShadingContext& context) const override;
  void transmission(ShadingServices&, ShadingContext& context) const override;
  void sampleScattering(ShadingServices&, ShadingContext& context) const override;
};

// The dome around a scene, seen from inside.
struct BackgroundGeometry final : Material<BackgroundGeometry, kShade | kTransmission | kSample> {
  Vec3f diffuseColor{1, 1, 1};
  Texture2D diffuseTexture;
  int diffuseMode = kConstant;  // MapMode
  Mat4f diffuseTextureMatrix;
  float diffuseAngularRepeat = 1;
  Mat3f diffuseUVMatrix;
  Vec3f diffuseIBLGainColor{1, 1, 1}, diffuseIBLContrastPivot{1, 1, 1};
  float diffuseIBLContrastValue = 1;
  int diffuseIBLGainSource = 0;
  Vec3f specularColor;  // the specular and bump channels are kept and have no effect
  Texture2D specularTexture;
  int specularMode = kConstant;
  Mat4f specularTextureMatrix;
  float specularAngularRepeat = 1;
  Mat3f specularUVMatrix;
  Vec3f specularIBLGainColor{1, 1, 1}, specularIBLContrastPivot{1, 1, 1};
  float specularIBLContrastValue = 1;
  int specularIBLGainSource = 0;
  int bumpMode = kNoMap;
  Texture2D bumpTexture;
  Mat4f bumpTextureMatrix, bumpTextureMatrixInverse;
  float bumpAngularRepeat = 1;
  float bumpScale = 1;
  Mat3f bumpUVMatrix;
  Vec3f shadowColor;
  float shadowIntensity = 1;
  float receiveShadow = 1;
  bool draw_mere_shadow = false;
  bool useOverriddenReflection = true;  // reflections see reflectLatlong
  Texture2D reflectLatlong;
  Vec3f diffuseTextureGainColor{1, 1, 1};
  int diffuseTextureGainSource = 0;  // 1: the colour, others: the value
  float diffuseTextureGainValue = 1, diffuseTextureSatValue = 1;
  Vec3f globalIBLContrastPivot{1, 1, 1};
  float globalIBLContrastValue = 1;
  Vec3f globalIBLGainColor{1, 1, 1};
  float globalIBLSatValue = 1;
  int globalIBLGainSource = 0;
  float globalIBLGainValue = 1;
  Mat3f globalIBLMatrix;
  Vec3f reflectIBLChannelGainColor{1, 1, 1};
  int reflectIBLChannelGainSource = 0;
  float reflectIBLChannelGainValue = 1, reflectIBLChannelSatValue = 1;
  float diffuseIBLGainValue = 1, specularIBLGainValue = 1;
  static constexpr Varying<Vec2f> uv{0};
  static constexpr Varying<Vec3f> tangent{8}, bitangent{20};
  ZBQ_PARAMETERS(diffuseColor, diffuseTexture, diffuseMode, diffuseTextureMatrix,
                 diffuseAngularRepeat, diffuseUVMatrix, diffuseIBLGainColor,
                 diffuseIBLContrastPivot, diffuseIBLContrastValue, diffuseIBLGainSource,
                 specularColor, specularTexture, specularMode, specularTextureMatrix,
                 specularAngularRepeat, specularUVMatrix, specularIBLGainColor,
                 specularIBLContrastPivot, specularIBLContrastValue, specularIBLGainSource,
                 bumpMode, bumpTexture, bumpTextureMatrix, bumpTextureMatrixInverse,
                 bumpAngularRepeat, bumpScale, bumpUVMatrix, shadowColor, shadowIntensity,
                 receiveShadow, draw_mere_shadow, useOverriddenReflection, reflectLatlong,
                 diffuseTextureGainColor, diffuseTextureGainSource, diffuseTextureGainValue,
                 diffuseTextureSatValue, globalIBLContrastPivot, globalIBLContrastValue,
                 globalIBLGainColor, globalIBLSatValue, globalIBLGainSource, globalIBLGainValue,
                 globalIBLMatrix, reflectIBLChannelGainColor, reflectIBLChannelGainSource,
                 reflectIBLChannelGainValue, reflectIBLChannelSatValue, diffuseIBLGainValue,
                 specularIBLGainValue, uv, tangent, bitangent)

  void shade(ShadingServices& services, ShadingContext& context) const override;
  void transmission(ShadingServices&, ShadingContext& context) const override;
  void sampleScattering(ShadingServices&, ShadingContext& context) const override;

 private:
  Vec4f sampleMappedTexture(const ShadingContext& context) const;
  Vec3f adjustBackdrop(Vec3f color) const;
};

namespace {

struct FloorShadow {
  Vec3f factor{1, 1, 1};  // on the colour of the floor
  bool none = false;      // all lights arrive and nothing stands near
};

template <class Floor>
FloorShadow floorShadow(const Floor& floor, ShadingServices& services,
                        const ShadingContext& context) {
  const Vec3f& P = context.position;
  const Vec3f& N = context.shadingNormal;
  float all = 0;
  Vec3f lit;
  for (const LightSample* light = services.lightSamples(0, P, N); light; light = light->next) {
    const Vec3f falling = light->weight * light->unshadowedColor;
    all += maxComponent(falling);
    lit += light->transmission * maxComponent(light->transmission * falling);
  }
  const Vec3f open = services.ambientOcclusion(P, N, 1);
  const Vec3f ratio = all != 0 ? lit / all : Vec3f(1);
  const Vec3f inShadow = lerp(Vec3f(1), floor.shadowColor, floor.shadowIntensity);
  return {lerp(inShadow, Vec3f(1), ratio) * lerp(floor.shadowColor, Vec3f(1), open),
          lit == Vec3f(all) && open == Vec3f(1)};
}

// Not a mirror: such a path has still met no surface, and the surroundings behind must not count
// twice.
void passStraightOn(ShadingContext& context) {
  context.sampleDirection = context.rayDirection;
  context.sampleValue = Vec3f(1);
  context.sampleCosine = context.sampleInversePdf = 1;
  context.sampleKind = kStraight;
}

bool isFloor(const ShadingContext& context) { return context.shadingNormal.z >= 0.9f; }

// A clear background has the colour of the page on which the picture will be laid, and keeps it.
Vec4f shadowOver(const Vec4f& behind, const Vec3f& factor) {
  return {behind.rgb() * factor, alphaOf(factor * (1 - behind.w))};
}

}  // namespace

void halcyon_Mtl_ShadowPlane::shade(ShadingServices& services, ShadingContext& context) const {
  context.catchesShadows = true;
  FloorShadow shadow{Vec3f(1), true};
  if (receiveShadow != 0) shadow = floorShadow(*this, services, context);
  if (shadow.none) {
    context.cutoutPassThrough = true;
    return;
  }
  const Vec3f &P = context.position, &D = context.rayDirection;
  const Vec4f behind = context.rayKind == kReflection
                           ? Vec4f(services.traceRay(kReflection, P, D, 1), 1)
                           : services.traceBehind(P, D, 1);
  context.color = shadowOver(behind, shadow.factor);
}

// Light passes, since the picture that it stands for has its own shadows. A floor hides the sky
// from the lower side of what stands on it.
void halcyon_Mtl_ShadowPlane::transmission(ShadingServices&, ShadingContext& context) const {
  context.transmission = Vec3f(context.rayKind == kOcclusion && isFloor(context) ? 0 : 1);
}

void halcyon_Mtl_ShadowPlane::sampleScattering(ShadingServices&, ShadingContext& context) const {
  passStraightOn(context);
}

Vec4f BackgroundGeometry::sampleMappedTexture(const ShadingContext& context) const {
  if (diffuseMode == kConstant) return {diffuseColor, 1};
  if (diffuseMode < kUV || diffuseMode > kSpherical) return {0, 0, 0, 1};
  const Projection projection{diffuseMode, diffuseTextureMatrix, diffuseAngularRepeat,
                              diffuseUVMatrix};
  return lookupTexture(diffuseTexture,
                       projection(uv(context), context.objectPosition, context.shadingNormal).at);
}

Vec3f BackgroundGeometry::adjustBackdrop(Vec3f color) const {
  const auto grey = [](const Vec3f& c) { return dot(c, {0.2125f, 0.7154f, 0.0721f}); };
  Vec3f tint(1);
  float gain = 1;
  if (globalIBLGainSource == 1)
    tint *= globalIBLGainColor;
  else
    gain *= globalIBLGainValue;
  if (diffuseTextureGainSource == 1)
    tint *= diffuseTextureGainColor;
  else
    gain *= diffuseTextureGainValue;

  color = lerp(globalIBLContrastPivot, color, globalIBLContrastValue);
  if (globalIBLGainSource == 1 || diffuseTextureGainSource == 1) color = tint * grey(color);
  color *= gain;
  return lerp(Vec3f(grey(color)), color, globalIBLSatValue * diffuseTextureSatValue);
}

void BackgroundGeometry::shade(ShadingServices& services, ShadingContext& context) const {
  const Vec4f backdrop = context.frontSide ? sampleMappedTexture(context) : Vec4f();
  const float alpha = min(backdrop.w, 1);
  if (alpha < 0.05f) {
    context.cutoutPassThrough = true;
    return;
  }
  const bool reflected =
      context.rayKind == kReflection || (context.rayKind == kContinued && !context.cameraPath);
  if (useOverriddenReflection && reflected) {
    const Vec2f at = directionToLatLong(context.rayDirection * globalIBLMatrix);
    context.color = {lookupTexture(reflectLatlong, at).rgb() * globalIBLGainValue, 1};
    return;
  }
  Vec4f behind(1);
  if (alpha < 1 || draw_mere_shadow)
    behind = services.traceBehind(context.position, context.rayDirection, 1);
  FloorShadow shadow;
  if (receiveShadow != 0 && context.shadingNormal.z > 0.9f)
    shadow = floorShadow(*this, services, context);
  const Vec4f floor = draw_mere_shadow ? shadowOver(behind, shadow.factor)
                                       : Vec4f(adjustBackdrop(backdrop.rgb() * shadow.factor), 1);
  context.color = lerp(behind, floor, alpha);
}

// The floor blocks shadow rays: what lies below it casts none on it.
void BackgroundGeometry::transmission(ShadingServices&, ShadingContext& context) const {
  const bool isAsked = context.rayKind == kShadow || context.rayKind == kOcclusion;
  context.transmission = Vec3f(isAsked && isFloor(context) ? 0 : 1);
}

void BackgroundGeometry::sampleScattering(ShadingServices&, ShadingContext& context) const {
  passStraightOn(context);
}

}  // namespace zbq

ZBQ_EXPORT_SHADER(halcyon_Mtl_ShadowPlane)
ZBQ_EXPORT_SHADER(BackgroundGeometry)
