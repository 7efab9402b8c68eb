/*
 * Checks a metal and two car paints by shading single hits, and the pattern functions of the metal
 * by calling them directly. Scripted services supply the light: a white furnace shows whether the
 * layers share light without loss or gain, while single colours tell reflection from the body
 * colour. Settings stay on a shader between checks, so the order of the lines within a test
 * matters.
 */
#include <gtest/gtest.h>

#include "shaders/TestHost.h"
#include "shaders/materials/physical/MetalPatterns.h"

// Metal, MetallicPaint and XRite.
namespace zbq {
namespace {

// The context is a copy, so the varyings set here do not reach the caller's hit.
Vec4f shaded(TestShader& shader, TestServices& services, ShadingContext context,
             Vec2f uv = {0.25f, 0.5f}) {
  setVarying(context, shader, "tangent", Vec3f(1, 0, 0));
  setVarying(context, shader, "uv", uv);
  shader->shade(services, context);
  return context.color;
}

// Equal reflectivity at both ends takes the angle out of the sums: 0.75 is mirrored at any cosine,
// and the diffuse 0.5 gets the remaining 0.25.
TestShader metal() {
  TestShader shader("halcyon_Mtl_Metal");
  shader.set("u_roughValue", 0.2f).set("u_anisotropyValue", 1.f);
  shader.set("u_brdf00Reflectivity", 0.75f).set("u_brdf90Reflectivity", 0.75f);
  shader.set("u_diffuseColor", Vec3f(0.5f));
  return shader;
}

TEST(Metal, SharesLightByTheReflectance) {
  TestShader shader = metal();
  TestServices services = TestServices::whiteFurnace();
  EXPECT_EQ(shaded(shader, services, hitAt(0.5f)).x, 0.75f + 0.25f * 0.5f);
  shader.set("u_patinaEnable", true).set("n_patinaPercent", 1.f);  // all over
  shader.set("u_patinaColor", Vec3f(0, 0, 1)).set("u_patinaBrdf00Reflectivity", 0.f);
  // With both reflectivities at zero nothing is mirrored, which leaves the pure blue of the
  // patina.
  shader.set("u_brdf90Reflectivity", 0.f).set("u_patinaGlossy", 0.5f);
  EXPECT_EQ(shaded(shader, services, hitAt(0.5f)), Vec4f(0, 0, 1, 1));
}

TEST(Metal, SourcesColourTheReflection) {
  TestShader shader = metal();
  TestServices services;
  services.reflected = Vec3f(1);
  const TestTexture blue(Vec4f(0, 0, 1, 1)), green(Vec4f(0, 1, 0, 1));
  shader.set("u_brushMapEnable", true).set<TextureHandle>("u_brushMap", blue);
  shader.set("u_breakMapEnable", true).set<TextureHandle>("u_breakMap", green);
  shader.set("u_reflectColor", Vec3f(1)).set("u_reflMapAmount", 1.f);
  shader.set("u_reflectSwitcher", 2);
  // No light is added, so only the reflection counts: 0.75 in the blue of the brush map.
  EXPECT_EQ(shaded(shader, services, hitAt(0.5f)), Vec4f(0, 0, 0.75f, 1));
  shader.set("u_reflectSwitcher", 3);
  // The green of the break map has to replace the blue entirely, here at half the strength.
  EXPECT_EQ(shaded(shader, services, hitAt(0.5f)), Vec4f(0, 0.375f, 0, 1));
}

TEST(Metal, BumpsLeaveNoBlackRims) {
  TestShader shader = metal();
  const TestTexture ramp([](Vec3f at) { return Vec4f(10 * at.x, 0, 0, 1); });
  shader.set("u_patternEnable", true).set<TextureHandle>("u_patternMap", ramp);
  TestServices services = TestServices::whiteFurnace();
  // At a cosine of 0.05 bumps this steep tip the normal away from the viewer on one side or the
  // other. White surroundings must still give the same 0.875 as a smooth surface.
  for (const float amount : {-30.f, 30.f}) {
    shader.set("u_patternAmount", amount);
    EXPECT_NEAR(shaded(shader, services, hitAt(0.05f)).x, 0.75f + 0.25f * 0.5f, 1e-5);
  }
}

TEST(Metal, HolesShowWhatLiesBehind) {
  TestShader shader = metal();
  shader.set("u_cutoutsSwitcher", 2).set("u_cutoutsSize", 0.5f).set("u_cutoutsSpace", 0.5f);
  shader.set("u_cutoutsCenter", 0.5f).set("u_uvDefScale", 1.f).set("u_otherScale", 1.f);
  TestServices services;
  services.behind = {0, 0, 1, 0};
  // The hole around (0.5, 0.5) is 0.5 wide, so its edge lies at 0.75 and the two points fall on
  // either side of it.
  EXPECT_EQ(shaded(shader, services, hitAt(1), {0.5f, 0.74f}), Vec4f(0, 0, 1, 0));
  EXPECT_EQ(shaded(shader, services, hitAt(1), {0.5f, 0.76f}), Vec4f(0, 0, 0, 1));
  ShadingContext shadow = hitAt(1);
  // Hole and wall add up to one unit, so this is the centre of a hole three units further on.
  setVarying(shadow, shader, "uv", Vec2f(3.5f, 0.5f));
  shader->transmission(services, shadow);
  EXPECT_EQ(shadow.transmission, Vec3f(1));

  // Paths go through as often as the view does.
  const TestTexture quarter(Vec4f(0.25f));
  // The map gives the share of metal, so three quarters of the paths should pass. The spread for
  // 1000 tries is about 14, which makes 50 a generous margin.
  shader.set("u_cutoutsSwitcher", 7).set<TextureHandle>("u_cutoutMap", quarter);
  int passed = 0;
  for (int i = 0; i < 1000; ++i) {
    ShadingContext context = hitAt(1);
    shader->sampleScattering(services, context);
    passed += context.cutoutPassThrough;
  }
  EXPECT_NEAR(passed, 750, 50);
}

TEST(MetalPatterns, ShareOfMetalInEachPattern) {
  // Round holes have a radius of 0.25 and take pi / 16 of each unit square; square ones take 0.5 *
  // 0.5. Numbers without a pattern must give solid metal.
  const struct {
    const char* name;
    int pattern;
    double solid;  // with holes and walls of half a unit
  } cases[] = {
      {"staggered holes", 1, 1 - 3.1416 / 16},
      {"holes", 2, 1 - 3.1416 / 16},
      {"staggered squares", 3, 0.75},
      {"wire mesh", 4, 0.95},
      {"unknown", 5, 1},
      {"honeycomb", 6, 0.73},
      {"unknown", 8, 1},
  };
  TestServices services;
  for (const auto& c : cases) {
    const shading::Cutouts cutouts{c.pattern, 1, 0.5f, 0.5f, 0.5f};
    double sum = 0;
    for (int i = 0; i < 10000; ++i) {
      // The points cover 20 by 20 units around the origin, so negative coordinates, where
      // truncating differs from rounding down, are tried as well.
      const Vec2f at = services.randomSample2D();
      const float coverage = cutouts.cutoutCoverage(at * 20 - Vec2f(10, 10));
      ASSERT_TRUE(coverage >= 0 && coverage <= 1);
      sum += coverage;
    }
    // With 10000 points the random error is at most about 0.005, a tenth of the tolerance.
    EXPECT_NEAR(sum / 10000, c.solid, 0.05) << c.name;
  }
  // Even without any hole or wall size the answer has to be solid metal; a NaN would fail the
  // comparison.
  EXPECT_EQ((shading::Cutouts{2, 1, 0.5f, 0, 0}.cutoutCoverage({0.5f, 0.5f})), 1);
}

// The arguments are the noise and the wanted share. High noise gets the full share, 0.56 lies on
// the soft edge and gets half of 0.4, and 0.5 gets none. Shares of 1 and 0 hold even at the
// opposite end of the noise.
TEST(MetalPatterns, PatinaCoversAShareOfTheNoise) {
  EXPECT_EQ(shading::patinaCoverage(0.7f, 0.4f), 0.4f);
  EXPECT_NEAR(shading::patinaCoverage(0.56f, 0.4f), 0.2f, 1e-6);
  EXPECT_EQ(shading::patinaCoverage(0.5f, 0.4f), 0);
  EXPECT_EQ(shading::patinaCoverage(0, 1), 1);
  EXPECT_EQ(shading::patinaCoverage(1, 0), 0);
}

TEST(MetallicPaint, LayersShareTheLight) {
  TestShader paint("halcyon_Mtl_MetallicPaint");
  paint.set("u_baseColor", Vec4f(1, 0, 0, 1)).set("u_base90Reflectivity", 0.5f);
  TestServices services = TestServices::whiteFurnace();
  // Half is mirrored in white and half comes from the red base, so red reaches 1 and the others
  // 0.5.
  EXPECT_EQ(shaded(paint, services, hitAt(1)), Vec4f(1, 0.5f, 0.5f, 1));
  paint.set("u_topcoatEnable", true).set("u_baseHighlightSpread", 0.5f);  // takes 0.3 * 0.5
  EXPECT_NEAR(shaded(paint, services, hitAt(1)).x, 0.85f, 1e-6);
  paint.set("u_finish", 1);
  shaded(paint, services, hitAt(1));
  // A smooth coat would mirror this ray straight back up; the finish has to disturb it.
  EXPECT_NE(services.direction, Vec3f(0, 0, 1)) << "orange peel";
  EXPECT_NEAR(length(services.direction), 1, 1e-5);
}

TEST(MetallicPaint, FlecksAreFoundOnceForAllLights) {
  TestShader paint("halcyon_Mtl_MetallicPaint");
  paint.set("u_flecksEnable", true).set("u_flecksSize", 0.1f).set("u_base90Reflectivity", 0.2f);
  TestServices services;
  for (int i = 0; i < 5; ++i) services.addLight({0, 0.1f * i, 1});
  const Vec4f with = shaded(paint, services, hitAt(1));
  // A new search for each of the five lights would multiply this count by five.
  EXPECT_EQ(services.asked.latticeNoise3, 54);
  paint.set("u_flecksEnable", false);
  // Flecks may only add light, and equality is allowed because the point may lie beside them.
  EXPECT_GE(with.x, shaded(paint, services, hitAt(1)).x);
}

TEST(MetallicPaint, PearlAndHueStayFinite) {
  TestShader paint("halcyon_Mtl_MetallicPaint");
  paint.set("u_pearl", 1).set("u_hueWeight", 1.f).set("u_shiftedColor", Vec3f(0, 0, 1));
  TestServices services;
  services.addLight({0, 0, 1});
  EXPECT_GT(shaded(paint, services, hitAt(0.2f)).z, 0);
  // Tries all four pairings of side and reversal, since a normal turned from the viewer gives
  // negative cosines, and a fractional power of one is NaN.
  for (const bool reverse : {false, true}) {
    paint.set("reverseNormal", reverse);
    for (const bool front : {false, true})
      EXPECT_TRUE(std::isfinite(shaded(paint, services, hitAt(0.2f, front)).x));
  }
}

TEST(Paints, InnerSidesOfAPanelLookPaintedToo) {
  for (const char* name : {"halcyon_Mtl_MetallicPaint", "XRite"}) {
    SCOPED_TRACE(name);
    TestShader paint(name);
    const bool measured = name == std::string("XRite");
    const TestTexture sky(Vec4f(1));
    if (measured)
      paint.set<TextureHandle>("diffuseCube", sky);
    else
      paint.set("u_baseCurvePower", 5.f).set("u_baseColor", Vec4f(0.5f, 0, 0, 1));
    TestServices services;
    services.ambient = services.open = Vec3f(1);
    services.reflected = {0, 0, 1};
    const Vec4f outside = shaded(paint, services, hitAt(0.8f));
    // Blue comes mainly from the mirrored surroundings, so a low value means a small reflected
    // share. For XRite it is 0.04 + 0.9 * 0.2^2.5, about 0.056; a wrongly turned normal would show
    // as a difference below.
    EXPECT_LT(outside.z, 0.15f);
    for (const bool reverse : {false, true}) {
      paint.set("reverseNormal", reverse);
      EXPECT_NEAR(length(shaded(paint, services, hitAt(0.8f, false)).rgb() - outside.rgb()), 0,
                  1e-5);
      EXPECT_GT(services.direction.z, 0) << "mirrors the viewer's side";
    }
  }
}

TEST(XRite, FlakesSparkleInBrightSurroundings) {
  TestShader paint("XRite");
  TestServices services;
  // Decoded, the normals are (0, 0, 1) and (0.8, 0, 0.6). Only the first has a z above the
  // contributionFactor of 0.75 and can sparkle.
  const TestTexture upright(Vec4f(0.5f, 0.5f, 1, 1)), tilted(Vec4f(0.9f, 0.5f, 0.6f, 1));
  const TestTexture bright(Vec4f(4)), dark(Vec4f(0.1f));
  paint.set<TextureHandle>("diffuseCube", bright);
  paint.set("xriteIsSolid", true);
  const float solid = shaded(paint, services, hitAt(1)).x;
  // The cube's 4 times the paint's 0.0049 is encoded for display, then loses the 0.04 that the
  // coat reflects, here from black surroundings.
  EXPECT_NEAR(solid, (1.055f * std::pow(4 * 0.0049f, 0.4166667f) - 0.055f) * 0.96f, 1e-5);
  paint.set("isLinear", true);
  EXPECT_NEAR(shaded(paint, services, hitAt(1)).x, 4 * 0.0049f * 0.96f, 1e-6);
  paint.set("isLinear", false);

  paint.set("xriteIsSolid", false).set<TextureHandle>("flakeNormalTexture", upright);
  // Flakes add nothing until a specular or reflection cube is bound.
  EXPECT_EQ(shaded(paint, services, hitAt(1)).x, solid);
  paint.set<TextureHandle>("reflectCube", bright);
  const float sparkling = shaded(paint, services, hitAt(1)).x;
  EXPECT_GT(sparkling, solid + 0.1f);
  paint.set<TextureHandle>("flakeNormalTexture", tilted);
  EXPECT_EQ(shaded(paint, services, hitAt(1)).x, solid);
  paint.set<TextureHandle>("flakeNormalTexture", upright);
  paint.set<TextureHandle>("reflectCube", dark);
  // A sum of 0.3 is below 3, so the flake counts with 0.1^4 = 0.0001, too little to see.
  EXPECT_NEAR(shaded(paint, services, hitAt(1)).x, solid, 1e-4);

  // The grid is clamped to 64 a side, so even these values cost no more than 4096 flakes.
  paint.set("maxFlakes", 1e9f).set("flakeFactor", 1e9f);  // ends, all the same
  EXPECT_TRUE(std::isfinite(shaded(paint, services, hitAt(0.001f)).x));
}

}  // namespace
}  // namespace zbq
