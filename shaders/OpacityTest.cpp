#include <gtest/gtest.h>

#include "shaders/TestHost.h"

namespace zbq {
namespace {

using Change = void (*)(TestShader&);

TEST(Opacity, ClaimedOnlyWhereNoLightGetsThrough) {
  const struct {
    const char* shader;
    Change change;
    bool opaque;
  } cases[] = {
      {"halcyon_Mtl_Ward", [](TestShader&) {}, true},
      {"halcyon_Mtl_Ward", [](TestShader& s) { s.set("u_transparency", true); }, false},
      {"halcyon_Mtl_Ward", [](TestShader& s) { s.set("u_cutoutMapEnable", true); }, false},
      {"halcyon_Mtl_Ward", [](TestShader& s) { s.set("u_isDecal", true); }, false},
      {"halcyon_Mtl_Ward_82261344", [](TestShader&) {}, true},
      {"halcyon_Mtl_Ward_82261344", [](TestShader& s) { s.set("u_cutoutMapEnable", true); }, false},
      {"halcyon_Mtl_Metal", [](TestShader&) {}, true},
      {"halcyon_Mtl_Metal", [](TestShader& s) { s.set("u_cutoutsSwitcher", 3); }, false},
      {"LumivistLegacy", [](TestShader&) {}, false},
      {"LumivistLegacy", [](TestShader& s) { s.set("transparencyColor", Vec3f()); }, true},
      {"LumivistLegacy",
       [](TestShader& s) { s.set("transparencyColor", Vec3f()).set("transparencyInvert", true); },
       false},
      {"LumivistLegacy",
       [](TestShader& s) { s.set("transparencyColor", Vec3f()).set("maskingColor", Vec3f(0.5f)); },
       false},
      {"halcyon_Mtl_Dielectric", [](TestShader&) {}, false},
  };
  TestServices services;
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << c.shader << ", row " << &c - cases);
    TestShader shader(c.shader);
    c.change(shader);
    EXPECT_EQ(shader->isOpaque(), c.opaque);
    for (float cosine : {1.f, 0.1f})
      for (bool front : {true, false}) {
        ShadingContext context = hitAt(cosine, front);
        shader->transmission(services, context);
        EXPECT_TRUE(!c.opaque || context.transmission == Vec3f());
      }
  }
}

// A hole that one can look through throws no shadow, and indirect light finds nothing there.
TEST(Opacity, MasksOpenTheWayForAllLight) {
  TestServices services;
  const TestTexture hole(Vec4f(1)), black(Vec4f(0, 0, 0, 1));
  for (const char* name : {"halcyon_Mtl_Ward", "halcyon_Mtl_Ward_ccb3a2e6", "halcyon_Mtl_Metal",
                           "halcyon_Mtl_MetallicPaint", "halcyon_Mtl_Dielectric",
                           "halcyon_Mtl_Glazing", "halcyon_Mtl_Mirror", "LumivistLegacy"}) {
    SCOPED_TRACE(name);
    TestShader shader(name);
    shader.set("maskingMode", 1);
    for (const TestTexture* mask : {&hole, &black}) {
      shader.set<TextureHandle>("maskingTexture", *mask);
      EXPECT_FALSE(shader->isOpaque());
      ShadingContext context = hitAt(1);
      shader->transmission(services, context);
      EXPECT_EQ(context.transmission == Vec3f(1), mask == &hole);
      shader->evaluateScattering(services, context);
      EXPECT_EQ(context.cutoutPassThrough, mask == &hole);
    }
  }
}

}  // namespace
}  // namespace zbq
