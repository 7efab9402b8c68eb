/*
 * Runs shaders, found by name, on hand-made shading contexts and compares what they leave there:
 * colour, alpha, transmission or the wish to be passed through. TestServices stands in for the
 * renderer and supplies lights, shadows, openness and what lies behind. Settings stay on a
 * TestShader from one check to the next, so the checks within a test depend on their order.
 */
#include <gtest/gtest.h>

#include "shaders/TestHost.h"

// Lights, environments, and surfaces that belong to the surroundings.
namespace zbq {
namespace {

// Builds a unit direction whose dot product with the spot's axis is exactly the given cosine,
// which must lie between -1 and 1 for the root to exist.
ShadingContext lit(TestShader& light, TestServices& services, float distance, float cosine) {
  ShadingContext context;
  context.lightDistance = distance;
  context.spotAxis = {0, 0, -1};
  context.lightDirection = {std::sqrt(1 - cosine * cosine), 0, -cosine};
  static_cast<LightShader*>(light.base())->shade(services, context);
  return context;
}

TEST(Lights, FadeWithDistanceAndAngle) {
  TestServices services;
  // Three different channels show that a coloured shadow arrives unchanged.
  services.shadow = {1, 0.5f, 0};
  TestShader point("krPointLight"), spot("krSpotLight");
  for (TestShader* light : {&point, &spot})
    light->set("color", Vec3f(1)).set("range", 8.f).set("attenuationFactors", Vec3f(10, 1, 1));
  spot.set("cosPenumbra", 0.6f).set("cosUmbra", 0.8f);
  // The expected fade fits 1 - distance / 10: 0.5 at 5 and 0.2 at 8, while 8.01 is beyond the
  // range. The spot also multiplies by the cosine, and 0.7 lies halfway between penumbra and
  // umbra: 0.5 * 0.5 * 0.7 = 0.175. Below 0.6 nothing is left.
  const struct {
    TestShader& light;
    float distance, cosine, brightness;
  } cases[] = {
      {point, 5, 0.1f, 0.5f}, {point, 8, 1, 0.2f},   {point, 8.01f, 1, 0},
      {spot, 5, 1, 0.5f},     {spot, 5, 0.8f, 0.4f}, {spot, 5, 0.7f, 0.5f * 0.5f * 0.7f},
      {spot, 5, 0.59f, 0},
  };
  for (const auto& c : cases) {
    const ShadingContext context = lit(c.light, services, c.distance, c.cosine);
    EXPECT_NEAR(context.lightColor.x, c.brightness, 1e-5) << c.distance << ' ' << c.cosine;
    // Where no light arrives the transmission must stay at 1.
    EXPECT_EQ(context.lightTransmission, c.brightness > 0 ? services.shadow : Vec3f(1));
  }
  // Clears the counters, so that the zero below speaks for the next call alone.
  services.asked = {};
  point.set("castShadows", false);
  EXPECT_EQ(lit(point, services, 5, 1).lightTransmission, Vec3f(1));
  EXPECT_EQ(services.asked.shadowTransmission, 0);
}

// The raster position is three quarters across and one quarter down the image, which the backplate
// test relies on. The direction matters only to pictures looked up by the ray.
Vec4f seen(TestShader& environment, int rayKind, bool cameraPath = true,
           const Vec3f& direction = {1, 0, 0}) {
  TestServices services;
  ShadingContext context;
  context.rayKind = rayKind;
  context.cameraPath = cameraPath;
  context.rayDirection = direction;
  context.raster = {150, 25};
  context.imageSize[0] = 200;
  context.imageSize[1] = 100;
  static_cast<EnvironmentShader*>(environment.base())->shade(services, context);
  return context.color;
}

// Shows the coordinates of its lookups.
const TestTexture kCoordinates([](Vec3f at) { return Vec4f(at, 1); });

TEST(Environments, EachKindOfRaySeesItsOwnPicture) {
  TestShader plain("halcyon_Env_Default"), plate("halcyon_Env_Backplate");
  plain.set<TextureHandle>("reflectionLatlong", kCoordinates);
  plate.set<TextureHandle>("environmentSourceImage", kCoordinates);
  // The lookup for +x falls at (0.25, 0.5), and kCoordinates returns just that as a colour. Alpha
  // 0 tells the plain background from a picture.
  const Vec4f background(0, 0.5f, 0.7f, 0), black(0, 0, 0, 1), east(0.25f, 0.5f, 0, 1);

  EXPECT_EQ(seen(plain, kCamera), background);
  EXPECT_EQ(seen(plain, kContinued), background);
  // The same kind of ray changes sides once it no longer belongs to the camera's path.
  EXPECT_EQ(seen(plain, kContinued, false), east);
  EXPECT_EQ(seen(plain, kReflection), east);
  EXPECT_EQ(seen(plain, kShadow), background);
  EXPECT_EQ(seen(plain, kIndirect), black);
  // From now on only camera rays keep the plain colour; even shadow rays see the picture.
  plain.set("useBackgroundGeometry", true);
  EXPECT_EQ(seen(plain, kShadow), east);
  EXPECT_EQ(seen(plain, kCamera), background);

  // The backplate shows the same reflection but leaves its alpha at 0.
  EXPECT_EQ(seen(plate, kReflection), Vec4f(east.rgb(), 0));
  EXPECT_EQ(seen(plate, kCamera), background);
  // Without a light representation indirect rays get the background, not black.
  EXPECT_EQ(seen(plate, kIndirect), background);
  plate.set("u_hasLightRepresentation", true);
  EXPECT_EQ(seen(plate, kIndirect), black);

  for (TestShader* environment : {&plain, &plate}) {  // rays turn by the matrix: here x to y
    environment->set("globalIBLMatrix", Mat3f{{0, 1, 0, -1, 0, 0, 0, 0, 1}});
    // The quarter turn moves the lookup's first coordinate from 0.25 to 0.
    EXPECT_NEAR(seen(*environment, kReflection).x, 0, 1e-6f);
  }
}

TEST(Environments, ReflectionsAreAdjusted) {
  TestShader plain("halcyon_Env_Default");
  const TestTexture orange(Vec4f(1, 0.5f, 0, 1));
  // These weights make the luminance the mean of red and green, which keeps the sums below exact.
  plain.set<TextureHandle>("reflectionLatlong", orange)
      .set("IBLLuminanceFactors", Vec3f(0.5f, 0.5f, 0));
  plain.set("reflectIBLContrast", Vec2f(0.5f, 0.5f));  // (0.75, 0.5, 0.25)
  plain.set("reflectIBLGain", Vec3f(2, 1, 1));         // (1.5, 0.5, 0.25), luminance 1
  // Halfway between luminance 1 and the colour: (1 + 1.5) / 2 = 1.25, then 0.75 and 0.625.
  plain.set("reflectIBLSaturation", 0.5f);
  EXPECT_EQ(seen(plain, kReflection), Vec4f(1.25f, 0.75f, 0.625f, 1));
}

TEST(Environments, BackplatesFollowTheRaster) {
  TestShader plate("halcyon_Env_Backplate");
  // The scale turns raster units of a 200 by 100 viewport into coordinates from 0 to 1.
  plate.set<TextureHandle>("custom2DBackground", kCoordinates)
      .set<TextureHandle>("customCubeBackground", kCoordinates)
      .set<TextureHandle>("environmentSourceImage", kCoordinates)
      .set("viewport_size", Vec2f(200, 100))
      .set("uv_scale", Vec2f(1 / 200.f, 1 / 100.f));
  plate.set("backgroundMode", 2);  // a flat picture, upright: the raster counts from the top
  EXPECT_EQ(seen(plate, kCamera), Vec4f(0.75f, 0.75f, 0, 1));
  // Moves the lookup from 0.75 to 1.25, so the background with alpha 0 must appear.
  plate.set("uv_offset", Vec2f(0.5f, 0));  // beyond its edge
  EXPECT_EQ(seen(plate, kCamera), Vec4f(0, 0.5f, 0.7f, 0));

  // A camera of its own: to the right and up by a quarter of the window; down is -z of the frame.
  plate.set("uv_offset", Vec2f()).set("backgroundMode", 3).set("camerawindowsize", Vec2f(4, 4));
  // The raster gives (0.75, 0.25); with a window of 4 that is x = 0.5 * 0.5 * 4 = 1 and, flipped,
  // y = 1, at distance 1.
  const Vec3f direction = normalize({1, 1, 1});
  const Vec4f cube = seen(plate, kCamera);
  EXPECT_NEAR(length(cube.rgb() - Vec3f(direction.x, direction.z, -direction.y)), 0, 1e-6);
  // No mode has this number, so the warning yellow is expected.
  plate.set("backgroundMode", 7);
  EXPECT_EQ(seen(plate, kCamera), Vec4f(1, 1, 0, 1));
}

TEST(ShadowPlane, ShowsOnlyShadows) {
  TestShader plane("halcyon_Mtl_ShadowPlane");
  TestServices services;
  // White behind the plane makes the resulting colour equal to the share of light that remains.
  services.behind = Vec4f(1);
  services.addLight({0, 0, 1});
  // The slanted light loses a factor of √2 on the floor: 3√2 / √2 = 3, against 1 from the first.
  services.addLight({1, 0, 1}, Vec3f(3 * std::sqrt(2.f)));  // three times as much on the floor

  ShadingContext context = hitAt(1);
  plane->shade(services, context);
  EXPECT_TRUE(context.cutoutPassThrough) << "nothing darkens it";

  // A quarter of the light remains in full, and the blocked three quarters keep 0.3 of their
  // brightness: 0.475 in all.
  services.lights[1].transmission = Vec3f();  // three quarters of the light
  context = hitAt(1);
  plane->shade(services, context);
  EXPECT_FALSE(context.cutoutPassThrough);
  EXPECT_NEAR(context.color.x, 0.25f + 0.75f * 0.3f, 1e-6);
  EXPECT_NEAR(context.color.w, 1, 1e-6);

  // Half openness halves the result as well: 0.2375.
  services.open = Vec3f(0.5f);
  context = hitAt(1);
  plane.set("draw_mere_shadow", true);
  plane->shade(services, context);
  EXPECT_NEAR(context.color.x, (0.25f + 0.75f * 0.3f) * 0.5f, 1e-6);
  EXPECT_EQ(context.color.w, 1);
  // With nothing to darken, the shadow moves into alpha: 1 - 0.2375 = 0.7625.
  services.behind = Vec4f();
  plane->shade(services, context);
  EXPECT_NEAR(context.color.w, 1 - (0.25f + 0.75f * 0.3f) * 0.5f, 1e-6) << "a clear background";

  // Shadow rays pass in full. Occlusion rays are held back or let through depending on the normal
  // alone.
  const std::tuple<int, Vec3f, float> rays[] = {
      {kShadow, {0, 0, 1}, 1},
      {kOcclusion, {0, 0, 1}, 0},  // from what stands on it
      {kOcclusion, {1, 0, 0}, 1}};
  for (const auto& [kind, normal, share] : rays) {
    context.rayKind = kind;
    context.shadingNormal = normal;
    plane->transmission(services, context);
    EXPECT_EQ(context.transmission, Vec3f(share));
  }

  context = hitAt(1);
  // The second light is still blocked, so only this setting can make the plane vanish.
  plane.set("receiveShadow", 0.f);
  plane->shade(services, context);
  EXPECT_TRUE(context.cutoutPassThrough);
}

TEST(BackgroundGeometry, ShowsABackdropWithShadowsOnTheFloor) {
  TestShader dome("BackgroundGeometry");
  TestServices services;
  services.addLight({0, 0, 1});
  // The only light is fully blocked, which makes the floor as dark as it can get.
  services.lights[0].transmission = Vec3f();
  services.behind = {0, 0, 1, 1};
  // Returns -1 in all channels for a surface that lets the ray through, a value none of the
  // expected colours has.
  const auto look = [&](const Vec3f& normal, int rayKind = kCamera, bool front = true) {
    ShadingContext context = hitAt(1, front);
    context.shadingNormal = normal;
    context.rayKind = rayKind;
    dome->shade(services, context);
    return context.cutoutPassThrough ? Vec4f(-1) : context.color;
  };
  const Vec3f floor(0, 0, 1), wall(1, 0, 0);
  // The light runs along the wall and adds nothing to it, so its loss leaves no shadow there.
  EXPECT_EQ(look(wall), Vec4f(1));
  EXPECT_EQ(look(floor), Vec4f(0, 0, 0, 1));
  EXPECT_EQ(look(wall, kCamera, false), Vec4f(-1)) << "from outside";
  dome.set("draw_mere_shadow", true).set("shadowIntensity", 0.25f);
  EXPECT_EQ(look(wall), Vec4f(0, 0, 1, 1)) << "what lies behind";
  services.behind = Vec4f(1, 1, 1, 0);
  EXPECT_EQ(look(floor), Vec4f(0.75f, 0.75f, 0.75f, 0.25f)) << "a shadow to lay over a white page";
  services.behind = {0, 0, 1, 1};
  dome.set("draw_mere_shadow", false).set("shadowIntensity", 1.f);

  const TestTexture halfRed(Vec4f(1, 0, 0, 0.5f)), gone(Vec4f(1, 0, 0, 0.04f));
  dome.set("diffuseMode", 1).set<TextureHandle>("diffuseTexture", halfRed);
  // Half red over the blue behind it.
  EXPECT_EQ(look(wall), Vec4f(0.5f, 0, 0.5f, 1));
  dome.set("globalIBLSatValue", 0.f);
  // Red turns into its luminance 0.2125, of which half is 0.10625; the blue behind is not
  // desaturated and adds its 0.5.
  EXPECT_EQ(look(wall), Vec4f(0.10625f, 0.10625f, 0.60625f, 1)) << "grey";
  EXPECT_EQ(look(wall, kReflection), Vec4f(0, 0, 0, 1)) << "the other picture, which is missing";
  dome.set<TextureHandle>("diffuseTexture", gone);
  // Alpha 0.04 counts as a hole, not as a faint layer over what lies behind.
  EXPECT_EQ(look(wall), Vec4f(-1));

  // Rays of indirect light go through without counting it as a surface.
  ShadingContext context = hitAt(0.5f);
  dome->sampleScattering(services, context);
  EXPECT_EQ(context.sampleKind, kStraight);
  // Compared for exact equality: the direction must be passed on, not computed afresh.
  EXPECT_EQ(context.sampleDirection, context.rayDirection);
}

TEST(SimpleMaterials, ColourByFacing) {
  TestServices services;
  const auto look = [&](TestShader& shader, bool front) {
    ShadingContext context = hitAt(0.5f, front);
    shader->shade(services, context);
    return context.color.rgb();
  };
  TestShader normals("halcyon_Mtl_NormalsOnly");
  EXPECT_EQ(look(normals, true), Vec3f(0.025f, 0.025f, 0.4f));
  EXPECT_EQ(look(normals, false), Vec3f(0.5f, 0.5f, 0));
  normals.set("reverseNormal", true);
  // Reversing the normal gives the front the colour the back had.
  EXPECT_EQ(look(normals, true), Vec3f(0.5f, 0.5f, 0));

  TestShader solid("halcyon_Mtl_Solid");
  solid.set("patchState", 2);
  EXPECT_EQ(look(solid, false), Vec3f(0.425f));

  TestShader unlit("halcyon_Mtl_Unlit");
  EXPECT_EQ(look(unlit, true), Vec3f(1, 1, 0));
  ShadingContext reflected = hitAt(1);
  reflected.rayKind = kReflection;
  unlit->shade(services, reflected);
  EXPECT_TRUE(reflected.cutoutPassThrough);

  TestShader ambient("halcyon_Mtl_AmbientOnly");
  // Different channels show whether openness has an effect: at first it has none, then the result
  // is grey at the smallest of the three, 0.25.
  services.open = {0.5f, 0.25f, 1};
  EXPECT_EQ(look(ambient, true), Vec3f(1));
  ambient.set("showAmbientOnly", true).set("usingRaytracedAO", true);
  EXPECT_EQ(look(ambient, true), Vec3f(0.25f));
}

}  // namespace
}  // namespace zbq
