/*
 * Tests the "LumivistLegacy" shader by comparing shaded colours, traced directions and sampling
 * statistics with values worked out by hand. Most tests start from an opaque, matt shader,
 * override a few parameters, and give lights and traced colours to a services object that also
 * records what the shader asked for. A helper then fills in the varyings, shades one hit and
 * returns the resulting context. Parameters and services keep their state between expectations
 * within a test, so the order of statements matters.
 */
#include <gtest/gtest.h>

#include "shaders/TestHost.h"

namespace zbq {
namespace {

// Negative, so it stands apart from the colours these tests expect, and exactly representable, so
// EXPECT_EQ can show that a channel was never written.
constexpr float kUntouched = -7;

// Takes the context by value, so a caller's hit stays unchanged and the result is read from the
// returned copy. The services come by reference, which lets a test inspect the direction and call
// counts afterwards.
ShadingContext shade(TestShader& shader, TestServices& services, ShadingContext context) {
  setVarying(context, shader, "uv", Vec2f(0.25f, 0.5f));
  setVarying(context, shader, "tangent", Vec3f(1, 0, 0));
  setVarying(context, shader, "bitangent", Vec3f(0, 1, 0));
  context.color = Vec4f(kUntouched);
  shader->shade(services, context);
  return context;
}

// Opaque, without clear coat, matt.
TestShader plain(const Vec3f& color) {
  // Transparency has to be cleared explicitly: with its default parameters the shader lets light
  // through, as the last test shows with a transmission of 0.8.
  TestShader shader("LumivistLegacy");
  shader.set("diffuseColor", color).set("transparencyColor", Vec3f());
  shader.set("specular2Color", Vec3f()).set("specularREG", Vec3f(0, 0.001f, 0));
  return shader;
}

// Each source has a different power of two as its strength, so a sum reveals which sources took
// part. Mode -1 keeps only the first light, 0 adds everything (0.9375), 1 leaves out the ambient
// term and 2 leaves out the light of kind 1.
TEST(LumivistLegacy, DiffuseLightOfTwoKinds) {
  TestShader shader = plain({1, 0.5f, 0});
  TestServices services;
  services.addLight({0, 0, 1}, Vec3f(0.5f), 0);
  services.addLight({0, 0, 1}, Vec3f(0.25f), 1);
  services.ambient = Vec3f(0.125f);
  services.indirect = Vec3f(0.0625f);
  // Captures by reference, so later changes to the shader or the lights affect the following
  // calls.
  const auto red = [&](int mode) {
    shader.set("IBLDiffMode", mode);
    return shade(shader, services, hitAt(0.7f)).color.x;
  };
  EXPECT_NEAR(red(-1), 0.5f, 1e-4);
  EXPECT_NEAR(red(0), 0.5f + 0.25f + 0.125f + 0.0625f, 1e-4);
  EXPECT_NEAR(red(1), 0.5f + 0.25f + 0.0625f, 1e-4);
  EXPECT_NEAR(red(2), 0.5f + 0.125f + 0.0625f, 1e-4);
  EXPECT_EQ(shade(shader, services, hitAt(0.7f)).color.w, 1);

  // Shadows of the second kind take on a colour.
  services.lights[1].transmission = services.lights[1].color = Vec3f();
  // The second light is now fully blocked, yet the red shadow colour lets half of it count: 0.25 *
  // 0.5 = 0.125.
  shader.set("shadowColor", Vec3f(0.5f, 0, 0)).set("shadowIntensity", 1.f);
  EXPECT_NEAR(red(1), 0.5f + 0.125f + 0.0625f, 1e-4);
  shader.set("receiveShadow", 0.f);
  EXPECT_NEAR(red(1), 0.5f + 0.25f + 0.0625f, 1e-4);
  shader.set("unlitSurface", true);
  EXPECT_NEAR(red(1), 0.0625f, 1e-4);
}

TEST(LumivistLegacy, HighlightsPeakInTheMirrorDirection) {
  TestShader shader = plain({0, 0, 0});
  shader.set("specularREG", Vec3f(0.5f, 0.2f, 1)).set("reflectivityColor", Vec3f(1));
  shader.set("reflectType", 1);
  // New services for each call keep the lights from adding up.
  const auto seen = [&](const Vec3f& toLight, int kind) {
    TestServices services;
    services.addLight(toLight, Vec3f(1), kind);
    return shade(shader, services, hitAt(0.8f)).color.x;
  };
  // With a view cosine of 0.8 the sine is 0.6, so this light lies exactly in the mirror direction;
  // the next one is off the peak.
  EXPECT_NEAR(seen({0.6f, 0, 0.8f}, 0), 0.504f / 0.8f, 1e-5);
  EXPECT_LT(seen({0.2f, 0, 0.8f}, 0), 0.3f);
  EXPECT_EQ(seen({0.6f, 0, 0.8f}, kHighlightFree), 0);
  EXPECT_EQ(seen({0.6f, 0, 0.8f}, 1), 0);
  shader.set("IBLSpecMode", 1);
  EXPECT_GT(seen({0.6f, 0, 0.8f}, 1), 0.6f);
}

TEST(LumivistLegacy, RefractsReflectsAndAbsorbs) {
  TestShader glass = plain({0, 0, 0});
  glass.set("transparencyColor", Vec3f(1)).set("refractiveIndex", 1.5f);
  glass.set("absorbanceRGB", Vec3f(0, 1, -1)).set("reflectType", 1);
  TestServices services;
  services.refracted = {1, 1, 1, 0};
  // Differs from the refracted red of 1, so a red of 0.5 proves that only the mirrored ray
  // contributed.
  services.reflected = {0.5f, 0, 0};

  EXPECT_EQ(shade(glass, services, hitAt(0.6f)).color, Vec4f(1, 1, 1, 0)) << "sky behind";
  // Snell's law: a cosine of 0.6 gives a sine of 0.8, divided by the index on entering. On
  // leaving, the sine is multiplied by it instead.
  EXPECT_NEAR(services.direction.x, 0.8f / 1.5f, 1e-6);
  // From inside, one unit of the material absorbs.
  const Vec4f out = shade(glass, services, hitAt(0.9f, false)).color;
  EXPECT_NEAR(services.direction.x, std::sqrt(1 - 0.81f) * 1.5f, 1e-5);
  EXPECT_NEAR(out.y, std::exp(-1), 1e-6);
  EXPECT_EQ(out.z, 0);
  // Too flat to leave: all of it is mirrored.
  services.asked = {};
  // The sine would be 0.8 * 1.5 = 1.2, which no refracted ray can have. The counters were reset
  // just before, so the zero below concerns this call alone.
  EXPECT_EQ(shade(glass, services, hitAt(0.6f, false)).color.x, 0.5f);
  EXPECT_EQ(services.asked.traceRefraction, 0);

  glass.set("simulatedThickness", 1.f);
  const Vec4f slab = shade(glass, services, hitAt(0.6f)).color;
  // Path through a slab of thickness 1: the refracted sine is 0.533, the cosine about 0.846, and
  // the way about 1.18. The ray goes on in its original direction.
  const float way = 1 / std::sqrt(1 - (0.8f / 1.5f) * (0.8f / 1.5f));
  EXPECT_NEAR(slab.y, std::exp(-way), 1e-5);
  EXPECT_EQ(services.direction, hitAt(0.6f).rayDirection);
  // A grazing view, with a cosine of zero, must not yield infinity or NaN.
  const Vec4f edge = shade(glass, services, hitAt(0)).color;
  EXPECT_TRUE(std::isfinite(edge.x));
}

TEST(LumivistLegacy, ClearCoatLiesOnTop) {
  TestShader shader = plain({0, 0, 0});
  shader.set("specular2Color", Vec3f(0, 1, 0)).set("specular2REG", Vec3f(0, 0.001f, 0));
  shader.set("clearCoat_fresnel", Vec4f(0.25f, 0, 1, 1)).set("reflectivityColor", Vec3f(1, 0, 0));
  shader.set("reflectType", 1);
  TestServices services;
  services.reflected = Vec3f(1);
  // The coat reflects 0.25 in green and leaves 0.75 for the red layer below.
  EXPECT_EQ(shade(shader, services, hitAt(0.5f)).color, Vec4f(0.75f, 0.25f, 0, 1));
  EXPECT_EQ(services.asked.traceReflection, 1) << "one ray serves both layers";
}

TEST(LumivistLegacy, MasksAndModes) {
  TestShader shader = plain(Vec3f(1));
  TestServices services;
  services.addLight({0, 0, 1});
  services.behind = {0, 0, 1, 1};
  shader.set("maskingColor", Vec3f(0.25f));
  // A quarter of the blue background shows through the lit white surface: 0.75 * 1 + 0.25 * (0, 0,
  // 1).
  EXPECT_NEAR(length(shade(shader, services, hitAt(1)).color.rgb() - Vec3f(0.75f, 0.75f, 1)), 0,
              1e-4);
  shader.set("transparencyColor", Vec3f(1)).set("transparencyBlocksHighlights", true);
  EXPECT_EQ(shade(shader, services, hitAt(1)).color, Vec4f(0, 0, 1, 1));
  shader.set("maskingColor", Vec3f(1));
  const ShadingContext gone = shade(shader, services, hitAt(1));
  EXPECT_TRUE(gone.cutoutPassThrough);
  // A full mask passes the ray on without writing any colour.
  EXPECT_EQ(gone.color, Vec4f(kUntouched));

  TestShader normals = plain(Vec3f(1));
  normals.set("showNormalsOnly", true);
  EXPECT_NEAR(shade(normals, services, hitAt(1)).color.z, 0.8f, 1e-6);
  // Showing normals leaves alpha alone, hence the marker value in the last channel.
  EXPECT_EQ(shade(normals, services, hitAt(0.5f, false)).color, Vec4f(0.5f, 0.5f, 0, kUntouched));
  normals.set("faceForward", true);
  EXPECT_EQ(shade(normals, services, hitAt(1)).color, Vec4f(0.7f, 0.35f, 0.05f, kUntouched));
  // Takes precedence over showNormalsOnly, which is still set.
  normals.set("draw_mere_shadow", true);
  EXPECT_TRUE(shade(normals, services, hitAt(1)).cutoutPassThrough);
}

TEST(LumivistLegacy, BumpsFollowTheProjection) {
  TestShader shader = plain(Vec3f(1));
  shader.set("reflectivityColor", Vec3f(1));
  TestServices services;
  // Texels map from 0..1 to -1..1, so 0.5 means no tilt. The second map decodes to (1, 0, 1), a
  // normal tilted by 45 degrees, which turns a head-on ray by 90 degrees and leaves z at 0.
  const TestTexture flat(Vec4f(0.5f, 0.5f, 1, 1)), right(Vec4f(1, 0.5f, 1, 1));
  const auto mirrored = [&](int mode, const TestTexture& map) {
    shader.set("bumpMode", mode).set<TextureHandle>("bumpTexture", map);
    ShadingContext context = hitAt(1);
    context.objectPosition = {1, 0, 0};
    shade(shader, services, context);
    return services.direction;
  };
  for (int mode = 1; mode <= 4; ++mode) {
    EXPECT_NEAR(mirrored(mode, flat).z, 1, 1e-5) << mode;
    EXPECT_NEAR(length(mirrored(mode, right)), 1, 1e-4) << mode;
    EXPECT_NEAR(mirrored(mode, right).z, 0, 1e-3) << mode << ": mirrored at 45 degrees";
  }
}

TEST(LumivistLegacy, PathsTakeEachWayWithItsShare) {
  TestShader shader = plain({0.5f, 0.25f, 0});
  shader.set("maskingColor", Vec3f(0.25f)).set("reflectivityColor", Vec3f(0.5f));
  shader.set("reflectType", 1).set("transparencyColor", Vec3f(0.5f));
  TestServices services;
  std::map<int, int> kinds;
  // The standard deviation of a share is at most about 0.0035 with this many samples, so the
  // tolerance of 0.02 leaves ample room.
  constexpr int samples = 20000;
  for (int i = 0; i < samples; ++i) {
    ShadingContext context = hitAt(0.5f);
    context.allowDiffuseSample = context.allowMirrorSample = true;
    shader->sampleScattering(services, context);
    ++kinds[context.sampleKind];
    EXPECT_TRUE(context.sampleKind != kDiffuse || context.sampleDirection.z >= 0);
  }
  const auto share = [&](int kind) { return kinds[kind] / double(samples); };
  // The mask takes 0.25 first and the mirror half of the remaining 0.75. Half of what is left goes
  // straight through, joining the masked share to make 0.4375. Diffuse scattering gets the other
  // half times 0.5, the largest channel of the diffuse colour, or about 0.094. The shares sum to
  // less than 1, so some paths end up as none of these kinds.
  EXPECT_NEAR(share(kMirror), 0.75 * 0.5, 0.02);
  EXPECT_NEAR(share(kStraight), 0.25 + 0.75 * 0.5 * 0.5, 0.02);
  EXPECT_NEAR(share(kDiffuse), 0.75 * 0.5 * 0.5 * 0.5, 0.02);
}

TEST(LumivistLegacy, ALabelCastsItsShadowOnlyFromWhereItIs) {
  TestShader label = plain(Vec3f(1));
  const TestTexture everywhere(Vec4f(0));
  label.set("maskingMode", 2).set<TextureHandle>("maskingTexture", everywhere);
  TestServices services;
  for (const float depth : {0.5f, -1.5f}) {
    ShadingContext context = hitAt(1);
    context.objectPosition.z = depth;
    label->transmission(services, context);
    // The bool becomes 0 or 1: full shadow at depth 0.5, full light at -1.5.
    EXPECT_EQ(context.transmission, Vec3f(depth < -1)) << depth;
  }
}

TEST(LumivistLegacy, ShadowsAndScatteringOfOddInput) {
  TestShader shader("LumivistLegacy");
  TestServices services;
  ShadingContext context = hitAt(1);
  shader->transmission(services, context);
  EXPECT_NEAR(context.transmission.x, 0.8f, 1e-6);
  context.frontSide = false;
  shader->transmission(services, context);
  EXPECT_EQ(context.transmission, Vec3f()) << "absorbed on the way";

  context = hitAt(1);
  // Perpendicular to the normal, so the cosine is zero and a division by it would not stay finite.
  context.sampleDirection = {1, 0, 0};  // along the surface
  shader->evaluateScattering(services, context);
  EXPECT_TRUE(std::isfinite(context.sampleValue.z));
}

}  // namespace
}  // namespace zbq
