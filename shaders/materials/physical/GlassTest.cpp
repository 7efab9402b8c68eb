/*
 * Shades single hits on a glass body, a thin pane and a mirror, and compares the result with
 * numbers worked out by hand. The services are a stand that returns the colours set by the test
 * and records the direction and number of the rays asked for. Distinct colours for reflected,
 * refracted and background light show how much of each reaches the result. Settings stay on a
 * shader until changed, so later checks in a test build on earlier ones.
 */
#include <gtest/gtest.h>

#include "shaders/TestHost.h"

// Dielectric, Glazing and Mirror.
namespace zbq {
namespace {

// Takes the context by value, so a caller can shade the same hit again. The colour starts at -1,
// which no expectation here matches, to expose a shader that writes none.
Vec4f shaded(TestShader& shader, TestServices& services, ShadingContext context) {
  setVarying(context, shader, "tangent", Vec3f(1, 0, 0));
  context.color = Vec4f(-1);
  shader->shade(services, context);
  return context.color;
}

TEST(Dielectric, SharesLightBetweenReflectionAndRefraction) {
  TestShader glass("halcyon_Mtl_Dielectric");
  TestServices services;
  services.reflected = {1, 0, 0};
  services.refracted = {0, 1, 0, 1};
  // At normal incidence a tenth is reflected, in red, and the rest refracted, in green.
  EXPECT_EQ(shaded(glass, services, hitAt(1)), Vec4f(0.1f, 0.9f, 0, 1));

  // Entering bends the ray toward the normal, by Snell's law.
  shaded(glass, services, hitAt(0.6f));
  // A cosine of 0.6 means a sine of 0.8, which the index of 1.52 divides.
  EXPECT_NEAR(services.direction.x, 0.8f / 1.52f, 1e-6);

  // Leaving at this angle is impossible: everything is mirrored.
  ShadingContext inside = hitAt(0.6f, false);
  // From inside, the sine would be 0.8 * 1.52 = 1.216, beyond 1. The mirrored ray stays in the
  // glass and so brings back the refracted colour, green, not the reflected red.
  EXPECT_EQ(shaded(glass, services, inside), Vec4f(0, 1, 0, 1));
  EXPECT_NEAR(services.direction.z, 0.6f, 1e-6);
}

TEST(Dielectric, AbsorbsOverTheWayInside) {
  TestShader glass("halcyon_Mtl_Dielectric");
  TestServices services = TestServices::whiteFurnace();
  // Without reflection the result is the absorption alone. The three coefficients cover loss, no
  // change and a negative value that would brighten the light.
  glass.set("u_absorptionCoef", Vec3f(1, 0, -1)).set("u_reflectance", 0.f);
  ShadingContext inside = hitAt(1, false);  // one unit long
  EXPECT_EQ(shaded(glass, services, inside), Vec4f(1)) << "only with falloff";
  glass.set("u_falloffEnable", true);
  EXPECT_NEAR(shaded(glass, services, inside).x, 0.1f, 1e-6);
  EXPECT_EQ(shaded(glass, services, inside).z, 1) << "light never grows";

  // Shadow rays must lose as much as viewed light: a coefficient of 1 leaves a tenth after one
  // unit.
  glass->transmission(services, inside);
  EXPECT_NEAR(inside.transmission.x, 0.1f, 1e-6);
  ShadingContext outside = hitAt(1);
  // A hit from outside ends a way through air, so nothing is absorbed.
  glass->transmission(services, outside);
  EXPECT_EQ(outside.transmission, Vec3f(1));

  const TestTexture black(Vec4f(0, 0, 0, 1));
  glass.set("u_transmittanceMapEnable", true).set<TextureHandle>("u_transmittanceMap", black);
  EXPECT_NEAR(maxComponent(shaded(glass, services, inside).rgb()), 0, 1e-6);
}

TEST(Dielectric, HeightMapsTiltTheRefraction) {
  TestShader glass("halcyon_Mtl_Dielectric");
  TestServices services;
  // The height rises along x only, hence the exact zero expected in y.
  const TestTexture ramp([](Vec3f at) { return Vec4f(10 * at.x, 0, 0, 1); });
  glass.set("u_normal0MapEnable", true).set<TextureHandle>("u_normal0Map", ramp);
  glass.set("u_normal0Amount", 1.f);
  shaded(glass, services, hitAt(1));
  EXPECT_GT(services.direction.x, 0.005f) << "toward the higher side, the thicker glass";
  EXPECT_EQ(services.direction.y, 0);

  // The first map goes off so that the tilt can only come from the procedural one, whose exact
  // direction is left open.
  glass.set("u_normal0MapEnable", false).set("u_procedureMapEnable", 1);
  glass.set("u_procedureMapAmount", 0.5f);
  shaded(glass, services, hitAt(1));
  EXPECT_NEAR(length(services.direction), 1, 1e-5);
  EXPECT_NE(services.direction, Vec3f(0, 0, -1));
}

TEST(Glazing, LetsLightStraightThrough) {
  TestShader pane("halcyon_Mtl_Glazing");
  TestServices services;
  services.behind = {0, 1, 0, 0};
  services.reflected = {1, 0, 0};
  pane.set("u_reflectance", 0.5f);
  // At this angle half of the reflectance of 0.5 counts, giving 0.25 red and 0.75 green. The
  // background has alpha 0, so only the reflected quarter is opaque.
  EXPECT_EQ(shaded(pane, services, hitAt(0.5f)), Vec4f(0.25f, 0.75f, 0, 0.25f));
  EXPECT_EQ(services.direction, hitAt(0.5f).rayDirection);

  const TestTexture grey(Vec4f(0.25f));
  pane.set("u_transmittanceMapEnable", true).set<TextureHandle>("u_transmittanceMap", grey);
  pane.set("u_level", 2.f);  // halves the reflectance; the square root of the map
  // The reflected share falls from 0.25 to 0.125, and the root of 0.25 dims the remaining 0.875 by
  // half.
  EXPECT_EQ(shaded(pane, services, hitAt(0.5f)).y, 0.875f * 0.5f);

  // Neither level has a usable root, and a reflectance of 3 exceeds all the light; the result must
  // still be exactly zero, not negative or NaN.
  for (const float level : {0.f, -1.f}) {
    pane.set("u_level", level).set("u_reflectance", 3.f);
    ShadingContext context = hitAt(0.5f);
    pane->transmission(services, context);
    EXPECT_EQ(context.transmission, Vec3f()) << "never below black";
  }
}

TEST(Mirror, ReflectsWhatTheMaskLeaves) {
  TestShader mirror("halcyon_Mtl_Mirror");
  TestServices services;
  services.reflected = Vec3f(1);
  services.behind = {0, 0, 1, 0.25f};
  mirror.set("u_tintColor", Vec3f(1, 0.5f, 0));
  EXPECT_EQ(shaded(mirror, services, hitAt(0.5f)), Vec4f(1, 0.5f, 0, 1));
  // Without a mask no ray is spent on the background.
  EXPECT_EQ(services.asked.traceBehind, 0);
  mirror.set("maskingColor", Vec3f(0.5f));
  // Half tinted mirror and half blue background; alpha is 1 - 0.5 * (1 - 0.25) = 0.625.
  EXPECT_EQ(shaded(mirror, services, hitAt(0.5f)), Vec4f(0.5f, 0.25f, 0.5f, 0.625f));
  mirror.set("u_commonTintEnable", true).set("u_commonTintColor", Vec4f(0, 1, 1, 1));
  // The common tint multiplies the first one: green stays at 0.5 * 1 before the mask halves it.
  EXPECT_EQ(shaded(mirror, services, hitAt(0.5f)), Vec4f(0, 0.25f, 0.5f, 0.625f));
}

struct MaskCase {
  const char* name;
  int mode;
  Vec3f point, normal;
  Vec3f expected;  // the texture's coordinates; -1 where nothing is left
};

TEST(Masking, EachModeLaysTheTextureOnInItsWay) {
  TestShader mirror("halcyon_Mtl_Mirror");
  TestServices services;
  services.behind = Vec4f(1);
  // The mask is the coordinate itself. Over a black reflection and a white background it comes out
  // unchanged as the colour.
  const TestTexture coordinates([](Vec3f at) { return Vec4f(at, 0); });
  mirror.set<TextureHandle>("maskingTexture", coordinates).set("maskingAngularRepeat", 2.f);
  const Vec3f gone(-1);
  // The box normals are ties on purpose: x wins over y and y over z, but z wins when all three are
  // equal. The planar pair shows that a height of exactly 1 still counts as inside.
  const MaskCase cases[] = {
      {"none", -1, {}, {}, {}},
      {"unknown", 6, {}, {}, {}},
      {"uv", 1, {}, {}, {0.25f, 0.5f, 0}},
      {"planar", 2, {0.1f, 0.2f, 1}, {}, {0.1f, 0.2f, 0}},
      {"planar, too high", 2, {0.1f, 0.2f, 1.001f}, {}, gone},
      {"box along x", 3, {0.1f, 0.2f, 0.3f}, {-1, 1, 0.5f}, {0.3f, 0.2f, 0}},
      {"box along y", 3, {0.1f, 0.2f, 0.3f}, {0, 1, 1}, {0.1f, 0.3f, 0}},
      {"box along z", 3, {0.1f, 0.2f, 0.3f}, {1, 1, 1}, {0.1f, 0.2f, 0}},
      {"cylinder", 4, {0.5f, 1, 0.3f}, {}, {1, 0.3f, 0}},
      {"panorama", 5, {0.5f, 1, 1}, {}, {0, 0.75f, 0}},
  };
  for (const MaskCase& c : cases) {
    mirror.set("maskingMode", c.mode);
    ShadingContext context = hitAt(1);
    context.objectPosition = c.point;
    context.objectNormal = c.normal;
    setVarying(context, mirror, "uv", Vec2f(0.25f, 0.5f));
    mirror->shade(services, context);
    const Vec3f seen = context.cutoutPassThrough ? gone : context.color.rgb();
    EXPECT_NEAR(length(seen - c.expected), 0, 1e-6) << c.name;
  }
}

TEST(Clipping, PlanesCutTheScene) {
  TestShader mirror("halcyon_Mtl_Mirror");
  TestServices services;
  // Keeps what lies above z = 1 and beyond x = -2.
  const Vec4f texels[] = {{2, 0, 0, 0}, {0, 0, 1, -1}, {1, 0, 0, 2}};
  // The first texel holds the number of planes, the others a normal and an offset each. The min
  // keeps a coordinate of 1 from reading past the end.
  const TestTexture planes(
      [&](Vec3f at) { return texels[std::min(2, static_cast<int>(at.x * 3))]; });
  mirror.set<TextureHandle>("u_globalClippingMap", planes).set("u_globalClippingMapEnable", true);
  const auto clipped = [&](const Vec3f& point) {
    ShadingContext context = hitAt(1);
    context.position = point;
    mirror->evaluateScattering(services, context);
    return context.cutoutPassThrough;
  };
  EXPECT_FALSE(clipped({0, 0, 1.1f}));
  // A point on the plane gives 1 - 1 = 0 and is cut too.
  EXPECT_TRUE(clipped({0, 0, 1}));
  EXPECT_TRUE(clipped({-3, 0, 2}));
  // Read as a count this is far too large to loop over, while as a plane it keeps the origin, so
  // no plane ends the search early.
  const TestTexture nonsense(Vec4f(1e30f, 0, 0, 1));
  mirror.set<TextureHandle>("u_globalClippingMap", nonsense);
  EXPECT_FALSE(clipped({0, 0, 0})) << "and comes to an end";
}

}  // namespace
}  // namespace zbq
