/*
 * Renders small scenes through the shader library and compares pixels with values worked out by
 * hand, from energy limits and cosine falloff to absorption in solids, cuts and caught shadows. A
 * Material row names a shader and its parameters; create turns it into a handle, which goes into a
 * TestScene together with a mesh. The rendered Vec4f pixels are then checked, in many cases the
 * single pixel of a 1 x 1 picture. whiteMaterials and absorbingSolids are shared between tests and
 * partly read by index, so the order of their rows matters.
 */
#include <gtest/gtest.h>

#include "zbq/TestScene.h"
#include "zbq/texture.h"

// The library as the ray tracer loads it, in whole pictures.
namespace zbq {
namespace {

// Parameter names with their values, sorted by the setter they need; a flag is listed only to be
// switched on. The names are borrowed C strings and have to outlive the row, which literals do.
struct Material {
  const char *name, *shader;
  std::vector<std::pair<const char*, Vec3f>> colors;
  std::vector<std::pair<const char*, float>> numbers;
  std::vector<const char*> flags;
};

// By their parameters none of these gives back more than it gets.
const std::vector<Material>& whiteMaterials() {
  const Vec3f white(1);
  // Built on the first call and handed out by reference. Other tests take row 0, the matt one, as
  // their plain white surface, so new rows belong after it.
  static const std::vector<Material> materials = {
      {"matt", "halcyon_Mtl_Ward", {{"u_diffuseColor", white}}, {{"u_brdf90Reflectivity", 0}}, {}},
      {"glossy",
       "halcyon_Mtl_Ward",
       {{"u_diffuseColor", white}},
       {{"u_brdf00Reflectivity", 0.3f}, {"u_brdfCurvePower", 5}, {"u_roughValue", 0.3f}},
       {}},
      {"node graph",
       "halcyon_Mtl_Ward_ccb3a2e6",
       {},
       {{"u_brdf00Reflectivity", 0.3f}, {"u_brdfCurvePower", 5}, {"u_roughValue", 0.3f}},
       {}},
      {"clear",
       "halcyon_Mtl_Ward",
       {{"u_diffuseColor", white}},
       {{"u_brdf90Reflectivity", 0.1f}, {"u_transparencyValue", 0.7f}},
       {"u_transparency"}},
      {"glass", "halcyon_Mtl_Dielectric", {}, {}, {}},
      {"frosted glass", "halcyon_Mtl_Dielectric", {}, {{"u_glossyValue", 0.2f}}, {}},
      {"pane", "halcyon_Mtl_Glazing", {}, {{"u_reflectance", 0.6f}}, {}},
      {"mirror", "halcyon_Mtl_Mirror", {{"u_tintColor", white}}, {}, {}},
      {"metal",
       "halcyon_Mtl_Metal",
       {{"u_diffuseColor", white}},
       {{"u_roughValue", 0.2f}, {"u_brdf00Reflectivity", 0.8f}, {"u_brdfCurvePower", 5}},
       {}},
      {"paint",
       "halcyon_Mtl_MetallicPaint",
       {},
       {{"u_baseCurvePower", 5}, {"u_baseRoughValue", 0.3f}},
       {"u_topcoatEnable"}},
      {"classic",
       "LumivistLegacy",
       {{"diffuseColor", white},
        {"transparencyColor", Vec3f(0.2f)},
        {"reflectivityColor", Vec3f(0.4f)},
        {"specular2Color", Vec3f()}},
       {{"reflectAbsorb", 0.1f}},
       {}},
  };
  return materials;
}

// Each colour, number and flag has to be taken with a result of 0, or the running test fails.
// Parameters that a row leaves out keep the shader's defaults, which matters for LumivistLegacy:
// it starts 0.8 transparent and with a grey clear coat.
ShaderHandle create(const Material& material) {
  ShaderHandle shader = Device().createShader(material.shader, "brixShaders64");
  Edit edit(shader);
  for (const auto& [name, color] : material.colors) EXPECT_EQ(edit->setUniform3f(name, color), 0);
  for (const auto& [name, value] : material.numbers) EXPECT_EQ(edit->setUniform1f(name, value), 0);
  for (const char* name : material.flags) EXPECT_EQ(edit->setUniform1b(name, true), 0);
  // LumivistLegacy starts at -1, where its diffuseLight returns before it adds ambient or indirect
  // light. The result is not checked, because rows of other shaders come through here too.
  edit->setUniform1i("IBLDiffMode", 0);  // of the classic material: from the surroundings
  return shader;
}

TEST(Traced, NothingShinesInWhiteSurroundings) {
  for (const Material& material : whiteMaterials()) {
    SCOPED_TRACE(material.name);
    TestScene s;
    // With a sky of 1 a surface that returns no more than it gets cannot show a mean above 1.
    s.setSky(Vec3f(1), Vec3f(1));
    Edit(s.source.environment)->setUniform1b("u_hasLightRepresentation", true);
    const ShaderHandle shader = create(material);
    ASSERT_TRUE(shader.valid());
    // Two balls on a floor light and mirror each other.
    s.add(sphere(1), {shader});
    // The second ball touches the first at x = 1, and both rest on the floor at z = -1, so light
    // goes back and forth between the three.
    s.add(sphere(1), {shader}, moved(2, 0, 0));
    s.add(square(4), {shader}, moved(0, 0, -1));
    for (const Vec4f& c : s.render(fromAbove(12, 3), 32)) {
      EXPECT_LT(maxComponent(c.rgb()), 1.07f);  // a few of 32 samples above the mean
      // The lower bound catches a material that renders black, which would pass the upper one.
      EXPECT_GT(minComponent(c.rgb()), 0.1f);
    }
  }
}

// Grey walls, as high as half their width, around a floor under a white sky. The middle of the
// floor gets 0.555 from the sky and 0.074 by way of one wall.
TEST(Traced, WallsHandOnTheLightOfTheSky) {
  const Vec3f grey(0.5f);
  // The classic row blacks out transparency and clear coat because their defaults are not black;
  // its reflectivity is black already, so the diffuse layer is left alone.
  const Material materials[] = {
      {"ward", "halcyon_Mtl_Ward", {{"u_diffuseColor", grey}}, {{"u_brdf90Reflectivity", 0}}, {}},
      {"metal", "halcyon_Mtl_Metal", {{"u_diffuseColor", grey}}, {}, {}},
      {"classic",
       "LumivistLegacy",
       {{"diffuseColor", grey}, {"transparencyColor", {}}, {"specular2Color", {}}},
       {},
       {}},
  };
  for (const Material& material : materials) {
    TestScene s;
    s.setSky(Vec3f(1), Vec3f(1));
    Edit(s.source.environment)->setUniform1b("u_hasLightRepresentation", true);
    const ShaderHandle shader = create(material);
    Edit(shader)->setUniform1b("NacreneAODisable", true);
    s.add(square(1), {shader});
    // Each matrix holds the images of the local x, y and z axes and then the position. For side =
    // 1 the first sends x to y, y to -z and z to -x and moves the square to x = 1, where it stands
    // upright and faces inward. The signs change with side to keep the frames right-handed. Half
    // of each wall lies below the floor, which leaves a height of half the width.
    for (const float side : {-1.f, 1.f}) {
      s.add(square(1), {shader}, {{0, 1, 0, 0, 0, 0, -side, 0, -side, 0, 0, 0, side, 0, 0, 1}});
      s.add(square(1), {shader}, {{1, 0, 0, 0, 0, 0, side, 0, 0, -side, 0, 0, 0, side, 0, 1}});
    }
    float sum = 0;
    // The mean of 8 x 8 pixels close to the middle of the floor.
    for (const Vec4f& c : s.render(fromAbove(8, 0.05f), 200)) sum += c.x / 64;
    // 0.5 * 0.629 = 0.3145. The walls contribute 0.037 of it, well over the tolerance, so a
    // picture without their light fails.
    EXPECT_NEAR(sum, 0.5f * (0.555f + 0.074f), 0.01f) << material.name;
  }
}

TEST(Traced, WhiteSurfacesDarkenAsTheyTurnFromALamp) {
  const Vec3f white(1);
  const Material materials[] = {
      {"ward", "halcyon_Mtl_Ward", {{"u_diffuseColor", white}}, {{"u_brdf90Reflectivity", 0}}, {}},
      {"metal", "halcyon_Mtl_Metal", {{"u_diffuseColor", white}}, {}, {}},
      {"paint", "halcyon_Mtl_MetallicPaint", {}, {{"u_base90Reflectivity", 0}}, {}},
      {"classic",
       "LumivistLegacy",
       {{"diffuseColor", white}, {"transparencyColor", {}}, {"specular2Color", {}}},
       {},
       {}},
  };
  for (const Material& material : materials)
    for (const float degrees : {0.f, 45.f, 70.f}) {
      const float angle = degrees * 0.0174533f;
      TestScene s;
      s.setSky({}, {});
      s.add(square(5), {create(material)});
      // From 1000 away the direction to the lamp hardly changes across the pixel, so one sample is
      // enough. Expected are the bare cosines 1, 0.7071 and 0.3420: neither the distance nor a
      // factor of pi may enter.
      s.addLamp({1000 * std::sin(angle), 0, 1000 * std::cos(angle)});
      EXPECT_NEAR(s.render(fromAbove(1, 0.01f), 1)[0].x, std::cos(angle), 1e-4)
          << material.name << ' ' << degrees;
    }
}

TEST(Traced, ClosedGlassLetsLightThrough) {
  TestScene s;
  s.setSky({}, {});
  const ShaderHandle floor = create(whiteMaterials()[0]);
  s.add(square(5), {floor}, moved(0, 0, -2));
  s.add(sphere(1), {create({"", "halcyon_Mtl_Dielectric", {}, {}, {}})});
  s.addLamp({3, 0, 5});  // aside, where the ball shows no highlight
  // The floor below, lit and seen through the ball: light and view lose a tenth at each surface.
  const float seen = s.render(fromAbove(1, 0.01f), 4)[0].x;
  // At the middle of the floor the lamp stands at a cosine of 7 / 7.62 = 0.92, and the way to it
  // passes 0.79 from the ball's centre, so the light crosses the ball too. Four surfaces leave
  // 0.9^4 = 0.656, which makes about 0.60.
  EXPECT_GT(seen, 0.5f);
  EXPECT_LT(seen, 0.8f);
}

// Of a prism whose lower sides throw everything back, of a flat sheet, and of that before a mirror.
// Without a picture of the surroundings mirrors show black, but cut stones the background.
TEST(Traced, WhereGlassReflectsTotallyItShowsTheSurroundingsAsAMirrorDoes) {
  // A single red pixel gives red whatever the direction of the lookup, so the expected colour does
  // not depend on where a ray leaves the glass.
  const auto picture = std::make_shared<krPicture::Picture>(
      krPicture::Picture{1, 1, false, false, {255, 0, 0, 255}, {}});
  const auto red = std::make_shared<const Texture>(picture, TextureSettings());
  const Vec4f background(0, 0.5f, 0.7f, 0), black(0, 0, 0, 1), surroundings(1, 0, 0, 1);
  const struct {
    const char* name;
    float depth;
    bool hasMirror;
    // What is expected without and with a picture in reflectionLatlong. The flat sheet shows the
    // background both times: what is seen straight through it is not replaced by the picture.
    Vec4f alone, surrounded;
  } cases[] = {{"prism", 1, false, background, surroundings},
               {"sheet", 0.01f, false, background, background},
               {"sheet before a mirror", 0.01f, true, black, surroundings}};
  for (const auto& c : cases)
    for (const bool isSurrounded : {false, true}) {
      TestScene s;
      s.source.environment = Device().createShader("halcyon_Env_Default", "brixShaders64");
      if (isSurrounded)
        Edit(s.source.environment)->setUniformTexture2D("reflectionLatlong", red->handle());
      // A depth of 1 under a half width of 1 slopes the lower sides at 45 degrees, steep enough
      // for total reflection of a ray from above. At 0.01 they are almost level and let it out.
      const float z = -c.depth;
      s.add(
          meshOf(
              {.positions = {{-1, -2, 0}, {1, -2, 0}, {1, 2, 0}, {-1, 2, 0}, {0, -2, z}, {0, 2, z}},
               .normals = {},
               .uv = {},
               .indices = {0, 1, 2, 0, 2, 3, 1, 4, 5, 1, 5, 2, 4, 0, 3, 4, 3, 5}}),
          {create({"", "halcyon_Mtl_Dielectric", {}, {{"u_reflectance", 0}}, {}})});
      if (c.hasMirror) s.add(square(3), {s.shader("PerfectMirror")}, moved(0, 0, -1));
      // The first of 2 x 2 pixels lies beside the ridge at x = 0, where the lower sides meet; a
      // single pixel would look right at it.
      const Vec4f seen = s.render(fromAbove(2, 0.5f), 1)[0];
      const Vec4f& expected = isSurrounded ? c.surrounded : c.alone;
      EXPECT_EQ(seen.rgb(), expected.rgb()) << c.name << ' ' << isSurrounded;
      EXPECT_EQ(seen.w, expected.w) << c.name << ' ' << isSurrounded;
    }
}

// Of red they take nothing, of green and blue over each unit of length a half and a whole decade.
const std::vector<Material>& absorbingSolids() {
  // Both rows describe the same absorption in different units. Water takes powers of ten, glass
  // natural exponents: 1.151293 is half of ln 10, and exp(-1.151293) = 0.316 = 10^-0.5. Water is
  // given an index of 1 and no reflectance, and the glass has an index of 1 and black reflectivity
  // by default, so surfaces neither bend the ray nor take light. Tests pick water as 0 and glass
  // as 1.
  static const std::vector<Material> solids = {{"water",
                                                "halcyon_Mtl_Dielectric",
                                                {{"u_absorptionCoef", {0, 0.5f, 1}}},
                                                {{"u_ior", 1}, {"u_reflectance", 0}},
                                                {"u_falloffEnable"}},
                                               {"glass",
                                                "LumivistLegacy",
                                                {{"absorbanceRGB", {0, 1.151293f, 2.302585f}},
                                                 {"transparencyColor", Vec3f(1)},
                                                 {"specular2Color", {}}},
                                                {},
                                                {}}};
  return solids;
}

// `depth` is the length of the way inside the solid: 1 leaves (1, 0.316, 0.1) and 0 leaves white.
// This holds only where the light behind the solid is 1 in each channel.
void expectLeftAfter(float depth, const Vec4f& seen) {
  EXPECT_NEAR(seen.x, 1, 0.01f);
  EXPECT_NEAR(seen.y, std::pow(10, -0.5f * depth), 0.01f);
  EXPECT_NEAR(seen.z, std::pow(10, -depth), 0.01f);
}

// A body of water or glass that reaches 1 deep into a shining floor, whole and cut open, and a
// sheet of it above one.
TEST(Traced, WhatEndsAWayInsideASolidHasLostAsMuchAsWhatLeavesIt) {
  const Vec3f z(0, 0, 1);
  const struct {
    const char* name;
    float depth;
    bool isSheet = false;
    // A cut takes away what lies on the positive side of its three planes through one point. The
    // same normal three times makes a half space, here what is above z = 0.4, so 0.4 of the ball
    // remains over the floor.
    std::vector<Cut> cuts = {};
  } cases[] = {{"whole", 1},
               {"cut open", 0.4f, false, {{{0, 0, 0.4f}, {z, z, z}}}},
               {"sheet", 0, true},
               {"taken sheet", 0, true, {{{0, 0, 0.4f}, {z, z, z}}}}};
  for (const Material& solid : absorbingSolids())
    for (const auto& c : cases) {
      SCOPED_TRACE(testing::Message() << solid.name << ' ' << c.name);
      TestScene s;
      s.setSky({}, {});
      // With selfIlluminance the floor returns its white diffuse colour under a black sky, so what
      // a pixel lacks was absorbed on the way.
      s.add(
          square(5),
          {create({"",
                   "LumivistLegacy",
                   {{"diffuseColor", Vec3f(1)}, {"transparencyColor", {}}, {"specular2Color", {}}},
                   {},
                   {"selfIlluminance"}})});
      // The ball's centre lies on the floor, so the view from above passes through 1 of solid. The
      // sheet hangs 1 above the floor but encloses nothing, and the stretch below it must not
      // count as solid.
      EntityHandle body = c.isSheet ? s.add(square(1), {create(solid)}, moved(0, 0, 1))
                                    : s.add(sphere(1), {create(solid)});
      Entity::Data data = body->data();
      data.cuts = c.cuts;
      Edit(body)->set(data);
      expectLeftAfter(c.depth, s.render(fromAbove(1, 0.01f), 1)[0]);
    }
}

// A closed box, 6 wide, between two heights, with corners 0 to 3 at the bottom and 4 to 7 above
// them. The triangles run counter-clockwise as seen from outside, the bottom included.
std::shared_ptr<const Mesh> plate(float bottom, float top) {
  MeshBuffers b;
  for (const float z : {bottom, top})
    for (const auto& [x, y] : {std::pair(-3.f, -3.f), {3, -3}, {3, 3}, {-3, 3}})
      b.positions.emplace_back(x, y, z);
  b.indices = {0, 2, 1, 0, 3, 2, 4, 5, 6, 4, 6, 7, 0, 1, 5, 0, 5, 4,
               1, 2, 6, 1, 6, 5, 2, 3, 7, 2, 7, 6, 3, 0, 4, 3, 4, 7};
  return meshOf(std::move(b));
}

// Seen from above, and by its shadow alone.
TEST(Traced, PlatesThatTouchTakeAsMuchLightAsOneOfTheirThickness) {
  for (const bool isSeen : {true, false}) {
    const auto pictureThrough = [&](const std::vector<float>& heights) {
      TestScene s;
      s.setSky({}, {});
      s.add(square(9), {create(whiteMaterials()[0])}, moved(0, 0, -1));
      s.addLamp({2, 3, 9}, Vec3f(2));
      // Each plate starts at the very height where the last one ends, so the faces between them
      // coincide.
      for (std::size_t i = 1; i < heights.size(); ++i) {
        EntityHandle entity =
            s.add(plate(heights[i - 1], heights[i]), {create(absorbingSolids()[1])});
        Entity::Data data = entity->data();
        // Without this bit the plates drop out of the direct view, and the picture shows only
        // their shadow on the floor.
        if (!isSeen) data.visibility &= ~Entity::kToCamera;
        Edit(entity)->set(data);
      }
      return s.render(fromEye({1, -2, 9}, {0, 0, -1}, 0.1f, 32, 32), 4);
    };
    // One plate of 0.6 against 0.2 + 0.1 + 0.3. Absorption multiplies, so both should leave the
    // same, straight down 10^-0.3 = 0.50 of green and 10^-0.6 = 0.25 of blue. A stretch lost or
    // counted twice at a shared face would show as a difference.
    const auto whole = pictureThrough({0.1f, 0.7f});
    const auto divided = pictureThrough({0.1f, 0.3f, 0.4f, 0.7f});
    for (std::size_t i = 0; i < whole.size(); ++i)
      ASSERT_LT(maxComponent(abs(whole[i].rgb() - divided[i].rgb())), 0.01f) << isSeen << ' ' << i;
  }
}

// A ball before a white sky, seen from near and far.
TEST(Traced, SolidsTakeLightOnlyWhereTheyAre) {
  const Vec3f x(1, 0, 0), y(0, 1, 0), z(0, 0, 1);
  struct {
    const char* name;
    // The solid left along the axis of a ball of radius 1. "notched" loses the corner beyond
    // (-0.5, -0.5, 0.2) and keeps -1 to 0.2, which is 1.2. "notched amid" loses the wedge where
    // 0.3 + z and 0.3 - z are both positive and keeps 2 - 0.6 = 1.4. "slice" keeps -0.3 to 0.2. Of
    // two cuts in one direction the deeper counts: 1 - 0.3 = 0.7.
    float depth;
    Entity::Sides sides = Entity::kBothSides;
    std::vector<Cut> cuts = {};
  } const cases[] = {
      {"whole", 2},
      {"open", 2, Entity::kInnerSide},
      {"half", 1, Entity::kBothSides, {{{}, {z, z, z}}}},
      {"notched", 1.2f, Entity::kBothSides, {{{-0.5f, -0.5f, 0.2f}, {x, y, z}}}},
      {"half from behind", 1, Entity::kBothSides, {{{}, {-z, -z, -z}}}},
      {"notched amid", 1.4f, Entity::kBothSides, {{{-0.3f, -0.5f, 0}, {x + z, x - z, y}}}},
      {"slice",
       0.5f,
       Entity::kBothSides,
       {{{0, 0, 0.2f}, {z, z, z}}, {{0, 0, -0.3f}, {-z, -z, -z}}}},
      {"cut twice", 0.7f, Entity::kBothSides, {{{}, {z, z, z}}, {{0, 0, -0.3f}, {z, z, z}}}},
  };
  for (const Material& solid : absorbingSolids())
    for (const auto& c : cases)
      for (const float height : {8.f, -80.f}) {
        SCOPED_TRACE(testing::Message() << solid.name << ' ' << c.name << ' ' << height);
        TestScene s;
        s.setSky(Vec3f(1), Vec3f(1));
        EntityHandle ball = s.add(sphere(1), {create(solid)}, moved(0, 0, height));
        Entity::Data data = ball->data();
        data.sides = c.sides;
        data.cuts = c.cuts;
        // Cuts are placed in the world and not relative to the entity, so they have to move with
        // the ball. Only the copy in `data` changes; c.cuts stays as it is for the next height.
        for (Cut& cut : data.cuts) cut.from.z += height;
        Edit(ball)->set(data);
        expectLeftAfter(c.depth, s.render(fromAbove(1, 0.01f), 1)[0]);
      }
}

// Turned about z, with the outside on the right of an outline of radii and heights.
std::shared_ptr<const Mesh> turned(const std::vector<Vec2f>& outline, std::uint32_t segments) {
  // Each edge of the outline gets vertices of its own, so normals run smoothly around z but break
  // at the outline's corners. Neighbouring points have to differ, or there is no direction to
  // normalize.
  MeshBuffers b;
  for (std::size_t i = 0; i + 1 < outline.size(); ++i)
    for (std::uint32_t j = 0; j <= segments; ++j) {
      const float around = 2 * std::numbers::pi_v<float> * j / segments;
      const Vec3f aside(std::cos(around), std::sin(around), 0);
      const Vec2f along = outline[i + 1] - outline[i];
      const std::uint32_t first = b.positions.size();
      for (const Vec2f& end : {outline[i], outline[i + 1]}) {
        b.positions.push_back(aside * end.x + Vec3f(0, 0, end.y));
        // An edge (dr, dz) turned to its right is (dz, -dr): a wall from (1, 1) down to (1, 0)
        // gets (-1, 0), toward the axis.
        b.normals.push_back(normalize(aside * along.y - Vec3f(0, 0, along.x)));
      }
      // Corners 0 and 1 are the ends of the edge at this angle, 2 and 3 those at the next. The
      // last column repeats the first position and starts no quad, since first + 2 would no longer
      // belong to this edge.
      if (j < segments)
        for (const std::uint32_t corner : {0, 2, 3, 0, 3, 1}) b.indices.push_back(first + corner);
    }
  return meshOf(std::move(b));
}

// Seen through water that fills it exactly, a basin looks as through water that reaches into its
// wall: from above and in the water, whole and cut open, however the two meshes miss each other.
TEST(Traced, WaterWetsItsBasin) {
  // Used three times in one cut, this takes off whatever lies in front of y = -0.3, of the wall
  // and the water alike.
  const Vec3f toEye(0, -1, 0);
  const struct {
    const char* name;
    std::uint32_t segments;
    Vec3f eye;
    std::vector<Cut> cuts = {};
  } cases[] = {{"the same corners", 24, {0, -2, 4}},
               {"other corners", 17, {0, -2, 4}},
               {"cut open", 17, {0, -2, 4}, {{{0, -0.3f, 0}, {toEye, toEye, toEye}}}},
               {"in the water", 17, {0, -0.5f, 0.6f}}};
  const auto pictureOf = [](const auto& c, float reach) {
    TestScene s;
    s.setSky({0, 0, 1}, {1, 0, 0});
    s.addLamp({0.3f, 0.2f, 5});
    ShaderHandle wall = s.shader("Matte"), water = create(absorbingSolids()[0]);
    Edit(wall)->setUniform1f("ambient", 1);
    // Replaces the index of 1 from absorbingSolids, so here the water bends the view.
    Edit(water)->setUniform1f("u_ior", 1.33f);
    Edit(water)->setUniform1i("u_procedureMapEnable", 2);
    // The middles of the water's 17 chords lie at cos(pi / 17) = 0.983 of its radius, those of the
    // wall's 24 at 0.991, so at equal radius the meshes cross and leave gaps. A reach of 0.03
    // closes them: 1.03 * 0.983 = 1.012 is beyond the wall's radius.
    const float r = 1 + reach;
    for (const EntityHandle& part :
         {s.add(turned({{3, 1}, {1, 1}, {1, 0}, {0, 0}}, 24), {wall}),
          s.add(turned({{0, -reach}, {r, -reach}, {r, 0.9f}, {0, 0.9f}}, c.segments), {water})}) {
      Entity::Data data = part->data();
      data.cuts = c.cuts;
      Edit(part)->set(data);
    }
    return s.render(fromEye(c.eye, {0, 0, 0.5f}, 0.3f, 48, 48), 4);
  };
  for (const auto& c : cases) {
    const auto touching = pictureOf(c, 0), inside = pictureOf(c, 0.03f);
    // The mean over the pixels of the largest channel difference, so single pixels along an edge
    // may differ by more than the limit.
    float difference = 0;
    for (std::size_t i = 0; i < inside.size(); ++i)
      difference += maxComponent(abs(touching[i].rgb() - inside[i].rgb())) / inside.size();
    EXPECT_LT(difference, 3e-3f) << c.name;
  }
}

TEST(Traced, AFloorAndAWallThatCatchShadowsThrowNoneOnEachOther) {
  TestScene s;
  s.source.environment = Device().createShader("halcyon_Env_Default", "brixShaders64");
  Edit(s.source.environment)->setUniform3f("backgroundColor", Vec3f(1));
  const ShaderHandle catcher = create({"", "halcyon_Mtl_ShadowPlane", {}, {}, {}});
  s.add(square(5), {catcher});
  s.add(square(5), {catcher}, {{0, 1, 0, 0, 0, 0, 1, 0, 1, 0, 0, 0, -1, 0, 0, 1}});  // at x = -1
  // The wall stands between the lamp and the floor: the way from the lamp to the origin crosses it
  // at z = 1. If it blocked light, the floor would darken.
  s.addLamp({-3, 0, 3});
  // Starts at 1, the white of the background, and so stays there if no shadow is caught. Each call
  // renders anew.
  const auto darkest = [&] {
    float least = 1;
    for (const Vec4f& c : s.render(fromEye({3, 0, 3}, {-1, 0, 0}, 0.3f, 16, 16), 16))
      least = min(least, c.x);
    return least;
  };
  EXPECT_EQ(darkest(), 1);
  // An ordinary ball must still throw a shadow, or the check above would also pass with planes
  // that catch nothing.
  s.add(sphere(0.3f), {create(whiteMaterials()[0])}, moved(-0.5f, 0, 0.3f));
  EXPECT_LT(darkest(), 0.7f);
}

// A tile is finished when its noise has gone, also where that is in the alpha.
TEST(Traced, ShadowsCaughtOnAClearBackgroundAreAsSmoothAsOnWhite) {
  TestScene s;
  s.add(square(5), {create({"", "halcyon_Mtl_ShadowPlane", {}, {}, {}})});
  s.add(sphere(0.3f), {create(whiteMaterials()[0])}, moved(0, 0, 0.5f));
  const auto pictureOn = [&](float background) {
    s.source.environment = Device().createShader("halcyon_Env_Default", "brixShaders64");
    Edit(s.source.environment)->setUniform3f("backgroundColor", Vec3f(background));
    // The environment was replaced in the source, so the scene has to take it over before the view
    // refines.
    s.scene.update(s.source);
    View view;
    view.start(fromAbove(16, 2));
    view.refine(s.scene, 500, 0.5f);
    return std::vector<Vec4f>(view.picture().begin(), view.picture().end());
  };
  const std::vector<Vec4f> clear = pictureOn(0), white = pictureOn(1);
  // Lays the clear picture over white by adding what its alpha leaves open: colour 0 with alpha
  // 0.3 makes 0.7, and the picture on white has to show the same.
  for (std::size_t i = 0; i < clear.size(); ++i)
    ASSERT_NEAR(clear[i].x + 1 - clear[i].w, white[i].x, 1e-4) << i;
  // Row 8, column 4 must hold some shadow, or the loop would have compared two empty pictures.
  EXPECT_GT(clear[16 * 8 + 4].w, 0.02f);
}

}  // namespace
}  // namespace zbq
