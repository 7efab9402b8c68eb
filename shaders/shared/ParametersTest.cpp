#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "shaders/TestHost.h"

namespace zbq {
namespace {

TEST(Parameters, EveryShaderDeclaresItself) {
  const struct {
    const char* name;
    int flags, kind;
    std::size_t varyings;
  } cases[] = {
      {"BackgroundGeometry", 11, 0, 3},
      {"krSpotLight", 32, 1, 0},
      {"krPointLight", 32, 1, 0},
      {"halcyon_Mtl_AmbientOnly", 1, 0, 2},
      {"halcyon_Mtl_NormalsOnly", 1, 0, 0},
      {"halcyon_Mtl_Solid", 1, 0, 0},
      {"halcyon_Mtl_ShadowPlane", 11, 0, 0},
      {"halcyon_Mtl_Unlit", 3, 0, 0},
      {"halcyon_Env_Backplate", 64, 2, 0},
      {"halcyon_Env_Default", 64, 2, 0},
      {"halcyon_Mtl_Mirror", 15, 0, 3},
      {"halcyon_Mtl_Dielectric", 15, 0, 5},
      {"halcyon_Mtl_Glazing", 15, 0, 5},
      {"halcyon_Mtl_Metal", 15, 0, 5},
      {"halcyon_Mtl_MetallicPaint", 15, 0, 5},
      {"halcyon_Mtl_Ward", 15, 0, 5},
      {"halcyon_Mtl_Ward_5ba0bfff", 15, 0, 5},
      {"halcyon_Mtl_Ward_120b7820", 15, 0, 5},
      {"halcyon_Mtl_Ward_5592d496", 15, 0, 5},
      {"halcyon_Mtl_Ward_33632204", 15, 0, 5},
      {"halcyon_Mtl_Ward_82261344", 15, 0, 5},
      {"halcyon_Mtl_Ward_aa598cb4", 15, 0, 5},
      {"halcyon_Mtl_Ward_b9aac246", 15, 0, 5},
      {"halcyon_Mtl_Ward_ccb3a2e6", 15, 0, 5},
      {"halcyon_Mtl_Ward_f05db29e", 15, 0, 5},
      {"LumivistLegacy", 15, 0, 5},
      {"XRite", 3, 0, 3},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    TestShader shader(c.name);
    EXPECT_EQ(shader.declared.flags, c.flags);
    EXPECT_EQ(shader.base()->getShaderKind(), c.kind);
    EXPECT_EQ(shader.declared.varyings.size(), c.varyings);
  }
  for (const ShaderExports& shader : kShaders) EXPECT_EQ(shader.getAPIVersion(), 2724);
}

TEST(Parameters, NamesOfNodesTellTheirPlaceInTheGraph) {
  TestShader shader("halcyon_Mtl_Ward_b9aac246");
  shader.get<TextureHandle>(
      "_ward_diffuse_color_Noise_color2_Tile_mortarColor_UnifiedBitmap_texture");
  shader.get<float>("_ward_diffuse_color_Noise_thresholdLow");
  EXPECT_EQ(shader.get<float>("u_ior"), 1.33f);

  std::vector<std::string> names;
  for (const auto& p : TestShader("halcyon_Mtl_Ward_5ba0bfff").declared.parameters)
    if (p.name.starts_with("_ward_normal0_map_Noise_")) names.push_back(p.name.substr(24));
  EXPECT_THAT(names, testing::ElementsAre("xform", "type", "color1", "color2", "size",
                                          "thresholdLow", "thresholdHigh", "levels", "phase"));
}

TEST(Parameters, UpdateTakesEveryValueOver) {
  for (const ShaderExports& exports : kShaders) {
    TestShader from(exports.name), to(exports.name);
    const auto bytes = [](TestShader& shader, const Declarations::Entry& p) {
      return reinterpret_cast<char*>(shader.base()) + p.offset;
    };
    char value = 0;
    for (const auto& p : from.declared.parameters) *bytes(from, p) = ++value & 1;
    to.base()->updateParameters(from.base());
    for (const auto& p : from.declared.parameters)
      EXPECT_EQ(*bytes(to, p), *bytes(from, p)) << exports.name << ' ' << p.name;
  }
}

}  // namespace
}  // namespace zbq
