#include "shaders/materials/ward/WardNodes.h"
#include "shaders/materials/ward/WardSurface.h"

// The Ward material with graphs of texture nodes in place of some of its maps. A variant is a
// parameter block of its nodes, with functions for the maps that they replace: diffuse, coverage,
// and normal0, which gives the height map's colour as a function of texture coordinates.
namespace zbq {

using namespace shading;

template <Text path>
using Bitmap = Prefixed<UnifiedBitmapNode, path>;
template <Text path>
using Noise = Prefixed<NoiseNode, path>;
template <Text path>
using TwoColorNoise = Prefixed<TwoColorNoiseNode, path>;
template <Text path>
using Tile = Prefixed<TileNode, path>;

// What nodes are evaluated at.
struct NodeHit {
  ShadingServices& services;
  Vec3f point;  // in the directions of the mesh, but the lengths of the scene
  Vec2f uv;
};

// So a pattern has its size also where a group scales the mesh to the scene's unit.
Vec3f scenePoint(const ShadingContext& context) {
  const auto lengthOf = [&](const Vec3f& axis) {
    return length(transformVector(axis, context.objectTransform));
  };
  const Vec3f& p = context.objectPosition;
  return {p.x * lengthOf({1, 0, 0}), p.y * lengthOf({0, 1, 0}), p.z * lengthOf({0, 0, 1})};
}

template <class Nodes>
struct WardVariant : Material<WardVariant<Nodes>, kShade | kTransmission | kEvaluate | kSample> {
  static constexpr Varying<Vec3f> bitangent{0}, tangent{12};
  static constexpr Varying<Vec2f> uv{24}, uv1{32};
  static constexpr Varying<Vec4f> vtxcolor{40};
  bool NacreneAODisable = false;
  WardSurface surface;
  Nodes nodes;
  Occlusion occlusion;
  Masking masking;
  ZBQ_PARAMETERS(bitangent, tangent, uv, NacreneAODisable, surface, nodes, occlusion, uv1, vtxcolor,
                 masking)

  void shade(ShadingServices& services, ShadingContext& context) const final {
    shadeMasked(services, context, Hit(context, *this), masking, occlusion, Tint(), [&] {
      const WardHit hit(context, *this);
      return surface.shadeWardSurface(services, hit, inputs(services, hit), surface.kVariant,
                                      NacreneAODisable);
    });
  }

  void transmission(ShadingServices&, ShadingContext& context) const final {
    const WardHit hit(context, *this);
    context.transmission =
        masking.openUp(surface.shadowTransmission(hit, coverage(hit.uv)), context, hit.uv);
  }

  bool isOpaque() const final { return surface.isOpaque() && masking.isOpaque(); }

  void evaluateScattering(ShadingServices& services, ShadingContext& context) const final {
    const WardHit hit(context, *this);
    if (!masking.cutsAway(context, hit.uv))
      surface.evaluateScattering(services, context, hit, inputs(services, hit));
  }

  void sampleScattering(ShadingServices& services, ShadingContext& context) const final {
    const WardHit hit(context, *this);
    if (!masking.cutsAway(context, hit.uv))
      surface.sampleScattering(services, context, hit, inputs(services, hit));
  }

 private:
  float coverage(Vec2f at) const {
    if (!surface.u_cutoutMapEnable) return 1;
    if constexpr (requires { nodes.coverage(at); })
      return nodes.coverage(at);
    else
      return surface.mapCoverage(at);
  }

  static Vec2f slope(const Texture2D& map, Vec2f at, const Mat3f& transform) {
    if (!map.texture) return {};
    const auto height = [&](Vec2f where) { return lookupTexture(map, where).rgb(); };
    return heightMapSlope(at, transform, height);
  }

  WardInputs inputs(ShadingServices& services, const WardHit& hit) const {
    WardInputs in;
    in.coverage = coverage(hit.uv);
    if (in.coverage == 0) return in;
    const NodeHit at{services, scenePoint(hit.context), hit.uv};
    if (surface.u_diffuseMapEnable) {
      if constexpr (requires { nodes.diffuse(at); })
        in.diffuse = nodes.diffuse(at);
      else
        in.diffuse = surface.mapDiffuse(hit.uv);
    }
    if (surface.u_normal0MapEnable) {
      if constexpr (requires { nodes.normal0(at); })
        in.slope0 = heightMapSlope(hit.uv, surface.u_normal0Transform, nodes.normal0(at));
      else
        in.slope0 = slope(surface.u_normal0Map, hit.uv, surface.u_normal0Transform);
    }
    if (surface.u_normal1MapEnable)
      in.slope1 = slope(surface.u_normal1Map, hit.uv, surface.u_normal1Transform);
    return in;
  }
};

// A noise that depends only on the point has no slope along the texture coordinates.
struct Nodes_5ba0bfff {
  TwoColorNoise<"_ward_normal0_map_Noise_"> noise;
  ZBQ_PARAMETERS(noise)

  auto normal0(const NodeHit&) const {
    return [](Vec2f) { return Vec3f(); };
  }
};

struct Nodes_120b7820 {
  TwoColorNoise<"_ward_diffuse_color_Noise_"> noise;
  ZBQ_PARAMETERS(noise)

  Vec4f diffuse(const NodeHit& hit) const { return noise(hit.services, hit.point); }
};

struct Nodes_5592d496 {
  Bitmap<"_ward_normal0_map_UnifiedBitmap_"> height;
  Bitmap<"_ward_diffuse_color_Noise_color1_UnifiedBitmap_"> color1;
  Bitmap<"_ward_diffuse_color_Noise_color2_UnifiedBitmap_"> color2;
  Noise<"_ward_diffuse_color_Noise_"> noise;
  ZBQ_PARAMETERS(height, color1, color2, noise)

  Vec4f diffuse(const NodeHit& hit) const {
    return lerp(color1(hit.uv), color2(hit.uv), noise.share(hit.services, hit.point));
  }
  auto normal0(const NodeHit&) const {
    return [this](Vec2f at) { return height(at).rgb(); };
  }
};

struct Nodes_ccb3a2e6 {
  Noise<"_ward_diffuse_color_Noise_"> noise;
  Bitmap<"_ward_diffuse_color_Noise_color1_UnifiedBitmap_"> color1;
  Bitmap<"_ward_diffuse_color_Noise_color2_UnifiedBitmap_"> color2;
  ZBQ_PARAMETERS(noise, color1, color2)

  Vec4f diffuse(const NodeHit& hit) const {
    return lerp(color1(hit.uv), color2(hit.uv), noise.share(hit.services, hit.point));
  }
};

struct Nodes_82261344 {
  Bitmap<"_ward_cutout_map_UnifiedBitmap_"> cutout;
  Nodes_ccb3a2e6 color;
  ZBQ_PARAMETERS(cutout, color)

  float coverage(Vec2f uv) const { return cutout(uv).x; }
  Vec4f diffuse(const NodeHit& hit) const { return color.diffuse(hit); }
};

struct Nodes_aa598cb4 {
  Bitmap<"_ward_normal0_map_Noise_color1_UnifiedBitmap_"> height1;
  Bitmap<"_ward_normal0_map_Noise_color2_UnifiedBitmap_"> height2;
  Noise<"_ward_normal0_map_Noise_"> heightNoise;
  Bitmap<"_ward_diffuse_color_Noise_color1_UnifiedBitmap_"> color1;
  Bitmap<"_ward_diffuse_color_Noise_color2_UnifiedBitmap_"> color2;
  Noise<"_ward_diffuse_color_Noise_"> noise;
  ZBQ_PARAMETERS(height1, height2, heightNoise, color1, color2, noise)

  Vec4f diffuse(const NodeHit& hit) const {
    return lerp(color1(hit.uv), color2(hit.uv), noise.share(hit.services, hit.point));
  }
  auto normal0(const NodeHit& hit) const {
    return [this, share = heightNoise.share(hit.services, hit.point)](Vec2f at) {
      return lerp(height1(at), height2(at), share).rgb();
    };
  }
};

// Two noises mixed by a third.
template <Text root, Text color1, Text color2, Text bitmap11, Text bitmap12, Text bitmap21,
          Text bitmap22>
struct NestedNoise {
  Bitmap<bitmap11> map11;
  Bitmap<bitmap12> map12;
  Bitmap<bitmap21> map21;
  Bitmap<bitmap22> map22;
  Noise<root> outer;
  Noise<color1> first;
  Noise<color2> second;
  ZBQ_PARAMETERS(map11, map12, map21, map22, outer, first, second)

  // The colour as a function of texture coordinates; the noise is asked only once.
  auto at(const NodeHit& hit) const {
    const auto share = [&](const NoiseNode& noise) { return noise.share(hit.services, hit.point); };
    return [this, s1 = share(first), s2 = share(second), s = share(outer)](Vec2f uv) {
      return lerp(lerp(map11(uv), map12(uv), s1), lerp(map21(uv), map22(uv), s2), s);
    };
  }
};

struct Nodes_33632204 {
  NestedNoise<"_ward_normal0_map_Noise_", "_ward_normal0_map_Noise_color1_Noise_",
              "_ward_normal0_map_Noise_color2_Noise_",
              "_ward_normal0_map_Noise_color1_Noise_color1_UnifiedBitmap_",
              "_ward_normal0_map_Noise_color1_Noise_color2_UnifiedBitmap_",
              "_ward_normal0_map_Noise_color2_Noise_color1_UnifiedBitmap_",
              "_ward_normal0_map_Noise_color2_Noise_color2_UnifiedBitmap_">
      height;
  NestedNoise<"_ward_diffuse_color_Noise_", "_ward_diffuse_color_Noise_color1_Noise_",
              "_ward_diffuse_color_Noise_color2_Noise_",
              "_ward_diffuse_color_Noise_color1_Noise_color1_UnifiedBitmap_",
              "_ward_diffuse_color_Noise_color1_Noise_color2_UnifiedBitmap_",
              "_ward_diffuse_color_Noise_color2_Noise_color1_UnifiedBitmap_",
              "_ward_diffuse_color_Noise_color2_Noise_color2_UnifiedBitmap_">
      color;
  ZBQ_PARAMETERS(height, color)

  Vec4f diffuse(const NodeHit& hit) const { return color.at(hit)(hit.uv); }
  auto normal0(const NodeHit& hit) const {
    return [colorAt = height.at(hit)](Vec2f uv) { return colorAt(uv).rgb(); };
  }
};

struct Nodes_b9aac246 {
  Bitmap<"_ward_normal0_map_UnifiedBitmap_"> height;
  Bitmap<"_ward_diffuse_color_Noise_color1_Tile_brickColor_UnifiedBitmap_"> brick1;
  Bitmap<"_ward_diffuse_color_Noise_color1_Tile_mortarColor_UnifiedBitmap_"> mortar1;
  Bitmap<"_ward_diffuse_color_Noise_color2_Tile_brickColor_UnifiedBitmap_"> brick2;
  Bitmap<"_ward_diffuse_color_Noise_color2_Tile_mortarColor_UnifiedBitmap_"> mortar2;
  Noise<"_ward_diffuse_color_Noise_"> noise;
  Tile<"_ward_diffuse_color_Noise_color1_Tile_"> tile1;
  Tile<"_ward_diffuse_color_Noise_color2_Tile_"> tile2;
  ZBQ_PARAMETERS(height, brick1, mortar1, brick2, mortar2, noise, tile1, tile2)

  Vec4f diffuse(const NodeHit& hit) const {
    return lerp(tile1(hit.services, hit.uv, brick1(hit.uv), mortar1(hit.uv)),
                tile2(hit.services, hit.uv, brick2(hit.uv), mortar2(hit.uv)),
                noise.share(hit.services, hit.point));
  }
  auto normal0(const NodeHit&) const {
    return [this](Vec2f at) { return height(at).rgb(); };
  }
};

struct Nodes_f05db29e {
  Bitmap<"_ward_normal0_map_UnifiedBitmap_"> height;
  Tile<"_ward_diffuse_color_Tile_"> tile;
  Bitmap<"_ward_diffuse_color_Tile_brickColor_UnifiedBitmap_"> brick;
  Bitmap<"_ward_diffuse_color_Tile_mortarColor_UnifiedBitmap_"> mortar;
  ZBQ_PARAMETERS(height, tile, brick, mortar)

  Vec4f diffuse(const NodeHit& hit) const {
    return tile(hit.services, hit.uv, brick(hit.uv), mortar(hit.uv));
  }
  auto normal0(const NodeHit&) const {
    return [this](Vec2f at) { return height(at).rgb(); };
  }
};

}  // namespace zbq

#define EXPORT_VARIANT(hash)                                           \
  namespace zbq {                                                      \
  struct halcyon_Mtl_Ward_##hash final : WardVariant<Nodes_##hash> {}; \
  }                                                                    \
  ZBQ_EXPORT_SHADER(halcyon_Mtl_Ward_##hash)

EXPORT_VARIANT(5ba0bfff)
EXPORT_VARIANT(120b7820)
EXPORT_VARIANT(5592d496)
EXPORT_VARIANT(33632204)
EXPORT_VARIANT(82261344)
EXPORT_VARIANT(aa598cb4)
EXPORT_VARIANT(b9aac246)
EXPORT_VARIANT(ccb3a2e6)
EXPORT_VARIANT(f05db29e)
