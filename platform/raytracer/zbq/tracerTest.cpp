/*
 * Builds small scenes of shapes, lamps and skies, renders them with few pixels and compares the
 * colours with values worked out by hand or with a second picture. A test fills a TestScene,
 * changes its parts through Edit and calls render, often several times on one scene, so a change
 * must reach the next picture. Views from above look down on a floor at height 0, and what lies
 * between serves as roof, glass or veil. The plain Matte shader gives back half of a lamp's light,
 * which is why 0.5 recurs in the expected values.
 */
#include <gtest/gtest.h>

#include "zbq/TestScene.h"
#include "zbq/texture.h"

namespace zbq {
namespace {

// Drops the fourth component. The picture must have at least one pixel, since the sum is divided
// by their number.
Vec3f mean(const std::vector<Vec4f>& picture) {
  Vec3f sum;
  for (const Vec4f& c : picture) sum += c.rgb();
  return sum / static_cast<float>(picture.size());
}

// Clears one bit of the full mask. Two such masks joined by & lack both bits.
constexpr unsigned kAllBut(unsigned bit) { return Entity::kToAll & ~bit; }

// The view is 61 pixels wide and reaches 1.525 to each side, so a pixel covers 0.05 and pixel 60,
// 30 to the right of the middle, looks at 1.5.
TEST(Tracer, FloorUnderOneLamp) {
  TestScene s;
  s.add(square(5), {s.shader("Matte")});
  s.addLamp({0, 0, 2}, {1, 2, 4});
  // In the middle the light arrives upright, sideways by 1.5 it comes in under atan(1.5 / 2).
  const auto picture = s.render(fromAbove(61, 1.525f), 1);
  const Vec4f middle = picture[30 * 61 + 30], side = picture[30 * 61 + 60];
  EXPECT_NEAR(middle.x, 0.5f, 1e-3f);
  EXPECT_NEAR(middle.z, 2, 1e-3f);
  // The lamp is sqrt(1.5² + 2²) = 2.5 away, so the cosine is 2 / 2.5 = 0.8 and 0.4 is left. Only
  // the angle counts: a loss with distance would make this value smaller.
  EXPECT_NEAR(side.x, 0.5f * 2 / 2.5f, 0.01f);
  EXPECT_EQ(middle.w, 1);
}

// Each case puts another blocker halfway between floor and lamp; `light` is the share of the
// lamp's light that should still arrive.
TEST(Tracer, WhatStandsBetweenFloorAndLamp) {
  const struct {
    const char* shader;
    unsigned visibility;
    float light;
  } cases[] = {
      {"Matte", Entity::kToAll, 0},
      {"PerfectMirror", Entity::kToAll, 0},  // has no transmission
      {"Veil", Entity::kToAll, 0.5f},
      {"Invisible", Entity::kToAll, 1},
      {"Matte", kAllBut(Entity::kToShadow), 1},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.shader);
    TestScene s;
    s.add(square(1), {s.shader("Matte")});
    s.addLamp({0, 0, 2});
    EntityHandle blocker = s.add(square(3), {s.shader(c.shader)}, moved(0, 0, 1));
    Entity::Data data = blocker->data();
    // The camera looks down through the blocker's place, so the blocker is taken from its view;
    // otherwise the pixel would show the blocker and not the floor. In the last case the mask
    // lacks the shadow bit as well.
    data.visibility = c.visibility & kAllBut(Entity::kToCamera);
    Edit(blocker)->set(data);
    EXPECT_NEAR(mean(s.render(fromAbove(1, 0.01f), 1)).x, 0.5f * c.light, 1e-3f);
  }
}

// One scene is rendered three times with only the veil's uniform changed. Going from 0.5 to 0 and
// up to 0.25 shows that no shadow value survives from an earlier picture, not even that of a fully
// opaque veil.
TEST(Tracer, ShadowsFollowTheMaterial) {
  TestScene s;
  s.add(square(1), {s.shader("Matte")});
  s.addLamp({0, 0, 2});
  ShaderHandle veil = s.shader("Veil");
  EntityHandle blocker = s.add(square(3), {veil}, moved(0, 0, 1));
  Entity::Data data = blocker->data();
  data.visibility = kAllBut(Entity::kToCamera);
  Edit(blocker)->set(data);
  for (float clear : {0.5f, 0.f, 0.25f}) {
    Edit(veil)->setUniform1f("clear", clear);
    EXPECT_NEAR(mean(s.render(fromAbove(1, 0.01f), 1)).x, 0.5f * clear, 1e-3f);
  }
}

// Light falls through a black roof, and a camera sees through it, where it is cut away.
TEST(Tracer, AllRaysPassWhereAnEntityIsCutAway) {
  TestScene s;
  s.add(square(5), {s.shader("Matte")});
  s.addLamp({0, 0, 2});
  ShaderHandle black = s.shader("Matte");
  Edit(black)->setUniform3f("color", {});
  EntityHandle roof = s.add(square(3), {black}, moved(0, 0, 1));
  // Moves the camera sideways by the translation in the matrix, elements 12 and 13, and returns
  // the red of a single pixel.
  const auto at = [&](float x, float y) {
    ViewSettings view = fromAbove(1, 0.01f);
    view.clipToWorld[12] = x;
    view.clipToWorld[13] = y;
    return s.render(view, 1)[0].x;
  };
  // Without a cut the pixel is black, because the camera meets the black roof.
  EXPECT_EQ(at(0.1f, 0.1f), 0);

  const Vec3f x(1, 0, 0), y(0, 1, 0);
  const struct {
    Cut cut;
    Vec2f covered;
  } cases[] = {{{{-0.5f, 0, 0}, {x, x, x}}, {-0.6f, 0.1f}},
               {{{-0.5f, -0.5f, 0}, {x, y, y}}, {0.1f, -0.6f}}};
  // A cut removes what lies on the positive side of all three planes through its point; a repeated
  // normal adds no further limit. In the second case (0.1, -0.6) passes the x plane at -0.5 but
  // not the y plane, so the roof stays there.
  for (const auto& c : cases) {
    Entity::Data data = roof->data();
    data.cuts = {c.cut};
    Edit(roof)->set(data);
    // Two rays must pass the roof: the camera's at (0.1, 0.1), and the one from the floor to the
    // lamp, which crosses height 1 at (0.05, 0.05).
    EXPECT_NEAR(at(0.1f, 0.1f), 0.5f, 0.01f);
    EXPECT_EQ(at(c.covered.x, c.covered.y), 0);
  }
}

// With the outer side shown, the camera sees the roof itself, lit from above: 0.5. With only the
// inner side shown, it looks through the roof to the floor, which must be dark since the roof
// still blocks the lamp.
TEST(Tracer, AHiddenSideStillThrowsItsShadow) {
  TestScene s;
  s.add(square(1), {s.shader("Matte")});
  s.addLamp({0, 0, 2});
  EntityHandle roof = s.add(square(3), {s.shader("Matte")}, moved(0, 0, 1));
  for (const auto& [sides, light] :
       {std::pair{Entity::kOuterSide, 0.5f}, {Entity::kInnerSide, 0.f}}) {
    Entity::Data data = roof->data();
    data.sides = sides;
    Edit(roof)->set(data);
    EXPECT_NEAR(mean(s.render(fromAbove(1, 0.01f), 1)).x, light, 1e-3f);
  }
}

// As a shell with one colour for each side, or with its faces there twice.
TEST(Tracer, OfSheetsInOnePlaceEachIsSeenFromItsSide) {
  const Vec3f colors[] = {{1, 0, 0}, {0, 1, 0}};
  // Both orders of adding are tried, so the result can't hang on which of the two coinciding
  // sheets is found first.
  for (const int first : {0, 1}) {
    TestScene s;
    for (const int i : {first, 1 - first}) {
      ShaderHandle color = s.shader("Veil");
      Edit(color)->setUniform1f("clear", 0);
      Edit(color)->setUniform3f("color", colors[i]);
      // The sign flips the y and z axes together, which is half a turn about x: the second sheet
      // lies in the same place and faces down.
      const float up = i == 0 ? 1 : -1;
      EntityHandle sheet =
          s.add(square(1), {color}, {{1, 0, 0, 0, 0, up, 0, 0, 0, 0, up, 0, 0.1f, 0.2f, 0.3f, 1}});
      Entity::Data data = sheet->data();
      data.sides = Entity::kOuterSide;
      Edit(sheet)->set(data);
    }
    for (const int i : {0, 1})
      for (const Vec4f& c :
           s.render(fromEye({1, -2, i == 0 ? 3.f : -3.f}, {0.1f, 0.2f, 0.3f}, 0.1f, 16, 16), 4))
        ASSERT_EQ(c.rgb(), colors[i]);
  }
}

// The triangles of a ball must not throw shadows on the ball itself.
TEST(Tracer, SmoothSurfacesHaveNoSteps) {
  // A lone ball has nothing else to shade it, so a difference between the pictures with and
  // without shadows can only come from the ball's own triangles. The lamp stands far to the side,
  // which brings the border between light and dark into view, where such shadows would fall.
  TestScene s;
  s.add(sphere(1, 8), {s.shader("Matte")});
  s.addLamp({-20, 3, 4});
  ViewSettings view = fromAbove(48, 1);
  const auto shadowed = s.render(view, 1);
  view.trace.shadows = false;
  const auto plain = s.render(view, 1);
  for (std::size_t i = 0; i < plain.size(); ++i) EXPECT_NEAR(shadowed[i].x, plain[i].x, 1e-6f);
}

// The lamp hangs 2 above the floor, so a range of 1.9 ends short of it and 2.1 reaches it. `light`
// is a factor on the usual 0.5.
TEST(Tracer, LampsThatAreOffOrElsewhere) {
  const struct {
    const char* name;
    int type;
    Light::Parameter parameter;
    float value, light;
  } cases[] = {
      {"on", Light::kPoint, Light::kTag, 1, 1},
      {"off", Light::kPoint, Light::kTag, 2, 0},
      {"off, as the surroundings say it", Light::kPoint, Light::kTag, 0x400, 0},
      {"out of range", Light::kPoint, Light::kRange, 1.9f, 0},
      {"within range", Light::kPoint, Light::kRange, 2.1f, 1},
      {"in the cone", Light::kPoint, Light::kConeAngle, 0.1f, 1},
      {"wide", Light::kPoint, Light::kSize, 0.2f, 1},
      {"directional from below", Light::kDirectional, Light::kSize, 0, 0},
  };
  for (const auto& c : cases) {
    TestScene s;
    s.add(square(1), {s.shader("Matte")});
    LightHandle light = s.addLamp({0, 0, 2});
    Edit edit(light);
    edit->setType(c.type);
    // `parameter` says which one a case sets; the others keep the values that addLamp left.
    edit->setParameter(c.parameter, c.value);
    // A named Edit would live on through the render below, so it is ended first.
    edit.end();
    EXPECT_NEAR(mean(s.render(fromAbove(1, 0.01f), 16)).x, 0.5f * c.light, 0.01f) << c.name;
  }
}

TEST(Tracer, DirectionalLightComesFromWhereItsAxisPoints) {
  TestScene s;
  s.add(square(1), {s.shader("Matte")});
  LightHandle light = s.device.createLight();
  Edit edit(light);
  edit->setShader(s.device.createShader("DirectionalLight", "QVRBrixtelShaders-3_0"));
  edit->setType(Light::kDirectional);
  edit.end();
  // The local z axis points down and aside, so the light stands up there under 30 degrees.
  const float sine = std::sqrt(0.75f);
  // The third column, (-0.866, 0, -0.5), is the local z axis; the light arrives from the opposite
  // direction. The translation of 9 must not matter, as the light has only a direction.
  Edit(s.lights)->setTransform({{0, 1, 0, 0, 0.5f, 0, -sine, 0, -sine, 0, -0.5f, 0, 9, 9, 9, 1}});
  Edit(s.lights)->add(light);
  // The light comes in at 30 degrees above the floor, whose sine is 0.5, so half of the usual 0.5
  // remains.
  EXPECT_NEAR(mean(s.render(fromAbove(1, 0.01f), 1)).x, 0.25f, 1e-3f);
  // Something far above on the way to it.
  s.add(square(100), {s.shader("Matte")}, moved(1732, 0, 1000));
  // The square's middle is 2000 units off along (0.866, 0, 0.5), exactly towards the light, so
  // shadow rays must reach that far.
  EXPECT_EQ(mean(s.render(fromAbove(1, 0.01f), 1)).x, 0);
}

TEST(Tracer, ClosedGlassLetsLightThrough) {
  TestScene s;
  s.setSky({0, 0, 1}, {1, 0, 0});
  s.add(sphere(1), {s.shader("ClearGlass")});
  EntityHandle floor = s.add(square(5), {s.shader("Matte")}, moved(0, 0, -2));
  s.addLamp({0, 0, 4});
  Entity::Data unseen = floor->data();
  // Straight through the middle the floor is seen, lit through the ball: four surfaces at 0.9.
  const float through = 0.9f * 0.9f;
  // 0.81 is lost to the view through the ball and 0.81 again to the lamp's light on its way down:
  // 0.5 * 0.81 * 0.81 = 0.328. On the axis nothing is bent, so both paths are straight.
  EXPECT_NEAR(mean(s.render(fromAbove(1, 0.001f), 1)).x, 0.5f * through * through, 0.01f);
  unseen.visibility = 0;
  Edit(floor)->set(unseen);
  EXPECT_NEAR(mean(s.render(fromAbove(1, 0.001f), 1)).x, through, 0.01f);  // the sky below
}

// As through three drinking glasses in a row.
TEST(Tracer, AWallIsSeenThroughManyClearSurfaces) {
  TestScene s;
  ShaderHandle wall = s.shader("Matte");
  Edit(wall)->setUniform1f("ambient", 1);
  s.add(square(5), {wall}, moved(0, 0, -1));
  s.setSky({1, 1, 1}, {0, 0, 0});
  // Must be taken before the panes are added. They dim only the view, by 0.9 to the power of 12,
  // about 0.28, and not the ambient light on the wall.
  const float bare = mean(s.render(fromAbove(1, 0.01f), 1)).x;
  for (int i = 0; i < 12; ++i) s.add(square(1), {s.shader("ClearGlass")}, moved(0, 0, 0.1f * i));
  EXPECT_NEAR(mean(s.render(fromAbove(1, 0.01f), 1)).x, bare * std::pow(0.9f, 12), 1e-4f);
}

// Each picture equals that of the same things a hair's breadth apart.
TEST(Tracer, GlassThatTouchesSomethingIsLeftBeforeThatIsMet) {
  const auto turnedDown = [](float z) {
    return Mat4f{{1, 0, 0, 0, 0, -1, 0, 0, 0, 0, -1, 0, 0.1f, 0.2f, z, 1}};
  };
  // Renders a pane that lies on a wall, a mirror or, for null, a second pane, with `gap` between
  // them.
  const auto pictureOf = [&](const char* below, bool isTurned, float gap) {
    TestScene s;
    s.setSky({0, 0, 1}, {1, 0, 0});
    const auto lit = [&](const char* name) {
      ShaderHandle shader = s.shader(name);
      Edit(shader)->setUniform1f("ambient", 1);
      return shader;
    };
    // Two sheets 0.3 apart, the upper facing up and the lower down, enclose a solid piece of
    // glass.
    const auto addPane = [&](float z) {
      s.add(square(2), {s.shader("ClearGlass")}, moved(0.1f, 0.2f, z + 0.3f));
      s.add(square(2), {s.shader("ClearGlass")}, turnedDown(z));
    };
    addPane(0.7f);
    if (below)
      s.add(square(3), {lit(below)},
            isTurned ? turnedDown(0.7f - gap) : moved(0.1f, 0.2f, 0.7f - gap));
    else
      addPane(0.4f - gap);
    s.add(sphere(0.5f), {lit("Matte")}, moved(0, 0.5f, 2));
    return s.render(fromEye({1, -3, 3}, {0.1f, 0.2f, 0.7f}, 0.2f, 32, 32), 4);
  };
  // The cast gives the list a single element type, without which it would not compile. For the
  // second pane `isTurned` changes nothing.
  for (const char* below : {"Matte", "PerfectMirror", static_cast<const char*>(nullptr)})
    for (const bool isTurned : {false, true}) {
      const auto touching = pictureOf(below, isTurned, 0),
                 apart = pictureOf(below, isTurned, 1e-4f);
      // Averages the largest channel difference over the pixels, so a few may differ at edges that
      // the gap shifts.
      float difference = 0;
      for (std::size_t i = 0; i < apart.size(); ++i)
        difference += maxComponent(abs(touching[i].rgb() - apart[i].rgb())) / apart.size();
      EXPECT_LT(difference, 2e-3f) << (below ? below : "another pane") << ' ' << isTurned;
    }
}

TEST(Tracer, LayersShowThroughEachOther) {
  TestScene s;
  ShaderHandle white = s.shader("Veil");
  Edit(white)->setUniform3f("color", Vec3f(1));
  s.add(square(1), {s.shader("Veil"), s.shader("Invisible"), white});
  s.setSky({0, 0, 0}, {0, 0, 4});
  // Half red, a quarter white, a quarter of the sky below.
  const Vec3f color = mean(s.render(fromAbove(1, 0.01f), 1));
  // Red has 0.5 from the first veil and 0.25 from the white one. Blue has that 0.25 and a quarter
  // of the sky's 4, which makes 1.25.
  EXPECT_NEAR(color.x, 0.75f, 1e-5f);
  EXPECT_NEAR(color.y, 0.25f, 1e-5f);
  EXPECT_NEAR(color.z, 1.25f, 1e-5f);

  // A layer of glass lies on the next one, and bends nothing around it.
  Edit(white)->setUniform1f("clear", 0);
  s.add(square(1), {s.shader("ClearGlass"), white}, moved(0, 0, 1));
  EXPECT_NEAR(mean(s.render(fromAbove(1, 0.01f), 1)).x, 0.9f, 1e-5f);
}

// The sky is red and the wall green. A path that slipped through the unseen label and past the
// wall would add red, so red must stay at the lamp's 0.5 while green grows by light from the
// ceiling.
TEST(Tracer, IndirectLightSeesTheLayerBelowAHole) {
  TestScene s;
  ShaderHandle floor = s.shader("Matte"), wall = s.shader("Matte");
  Edit(floor)->setUniform1f("indirect", 1);
  Edit(wall)->setUniform3f("color", Vec3f(0, 1, 0));
  s.add(square(1), {floor});
  // A lit ceiling, whose lower side is meant, with a label that shows nowhere.
  s.add(square(100), {s.shader("Invisible"), wall}, moved(0, 0, 1));
  s.addLamp({0, 0, 0.5f});
  s.setSky(Vec3f(1, 0, 0), Vec3f(1, 0, 0));
  const Vec3f color = mean(s.render(fromEye({0, -0.5f, 0.5f}, {}, 0.001f, 1, 1), 256));
  EXPECT_NEAR(color.x, 0.5f, 0.01f) << "the lamp's light alone";
  EXPECT_GT(color.y, 0.6f);
}

// A surface can't be brighter than what surrounds it, and a white one in the open is as bright.
TEST(Tracer, WhiteFurnace) {
  // The string serves as the uniform's name too, so the same white ball is lit once by the ambient
  // estimate and once by scattered paths.
  for (const char* light : {"ambient", "indirect"}) {
    SCOPED_TRACE(light);
    TestScene s;
    s.setSky(Vec3f(1), Vec3f(1));
    ShaderHandle white = s.shader("Matte");
    Edit edit(white);
    edit->setUniform3f("color", Vec3f(1));
    edit->setUniform1f(light, 1);
    edit.end();
    s.add(sphere(1), {white});
    EXPECT_NEAR(mean(s.render(fromAbove(8, 0.6f), 16)).x, 1, 0.01f);
    // In a corner some paths end before they reach the sky.
    s.add(square(9), {white}, moved(0, 0, -1));
    const auto picture = s.render(fromAbove(8, 2), 64);
    // The upper bound holds for each pixel, as no light may be gained; the lower one only for the
    // mean, since paths that end early lose some.
    for (const Vec4f& c : picture) EXPECT_LT(c.x, 1.01f);
    EXPECT_GT(mean(picture).x, 0.9f);
  }
}

TEST(Tracer, AmbientLightIsThatOfTheNormalsSide) {
  TestScene s;
  s.setSky({3, 1, 1}, {1, 1, 1});
  ShaderHandle white = s.shader("Matte");
  Edit(white)->setUniform3f("color", Vec3f(1));
  Edit(white)->setUniform1f("ambient", 1);
  EntityHandle up = s.add(square(1), {white});
  EXPECT_NEAR(mean(s.render(fromAbove(1, 0.01f), 1)).x, 3, 0.15f);
  // Standing upright it gets half of each.
  Entity::Data data = up->data();
  // Turns the square's z axis to world x, towards the eye at x = 5. Half of 3 and half of 1 make
  // 2.
  data.transform = {{0, 1, 0, 0, 0, 0, 1, 0, 1, 0, 0, 0, 0, 0, 0, 1}};
  Edit(up)->set(data);
  const auto aside = fromEye({5, 0, 0}, {}, 0.01f, 1, 1);
  EXPECT_NEAR(mean(s.render(aside, 1)).x, 2, 0.05f);
}

// A black sky with a sun of 4 x 4 red texels, and one that is damaged.
struct Sunny : TestScene {
  // `column` and `row` name the sun's upper left texel, with rows counted from the top. The sun is
  // 4 texels wide and high, so it must start at least 4 before the right and lower edges.
  Sunny(int column, int row, int height = 512) {
    const int width = 2 * height;
    auto sky = std::make_shared<krPicture::Picture>(
        krPicture::Picture{width, height, true, true, {}, std::vector<float>(4 * width * height)});
    for (int i = 0; i < 16; ++i)
      sky->floats[4 * ((row + i / 4) * width + column + i % 4)] = kBright;
    // A NaN in red on the middle row. Were it added to a sum, the result would be NaN and the
    // comparisons would fail.
    sky->floats[4 * width * (height / 2)] = std::numeric_limits<float>::quiet_NaN();
    TextureSettings settings;
    settings.panorama = true;
    setSky({}, {});
    Edit(source.environment)
        ->setUniformTexture2D("panorama", std::make_shared<const Texture>(sky, settings)->handle());
    // The sun's middle is 2 texels in from its corner. Rows count downwards but the coordinate
    // upwards, hence the 1 minus.
    const Vec2f middle((column + 2.f) / width, 1 - (row + 2.f) / height);
    toSun = latLongToDirection(middle);
    // Brightness times solid angle: 16 texels, each 2π / width by π / height, narrowed by the sine
    // of the angle from the pole. For row 250 of 512 that gives about 60.
    light = kBright * 16 * std::sin(middle.y * kPi) * (2 * kPi / width) * (kPi / height);
  }

  static constexpr float kPi = 3.1415927f, kBright = 1e5f;
  Vec3f toSun;
  float light;  // on a surface that faces it
};

TEST(Tracer, SmallSunsCountAsAmbientLight) {
  for (const auto& [column, row] :
       {std::pair(300, 250), {0, 130}, {777, 40}, {500, 4}, {90, 508}}) {
    Sunny s(column, row);
    // No picture is rendered in this test, so the scene has to be brought up to date by hand
    // before its ambient light is read.
    s.scene.update(s.source);
    const SoftLight& ambient = s.scene.ambientLight();
    // Divided by π, the light compares with an even sky, where brightness 1 counts as 1. For row
    // 250 it is about 19.
    const float right = s.light / s.kPi;
    EXPECT_NEAR(ambient.on(s.toSun).x, right, 0.07f * right) << row;
    EXPECT_LT(ambient.on(-s.toSun).x, 0.07f * right) << row;
    EXPECT_EQ(ambient.on(s.toSun).y, 0) << row;
  }
}

// Of these thousand rays a third of one would meet the sun itself.
TEST(Tracer, RoughMirrorsShowSmallSuns) {
  constexpr float kRoughness = 0.3f;
  // Up to the zenith, and where halves of the picture's sides are odd.
  for (const auto& [column, row, height] :
       {std::tuple(300, 130, 512), {300, 40, 512}, {300, 8, 512}, {998, 250, 1000}}) {
    Sunny s(column, row, height);
    ShaderHandle mirror = s.shader("PerfectMirror");
    Edit(mirror)->setUniform1f("roughness", kRoughness);
    s.add(square(1), {mirror});
    // The sun's direction mirrored about the z axis, so a view of the origin is reflected straight
    // into the sun. In all four cases the sun is in the upper half of the picture, which keeps the
    // eye above the mirror.
    const Vec3f eye = Vec3f(-s.toSun.x, -s.toSun.y, s.toSun.z) * 10;
    // The peak of the rough reflection: 1 / (4π * 0.09), about 0.88, for each steradian. Rays that
    // met the sun by chance alone would leave most pixels far below this and a few far above.
    const float right = s.light / (4 * s.kPi * kRoughness * kRoughness);
    for (const Vec4f& c : s.render(fromEye(eye, {}, 0.01f, 8, 8), 100))
      EXPECT_NEAR(c.x, right, 0.6f * right) << row;
  }
}

// A sheet before the horizon, where noise is seen best.
TEST(Tracer, RoughGlassHasTheSameNoiseFromBothSides) {
  // An index of 1 bends nothing, so only the roughness scatters. The sheet's z axis points to the
  // eye for 1 and away from it for -1.
  const auto pictureOf = [](float towardsEye) {
    TestScene s;
    s.setSky({0, 0, 1}, {1, 0, 0});
    ShaderHandle glass = s.shader("ClearGlass");
    Edit(glass)->setUniform1f("ior", 1);
    Edit(glass)->setUniform1f("roughness", 0.5f);
    const float y = -towardsEye;
    s.add(square(1), {glass}, {{1, 0, 0, 0, 0, 0, -y, 0, 0, y, 0, 0, 0, 0, 0, 1}});
    return s.render(fromEye({0, -3, 0}, {0, 0, 0}, 0.1f, 16, 16), 4);
  };
  const auto outside = pictureOf(1), inside = pictureOf(-1);
  // With 4 samples the pictures are noisy, so they match pixel by pixel only if both sides scatter
  // the same random numbers into the same directions.
  for (std::size_t i = 0; i < outside.size(); ++i)
    EXPECT_NEAR(outside[i].x, inside[i].x, 1e-3f) << i;
}

TEST(Tracer, OcclusionInsideACorner) {
  TestScene s;
  ShaderHandle floor = s.shader("Matte");
  Edit(floor)->setUniform1f("occlusion", 1);
  s.add(square(100), {floor});
  // The lamp stands on the camera's side of the wall, so the wall throws no shadow here; its
  // brightness of 2 makes the open floor 1.
  s.addLamp({-0.01f, 0, 50}, Vec3f(2));
  // A wall at the middle hides half of the sky from the floor beside it.
  EntityHandle wall = s.add(square(100), {s.shader("Matte")},
                            {{0, 1, 0, 0, 0, 0, 1, 0, 1, 0, 0, 0, 0.001f, 0, 0, 1}});
  // Reaches 0.0005 to each side, so all pixels stay short of the wall at 0.001.
  ViewSettings view = fromAbove(1, 0.0005f);
  EXPECT_NEAR(mean(s.render(view, 256)).x, 0.5f, 0.02f);
  Entity::Data data = wall->data();
  data.visibility = kAllBut(Entity::kToOcclusion);
  Edit(wall)->set(data);
  // Four samples are enough now: with nothing left to meet, no ray is blocked and there is no
  // noise.
  EXPECT_NEAR(mean(s.render(view, 4)).x, 1, 1e-3f);
}

TEST(Tracer, MapsLieTheRightWayUp) {
  TestScene s;
  auto picture = std::make_shared<krPicture::Picture>();
  picture->width = picture->height = 2;
  // Red and green in the upper row, blue and white in the lower; the picture must show them in
  // that order.
  picture->bytes = {255, 0, 0, 255, 0, 255, 0, 255, 0, 0, 255, 255, 255, 255, 255, 255};
  const auto map = std::make_shared<const Texture>(picture, TextureSettings());
  ShaderHandle floor = s.shader("Matte");
  Edit edit(floor);
  EXPECT_EQ(edit->setUniformTexture2D("map", map->handle()), 0);
  edit.end();
  s.add(square(1), {floor});
  // From 1000 above, the light is practically upright at all four pixels, and brightness 2 makes
  // up for the half that Matte gives back.
  s.addLamp({0, 0, 1000}, Vec3f(2));
  ViewSettings view = fromAbove(2, 1);
  view.filter = {0, 0, 0};  // the middles of the pixels alone
  const auto seen = s.render(view, 1);
  for (int i = 0; i < 4; ++i) {
    // The comparison turns into 1 or 0: red is in the first texel and in the white one, which is
    // last.
    EXPECT_NEAR(seen[i].x, i == 0 || i == 3, 1e-3f) << i;
    EXPECT_NEAR(seen[i].y, i == 1 || i == 3, 1e-3f) << i;
    EXPECT_NEAR(seen[i].z, i == 2 || i == 3, 1e-3f) << i;
  }
}

}  // namespace
}  // namespace zbq
