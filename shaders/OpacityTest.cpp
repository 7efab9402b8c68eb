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

// What a picture on a clear background shows when it is laid over white, it shows on white too.
TEST(Opacity, AClearBackgroundLeavesRoomForAnother) {
  static const TestTexture half(Vec4f(0.5f)), quarter(Vec4f(0.25f));
  const Change halfMasked = [](TestShader& s) { s.set("maskingColor", Vec3f(0.5f)); };
  const struct {
    const char* shader;
    Change change;
  } cases[] = {
      {"halcyon_Mtl_Dielectric", [](TestShader&) {}},
      {"halcyon_Mtl_Glazing", [](TestShader& s) { s.set("u_refractColor", Vec3f(0.6f)); }},
      {"halcyon_Mtl_Glazing",
       [](TestShader& s) {
         s.set("u_commonTintEnable", true).set("u_commonTintColor", Vec4f(0.3f));
       }},
      {"halcyon_Mtl_Ward",
       [](TestShader& s) {
         s.set("u_transparency", true).set("u_transparencyValue", 0.7f);
         s.set("u_brdf90Reflectivity", 0.1f);
       }},
      {"halcyon_Mtl_Ward",
       [](TestShader& s) {
         s.set("u_cutoutMapEnable", true).set<TextureHandle>("u_cutoutMap", quarter);
       }},
      {"halcyon_Mtl_Ward_ccb3a2e6", halfMasked},
      {"halcyon_Mtl_Metal",
       [](TestShader& s) {
         s.set("u_cutoutsSwitcher", 7).set<TextureHandle>("u_cutoutMap", quarter);
       }},
      {"halcyon_Mtl_MetallicPaint", halfMasked},
      {"halcyon_Mtl_Mirror", halfMasked},
      {"XRite", halfMasked},
      {"LumivistLegacy", halfMasked},
      {"LumivistLegacy",
       [](TestShader& s) { s.set("transparencyColor", Vec3f()).set("maskingColor", Vec3f(0.5f)); }},
      {"LumivistLegacy", [](TestShader& s) { s.set("transparencyBlocksHighlights", true); }},
      {"halcyon_Mtl_ShadowPlane", [](TestShader&) {}},
      {"BackgroundGeometry",
       [](TestShader& s) { s.set("diffuseMode", 1).set<TextureHandle>("diffuseTexture", half); }},
  };
  for (const auto& c : cases) {
    TestShader shader(c.shader);
    c.change(shader);
    for (const bool front : {true, false}) {
      SCOPED_TRACE(testing::Message() << c.shader << ", row " << &c - cases << front);
      const auto seenOn = [&](const Vec4f& background) {
        TestServices services;
        services.addLight({1, 0, 1}, Vec3f(0.2f));
        services.open = Vec3f(0.5f);
        services.behind = services.refracted = background;
        ShadingContext context = hitAt(0.9f, front);
        context.position = {0, 0, 0.1f};
        setVarying(context, shader, "tangent", Vec3f(1, 0, 0));
        shader->shade(services, context);
        return context.cutoutPassThrough ? background : context.color;
      };
      const Vec4f onClear = seenOn({}), onWhite = seenOn({1, 1, 1, 0});
      EXPECT_NEAR(onClear.x + 1 - onClear.w, onWhite.x, 1e-5);
      EXPECT_LT(onClear.w, 1);
      EXPECT_EQ(seenOn({1, 1, 1, 1}).w, 1) << "before something opaque";
    }
  }
}

TEST(Opacity, HolesHaveNoTint) {
  const TestTexture hole(Vec4f(0));
  TestShader ward("halcyon_Mtl_Ward"), metal("halcyon_Mtl_Metal");
  ward.set("u_cutoutMapEnable", true);
  metal.set("u_cutoutsSwitcher", 7);
  for (TestShader* shader : {&ward, &metal}) {
    shader->set<TextureHandle>("u_cutoutMap", hole);
    shader->set("u_commonTintEnable", true).set("u_commonTintColor", Vec4f(1, 0, 0, 1));
    TestServices services;
    services.behind = {0, 0.5f, 1, 0.5f};
    ShadingContext context = hitAt(1);
    (*shader)->shade(services, context);
    EXPECT_EQ(context.color, services.behind);
  }
}

// Pits stay pits on mirrored parts, and where the texture coordinates run the other way.
TEST(Bumps, TiltTheNormalWhereverVGrows) {
  const TestTexture ramp([](Vec3f at) { return Vec4f(0, 0.1f + at.y, 0, 1); });
  const struct {
    const char *shader, *enable, *map, *amount, *reflectance = nullptr;
  } cases[] = {
      {"halcyon_Mtl_Ward", "u_normal0MapEnable", "u_normal0Map", "u_normal0Amount"},
      {"halcyon_Mtl_Metal", "u_patternEnable", "u_patternMap", "u_patternAmount",
       "u_brdf90Reflectivity"},
      {"halcyon_Mtl_Dielectric", "u_normal1MapEnable", "u_normal1Map", "u_normal1Amount"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.shader);
    TestShader shader(c.shader);
    shader.set(c.enable, true).set<TextureHandle>(c.map, ramp).set(c.amount, 10.f);
    if (c.reflectance) shader.set(c.reflectance, 0.5f);
    const auto leanOf = [&](float width, float alongV) {
      TestServices services;
      ShadingContext context = hitAt(1);
      context.objectTransform.m[0] = width;
      setVarying(context, shader, "tangent", Vec3f(1, 0, 0));
      setVarying(context, shader, "bitangent", Vec3f(0, alongV, 0));
      shader->shade(services, context);
      return services.direction.y;
    };
    const float plain = leanOf(1, 1);
    EXPECT_GT(std::fabs(plain), 0.01f);
    EXPECT_EQ(leanOf(-1, 1), plain);
    EXPECT_EQ(leanOf(1, -1), -plain);
  }
}

// The same slope, once by a map that is turned.
TEST(Bumps, HeightsRiseWhereTheirMapDoes) {
  const TestTexture alongU([](Vec3f at) { return Vec4f(at.x, 0, 0, 1); });
  const TestTexture againstV([](Vec3f at) { return Vec4f(-at.y, 0, 0, 1); });
  const Mat3f quarterTurn{{0, -1, 0, 1, 0, 0, 0, 0, 1}};
  const struct {
    const char *shader, *enable, *map;  // the map's other parameters are named alike
    const char* reflectance = nullptr;
  } cases[] = {
      {"halcyon_Mtl_Metal", "u_patternEnable", "u_pattern", "u_brdf90Reflectivity"},
      {"halcyon_Mtl_Dielectric", "u_normal0MapEnable", "u_normal0"},
      {"halcyon_Mtl_Ward_82261344", "u_normal0MapEnable", "u_normal0"},
  };
  for (const auto& c : cases) {
    const auto leanOf = [&](const TestTexture& heights, const Mat3f& transform) {
      const std::string map = c.map;
      TestShader shader(c.shader);
      shader.set(c.enable, true).set<TextureHandle>(map + "Map", heights);
      shader.set(map + "Transform", transform).set(map + "Amount", 50.f);
      if (c.reflectance) shader.set(c.reflectance, 0.5f);
      TestServices services;
      ShadingContext context = hitAt(1);
      setVarying(context, shader, "tangent", Vec3f(1, 0, 0));
      setVarying(context, shader, "bitangent", Vec3f(0, 1, 0));
      shader->shade(services, context);
      return services.direction;
    };
    const Vec3f plain = leanOf(alongU, {});
    EXPECT_GT(std::fabs(plain.x), 0.01f) << c.shader;
    EXPECT_NEAR(length(leanOf(againstV, quarterTurn) - plain), 0, 1e-3f) << c.shader;
  }
}

}  // namespace
}  // namespace zbq
