#pragma once

#include "shaders/shared/Parameters.h"

// What the classic materials have in common: parameter blocks and the frame around their shading.
namespace zbq::shading {

struct ClassicVaryings {
  static constexpr Varying<Vec2f> uv1{0};
  static constexpr Varying<Vec4f> vtxcolor{8};
  static constexpr Varying<Vec3f> bitangent{24}, tangent{36};
  static constexpr Varying<Vec2f> uv{48};
};

// A hit as the blocks read it. Materials that turn their normals change the copy.
struct Hit {
  Vec3f point, ray, normal, geometricNormal;  // world
  Vec3f objectPoint, objectNormal;
  Vec2f uv, uv1;
  float vertexRed;

  template <class Varyings>
  Hit(const ShadingContext& context, const Varyings& varyings)
      : point(context.position),
        ray(context.rayDirection),
        normal(context.shadingNormal),
        geometricNormal(context.geometricNormal),
        objectPoint(context.objectPosition),
        objectNormal(context.objectNormal),
        uv(varyings.uv(context)),
        uv1(varyings.uv1(context)),
        vertexRed(varyings.vtxcolor(context).x) {}
};

inline Vec4f sampleTextureUV(const Texture2D& texture, Vec2f uv, const Mat3f& uvMatrix) {
  return lookupTexture(texture, transformTexture(uv, uvMatrix));
}

// How a texture is laid on a surface: not at all, as one colour, by the texture coordinates or
// projected in the mesh's own space.
enum MapMode { kNoMap = -1, kConstant, kUV, kPlanar, kBox, kCylindrical, kSpherical };

struct MapCoordinates {
  Vec2f at;
  Vec3f point;  // in the projection's space (from kPlanar on)
};

struct Projection {
  int mode;  // kUV to kSpherical
  const Mat4f& matrix;
  float angularRepeat;
  const Mat3f& uvMatrix;

  MapCoordinates operator()(Vec2f uv, const Vec3f& objectPoint, const Vec3f& objectNormal) const;
};

struct Occlusion {
  Texture2D ambientOcclusionTexture;
  int ambientOcclusionMode = 0;  // 1: the texture, 2: the vertices' red; others: rays
  float ambientOcclusionFactor = 1;
  Vec3f ambientOcclusionColor;
  bool usePrecalcAO = true;
  bool showAmbientOnly = false;
  bool usingRaytracedAO = false;
  ZBQ_PARAMETERS(ambientOcclusionTexture, ambientOcclusionMode, ambientOcclusionFactor,
                 ambientOcclusionColor, usePrecalcAO, showAmbientOnly, usingRaytracedAO)

  // The factor on ambient light, (1, 1, 1) where the point is open. Light that passes through the
  // surface (transmissionWeight) isn't occluded.
  Vec3f evaluateAmbientOcclusion(ShadingServices& services, const Hit& hit,
                                 const Vec3f& transmissionWeight, float maskWeight) const;
};

struct Masking {
  Vec3f maskingColor;
  int maskingMode = kConstant;
  Texture2D maskingTexture;
  Mat4f maskingTextureMatrix;
  bool maskingInvertTexture = false;
  float maskingAngularRepeat = 1;
  Mat3f maskingUVMatrix;
  bool maskingFromAlpha = false;
  ZBQ_PARAMETERS(maskingColor, maskingMode, maskingTexture, maskingTextureMatrix,
                 maskingInvertTexture, maskingAngularRepeat, maskingUVMatrix, maskingFromAlpha)

  // How much of the surface is see-through: (0, 0, 0) is opaque, (1, 1, 1) isn't there.
  Vec3f evaluateMasking(Vec2f uv, const Vec3f& objectPoint, const Vec3f& objectNormal) const;
  Vec3f evaluateMasking(const Hit& hit) const {
    return evaluateMasking(hit.uv, hit.objectPoint, hit.objectNormal);
  }
  Vec3f evaluateMasking(const ShadingContext& context, Vec2f uv) const {
    return evaluateMasking(uv, context.objectPosition, context.objectNormal);
  }

  bool isOpaque() const { return !hasMap() && withoutMap() == Vec3f(); }
  // What a shadow ray keeps where the surface itself lets this share through.
  Vec3f openUp(const Vec3f& share, const ShadingContext& context, Vec2f uv) const {
    return lerp(share, Vec3f(1), evaluateMasking(context, uv));
  }
  // Whether nothing of the surface is left at a hit, which then lets the ray pass.
  bool cutsAway(ShadingContext& context, Vec2f uv) const {
    if (evaluateMasking(context, uv) != Vec3f(1)) return false;
    context.cutoutPassThrough = true;
    return true;
  }

  // The steps of it, for materials that project in their own way.
  bool hasMap() const { return maskingMode >= kUV && maskingMode <= kSpherical; }
  Vec3f withoutMap() const { return maskingMode == kConstant ? maskingColor : Vec3f(); }
  Projection projection() const {
    return {maskingMode, maskingTextureMatrix, maskingAngularRepeat, maskingUVMatrix};
  }
  bool isBeyondSlab(const MapCoordinates& map) const {  // that a planar mask covers
    return maskingMode == kPlanar && (map.point.z < -1 || map.point.z > 1);
  }
  Vec3f mapAmount(const MapCoordinates& map) const;
};

// Whether a point lies on the open side of every clipping plane of the map. Its first texel holds
// their number, each of the next a plane.
bool passesClippingMap(const Vec3f& point, const Texture1D& map);

struct Clipping {
  Texture1D u_globalClippingMap;
  bool u_globalClippingMapEnable = false;
  ZBQ_PARAMETERS(u_globalClippingMap, u_globalClippingMapEnable)

  bool clips(const Vec3f& point) const {
    return u_globalClippingMapEnable && !passesClippingMap(point, u_globalClippingMap);
  }
  // The same at a hit, which then lets the ray pass.
  bool cutsAway(ShadingContext& context) const {
    if (!clips(context.position)) return false;
    context.cutoutPassThrough = true;
    return true;
  }
};

// What sampleScattering is asked for.
struct WantedLobes {
  bool reflection, transmission;
  explicit WantedLobes(const ShadingContext& c)
      : reflection(c.allowDiffuseSample || c.allowGlossySample || c.allowMirrorSample),
        transmission(c.allowTransmission[0] || c.allowTransmission[1] || c.allowTransmission[2]) {}
};

struct Tint {
  bool u_commonTintEnable = false;
  Vec4f u_commonTintColor{1, 1, 1, 1};
  ZBQ_PARAMETERS(u_commonTintEnable, u_commonTintColor)

  Vec3f operator()(const Vec3f& color) const {
    return u_commonTintEnable ? color * u_commonTintColor.rgb() : color;
  }
};

// What a material's own part of shade gives.
struct SurfaceLight {
  Vec3f direct{};  // everything that no occlusion darkens
  Vec3f ambient{};
  Vec3f transmissionWeight{};
  Vec3f open{};    // the share of a clear background's light that comes through
  Vec4f beside{};  // of lightBeside
};

// The light that comes through the holes of a surface which covers this share of a hit, and as w
// the share of a clear background's. Holes have no tint.
inline Vec4f lightBeside(ShadingServices& services, const ShadingContext& context, float coverage) {
  if (coverage == 1) return {};
  const float hole = 1 - coverage;
  const Vec4f behind = services.traceBehind(context.position, context.rayDirection, hole);
  return {hole * behind.rgb(), hole * (1 - behind.w)};
}

// A picture on a clear background can be laid over another one: it adds to the share that still
// comes through. As in real time, the clearest colour counts.
inline float alphaOf(const Vec3f& open) { return 1 - clampUnit(maxComponent(open)); }

// The frame around a material's shading: leaves out what the mask cuts away, darkens the ambient
// light, tints, and mixes in what lies behind a half masked surface. `light` is called without
// arguments, and only for a hit that can be seen.
template <class Light>
void shadeMasked(ShadingServices& services, ShadingContext& context, const Hit& hit,
                 const Masking& masking, const Occlusion& occlusion, const Tint& tint,
                 const Light& light) {
  const Vec3f mask = masking.evaluateMasking(hit);
  if (mask == Vec3f(1)) {
    context.cutoutPassThrough = true;
    return;
  }
  const SurfaceLight terms = light();
  Vec3f color = terms.direct;
  if (terms.ambient != Vec3f())
    color += terms.ambient * occlusion.evaluateAmbientOcclusion(
                                 services, hit, terms.transmissionWeight, 1 - minComponent(mask));
  color = tint(color) + terms.beside.rgb();
  Vec3f open = tint(terms.open) + Vec3f(terms.beside.w);
  if (mask != Vec3f()) {
    const Vec4f behind = services.traceBehind(hit.point, hit.ray, 1);
    color = lerp(color, behind.rgb(), mask);
    open = lerp(open, Vec3f(1 - behind.w), mask);
  }
  context.color = {color, alphaOf(open)};
}

}  // namespace zbq::shading
