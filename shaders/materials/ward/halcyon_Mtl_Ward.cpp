#include "shaders/materials/ward/WardSurface.h"

namespace zbq {

using namespace shading;

// The general-purpose material of assets.
struct halcyon_Mtl_Ward final
    : Material<halcyon_Mtl_Ward, kShade | kTransmission | kEvaluate | kSample>,
      ClassicVaryings {
  Occlusion occlusion;
  Masking masking;
  bool NacreneAODisable = false;
  Clipping clipping;
  WardSurface surface;
  bool u_isDecal = false;
  Mat4f u_decalTransform;  // brings uv to the unit square of the decal
  Tint tint;
  ZBQ_PARAMETERS(occlusion, uv1, vtxcolor, masking, bitangent, tangent, uv, NacreneAODisable,
                 clipping, surface, u_isDecal, u_decalTransform, tint)

  void shade(ShadingServices& services, ShadingContext& context) const override {
    shadeMasked(services, context, Hit(context, *this), masking, occlusion, tint, [&] {
      const WardHit hit(context, *this);
      return surface.shadeWardSurface(services, hit, inputs(hit), surface.kPlain, NacreneAODisable);
    });
  }

  void transmission(ShadingServices&, ShadingContext& context) const override {
    const WardHit hit(context, *this);
    const float covered = coverage(hit);
    context.transmission =
        outsideDecalSquare(hit.uv)
            ? Vec3f(1)
            : masking.openUp(surface.shadowTransmission(hit, covered), context, hit.uv);
  }

  bool isOpaque() const override { return !u_isDecal && surface.isOpaque() && masking.isOpaque(); }

  void evaluateScattering(ShadingServices& services, ShadingContext& context) const override {
    const WardHit hit(context, *this);
    if (!clipping.cutsAway(context) && !masking.cutsAway(context, hit.uv))
      surface.evaluateScattering(services, context, hit, inputs(hit));
  }

  void sampleScattering(ShadingServices& services, ShadingContext& context) const override {
    const WardHit hit(context, *this);
    if (!clipping.cutsAway(context) && !masking.cutsAway(context, hit.uv))
      surface.sampleScattering(services, context, hit, inputs(hit));
  }

 private:
  bool outsideDecalSquare(Vec2f at) const {
    if (!u_isDecal) return false;
    const Vec3f p = transformPoint({at.x, at.y, 0}, u_decalTransform);
    return !(p.x >= 0 && p.x <= 1 && p.y >= 0 && p.y <= 1);
  }

  float coverage(const WardHit& hit) const {
    return surface.u_cutoutMapEnable ? surface.mapCoverage(hit.uv) : 1;
  }

  // Normal maps hold the offsets themselves.
  static Vec2f slope(const Texture2D& map, Vec2f uv, const Mat3f& transform) {
    const Vec4f texel = sampleTextureUV(map, uv, transform);
    return {texel.x, texel.y};
  }

  WardInputs inputs(const WardHit& hit) const {
    WardInputs in;
    in.coverage = outsideDecalSquare(hit.uv) ? 0 : coverage(hit);
    if (in.coverage == 0) return in;
    if (surface.u_diffuseMapEnable) in.diffuse = surface.mapDiffuse(hit.uv);
    if (surface.u_normal0MapEnable)
      in.slope0 = slope(surface.u_normal0Map, hit.uv, surface.u_normal0Transform);
    if (surface.u_normal1MapEnable)
      in.slope1 = slope(surface.u_normal1Map, hit.uv, surface.u_normal1Transform);
    return in;
  }
};

}  // namespace zbq

ZBQ_EXPORT_SHADER(halcyon_Mtl_Ward)
