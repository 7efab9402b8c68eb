#include <filesystem>

#include "drawbridge/effects/TestStudio.h"
#include "platform/graphics/device/DeviceData.h"
#include "scene/geometry/TextGeometry.h"
#include "scene/occlusion/AmbientOcclusionAlg.h"
#include "support/services/TestReports.h"

namespace krDrawBridge::studio {
namespace {

const Value kOrange{u"diffuseColor", u"1 0.5 0"};

AppearanceRef appearanceOf(const Material& group) {
  const AppearanceRef appearance = new krScene::Appearance;
  appearance->setMaterial(group);
  return appearance;
}

// A square that fills the picture before a blue background, lit head-on by a grey lamp.
class Effects : public Studio {
 protected:
  Effects() {
    root->insertChild(object);
    krScene::linkLightToNode(*lamp, *object);
    lookFrom({0, 0, 300}, {0, 0, 0}, {0, 1, 0});
  }

  Picture pictureOf(const Material& group) {
    object->setMaterial(group);
    return draw(9, {0, 0, 1, 1});
  }
  Color middleOf(const Material& group) { return pictureOf(group)[40]; }
  void surroundWith(const Values& values) {
    object->getAppearance()->setEnvironmentLighting(material(u"", values));
  }
  // Red, green on top; blue, white below.
  IString quarters() {
    return pictureFile("quarters.png", 16, 16, [](float u, float v) {
      return v > 0.5 ? Color{float(u < 0.5), float(u > 0.5), 0, 1}
                     : Color{float(u > 0.5), float(u > 0.5), 1, 1};
    });
  }

  const kr::Reference<krScene::MeshGeometry> object = square(186);
  const kr::Reference<Light> lamp =
      addLight(u"lamp", Light::kDirectionalLight, {0, 0, 100}, {{u"lightColor", u"0.5 0.5 0.5"}});
  const kr::Reference<EffectFactory> factory = new EffectFactory(*drawing::device());
};

void expectRgb(const Color& actual, const vec3<float>& expected) {
  drawing::expectColor(actual, {expected.x, expected.y, expected.z, actual.w}, 0.015f);
}

TEST_F(Effects, BrightnessIsLightTimesColour) {
  const Value red{u"diffuseColor", u"1 0 0"}, matt{u"material_Reflectance", u"0"};
  const struct {
    const char* name;
    Material material;
    vec3<float> expected;
  } cases[] = {
      {"lit", material(u"LumiVist", {kOrange}), {0.5, 0.25, 0}},
      {"unlit", material(u"Unlit_DC", {kOrange}), {1, 0.5, 0}},
      {"unlit and not occluded",
       material(u"Unlit_AS", {kOrange, {u"occlusionSource", u"color"}}),
       {1, 0.5, 0}},
      {"occluded", material(u"TPF", {kOrange, {u"occlusionSource", u"color"}}), {0.25, 0.125, 0}},
      {"image", material(u"Images", {{u"imageColor", u"0 1 0 1"}}), {0, 1, 0}},
      {"half clear",
       material(u"TPF", {red, {u"transparencyColor", u"0.5 0.5 0.5"}}),
       {0.25, 0, 0.5}},
      {"a filter", material(u"TPF", {red, {u"transparencyColor", u"0 0.8 0.3"}}), {0.5, 0, 0.3}},
      {"asset", asset(u"Generic", {{u"material_Color", u"1 0.5 0 1"}, matt}), {0.5, 0.25, 0}},
      {"glowing asset",
       asset(u"Generic",
             {{u"material_Color", u"0 0 0 1"}, {u"material_Emission", u"0 1 0 1"}, matt}),
       {0, 1, 0}},
      {"occluded glowing asset",
       asset(u"Generic", {{u"material_Color", u"1 0 0 1"},
                          {u"material_Emission", u"0 1 0 1"},
                          {u"occlusionSource", u"color"},
                          matt}),
       {0.25, 1, 0}},
      {"half clear asset",
       asset(u"Generic",
             {{u"material_Color", u"1 0 0 1"}, {u"material_Transparency", u"0.5"}, matt}),
       {0.25, 0, 0.25}},
      {"two grey panes",
       asset(u"Glazing", {{u"material_Color", u"0.7 0.7 0.7 1"}, {u"material_Sheets", u"2"}, matt}),
       {0, 0, 0.49}},
      {"a tinted pane",
       asset(u"Glazing", {{u"material_Color", u"1 0.5 0.5 1"},
                          {u"material_Tinted", u"1"},
                          {u"material_TintColor", u"0.9 0.9 0.4 1"},
                          matt}),
       {0, 0, 0.2}}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    expectRgb(middleOf(c.material), c.expected);
  }
  // A layer shows nothing where its decal is black.
  object->getAppearance()->insertLayerMaterial(
      material(u"Unlit", {{u"decalSource", u"color"},
                          {u"decalColor", u"0 0 0"},
                          {u"transparencyColor", u"0.1 0.1 0.1"}}),
      0);
  expectRgb(middleOf(material(u"LumiVist", {kOrange})), {0.5, 0.25, 0});
  // A label needs no light where the part below needs none.
  object->getAppearance()->clearLayerMaterials();
  object->getAppearance()->insertLayerMaterial(material(u"TPF", {kOrange}), 0);
  expectRgb(middleOf(material(u"Unlit")), {1, 0.5, 0});
}

TEST_F(Effects, DisplayColoursBecomeLightOnRequest) {
  krSupport::SystemInformation::instance().setConfigSwitch(u"LinearizeInput", true);
  constexpr float kHalf = 0.214f;
  expectRgb(middleOf(material(u"TPF", {kOrange})), {kHalf, kHalf * kHalf, 0});
  expectRgb(middleOf(asset(u"Stone",
                           {{u"material_Color", u"1 0.5 0 1"}, {u"material_Reflectance", u"0"}})),
            {kHalf, kHalf * kHalf, 0});
}

TEST_F(Effects, TheLightFollowsItsNode) {
  const Material white = material(u"TPF");
  expectRgb(middleOf(white), {0.5, 0.5, 0.5});
  lamp->setLightDirection(krLinear::Normal(Vector(std::sqrt(3), 0, 1)));
  expectRgb(middleOf(white), {0.25, 0.25, 0.25});
  setValues(*lamp->attributes(), {{u"lightFalloffRange", u"0.000025"}});  // a range of 200
  lamp->setLightType(Light::kPointLight);
  expectRgb(middleOf(white), {0.375, 0.375, 0.375});
  lamp->setValueAsString(u"lightColor", Parameter::kDouble3, u"1 0 0");
  expectRgb(middleOf(white), {0.75, 0, 0});
  for (const auto& [color, expected] :
       {std::pair(u"0 1 0", vec3<float>{0, 0.75, 0}), {u"0 0 1", {0, 0, 0.75}}}) {
    const ParametersRef preset = new krSupport::ValueParameterGroup(*lamp->attributes());
    setValues(*preset, {{u"lightColor", color}});
    lamp->setAttributes(preset);
    expectRgb(middleOf(white), expected);
  }
  lamp->setIsVisible(false);
  expectRgb(middleOf(white), {0, 0, 0});
}

// Its axis has another length there.
TEST_F(Effects, ASpotLampShinesAlikeInAGroupThatScales) {
  const auto spot =
      addLight(u"spot", Light::kSpotLight, {0, 0, 60}, {{u"lightFalloffRange", u"0.0000001"}});
  const kr::Reference<krScene::Group> group = new krScene::Group;
  root->insertChild(group);
  root->removeChild(spot);
  group->insertChild(spot);
  object->getAppearance()->removeLight(u"lamp");
  krScene::linkLightToNode(*spot, *object);
  const Picture usual = pictureOf(material(u"TPF", {{u"reflectSource", u"fresnel"}}));
  EXPECT_GT(usual[40].x, 1.2f * usual[36].x);
  for (const double scale : {25.4, 0.04}) {
    group->setMatrix(krLinear::AffineMatrix().scale(scale, scale, scale));
    spot->setLightPosition({0, 0, 60});
    const Picture scaled = draw(9, {0, 0, 1, 1});
    for (const int i : {0, 36, 40}) drawing::expectColor(scaled[i], usual[i], 0.01f);
  }
}

// Their back faces come first, too.
TEST_F(Effects, MirroredGlassLooksLikeItsTwin) {
  root->removeChild(object);
  const auto glass = ball({0, 0, 0}, 80);
  root->insertChild(glass);
  krScene::linkLightToNode(*lamp, *glass);
  for (const Material& group :
       {Material(material(u"TPF", {kOrange, {u"transparencyColor", u"0.3 0.6 0.5"}})),
        asset(u"Generic",
              {{u"material_Color", u"0.2 0.5 0.9 1"}, {u"material_Transparency", u"0.5"}})}) {
    glass->setMaterial(group);
    glass->setMatrix({});
    const Picture plain = draw(9, {1, 1, 1, 1});
    glass->setMatrix(krLinear::AffineMatrix().scale(-1, 1, 1));
    const Picture mirrored = draw(9, {1, 1, 1, 1});
    for (int i = 0; i < 81; ++i)
      drawing::expectColor(mirrored[i], plain[i / 9 * 9 + 8 - i % 9], 0.02f);
  }
}

// Unlit things, each of whose walls half of the light passes.
class ClearThings : public Effects {
 protected:
  ClearThings() { root->removeChild(object); }

  void insert(const kr::Reference<krScene::MeshGeometry>& wall, const char16_t* color) {
    wall->setMaterial(
        material(u"Unlit", {{u"diffuseColor", color}, {u"transparencyColor", u"0.5 0.5 0.5"}}));
    root->insertChild(wall);
  }
  // Its outline, as radius and height, is turned about a line through y, mostly all the way round.
  // Its normals may lean up.
  kr::Reference<krScene::MeshGeometry> insertVessel(
      double y, const std::vector<std::pair<double, double>>& outline, const char16_t* color,
      int sides = 32, const std::vector<double>& leans = {}, double turns = 1) {
    const int rows = int(outline.size()) - 1;
    const auto wall = sheet(sides, rows, [&](double u, double v) {
      const std::size_t row = std::lround(v * rows);
      const auto [radius, height] = outline[row];
      const double around = 2 * std::numbers::pi * u * turns;
      const Vector out(std::cos(around), std::sin(around), 0);
      const double lean = row < leans.size() ? leans[row] : 0;
      return std::pair(Point(0, y, height) + out * radius,
                       out * std::cos(lean) + Vector(0, 0, std::sin(lean)));
    });
    insert(wall, color);
    return wall;
  }
  Color middle() { return draw(9, {1, 1, 1, 1})[40]; }
};

// The yolk of a blue egg is red, and lies nearer to one end or touches the shell there.
TEST_F(ClearThings, WhatLiesInGlassIsSeenThroughItsNearSideOnly) {
  insert(ball({0, 0, 0}, 80), u"0 0 1");
  for (const float height : {30, 55}) {
    const auto yolk = ball({0, 0, height}, 25);
    insert(yolk, u"1 0 0");
    for (const float eye : {300, -300}) {
      lookFrom({eye, 0, eye}, {0, 0, height}, {0, 1, 0});
      expectRgb(middle(), {0.4375f, 0.0625f, 0.625f});
    }
    root->removeChild(yolk);
  }
}

// A red drink touches the wall of its blue glass, and is as good as one with it if that is full.
// From within a glass no wall lies before things.
TEST_F(ClearThings, AreSeenInTheirGlassFromAllSides) {
  insertVessel(0, {{40, 0}, {40, 60}}, u"0 0 1");
  for (const auto& [level, seen] : {std::pair(40., vec3<float>{0.4375f, 0.0625f, 0.625f}),
                                    std::pair(59.9, vec3<float>{0.4375f, 0.0625f, 0.625f}),
                                    std::pair(60., vec3<float>{0.625f, 0.0625f, 0.4375f})}) {
    const auto drink = insertVessel(0, {{40, 0}, {40, level}}, u"1 0 0");
    for (float angle = 0; angle < 6; angle += 0.2f) {
      lookFrom({300 * std::cos(angle), 300 * std::sin(angle), 30}, {0, 0, 20}, {0, 0, 1});
      expectRgb(middle(), seen);
    }
    root->removeChild(drink);
  }
  insertVessel(-12, {{3, 0}, {3, 8}}, u"1 0 0");
  lookFrom({0, -36, 10}, {0, -12, 7}, {0, 0, 1});
  expectRgb(middle(), {0.875f, 0.125f, 0.25f});
}

// The two are of the same size.
TEST_F(ClearThings, AFullGlassIsAroundItsDrink) {
  insertVessel(0, {{0, 0}, {40, 0}, {40, 60}}, u"0 0 1");
  insertVessel(0, {{0, 0}, {40, 0}, {40, 60}, {0, 60}}, u"1 0 0");
  lookFrom({300, 0, 30}, {0, 0, 20}, {0, 0, 1});
  expectRgb(middle(), {0.4375f, 0.0625f, 0.625f});
}

// The facets of the two cross. A sleeve lies on its glass, 0, 0.1 or 1 off.
TEST_F(ClearThings, ADrinkAndALabelHaveNoStripesIfTheyAreMeshedApartFromTheGlass) {
  insertVessel(0, {{0, 0}, {40, 0}, {40, 60}}, u"0 0 1");
  const vec3<float> inside{0.4375f, 0.0625f, 0.625f}, outside{0.625f, 0.0625f, 0.4375f};
  const std::vector<std::pair<double, double>> drink{{0, 0}, {40, 0}, {40, 40}, {0, 40}};
  for (const auto& [outline, seen] : {std::pair(drink, inside),
                                      {{{40, 5}, {40, 40}}, outside},
                                      {{{40.1, 5}, {40.1, 40}}, outside},
                                      {{{41, 5}, {41, 40}}, outside}}) {
    const auto other = insertVessel(0, outline, u"1 0 0", 27);
    for (float angle = 0; angle < 6; angle += 0.1f) {
      lookFrom({300 * std::cos(angle), 300 * std::sin(angle), 30}, {0, 0, 20}, {0, 0, 1});
      expectRgb(middle(), seen);
    }
    root->removeChild(other);
  }
}

// The bottle's normals lean at both ends of its shoulder, as those of files do. Often it has
// neither bottom nor top there. What touches it lies 0.1 off.
TEST_F(ClearThings, LieOnABottleWithASmoothShoulderOrInIt) {
  const vec3<float> inside{0.4375f, 0.0625f, 0.625f}, outside{0.625f, 0.0625f, 0.4375f};
  const struct {
    const char* name;
    std::vector<std::pair<double, double>> outline;
    std::vector<double> leans;
    double turns;
    float height;
    vec3<float> seen;
  } cases[] = {
      {"label", {{36.1, 20}, {36.1, 80}}, {}, 0.4, 50, {0.625f, 0.125f, 0.5f}},
      {"wide label", {{36.1, 20}, {36.1, 80}}, {}, 0.9, 50, outside},
      {"label all round", {{36.1, 20}, {36.1, 80}}, {}, 1, 50, outside},
      {"sleeve", {{36.1, 20}, {36.1, 100}, {12.1, 135}}, {0, 0.3, 0.3}, 1, 120, outside},
      {"bag", {{0, 0.1}, {35.9, 0.1}, {35.9, 80}}, {0, -0.8}, 1, 50, inside},
  };
  const auto closed = insertVessel(0, {{0, 0}, {36, 0}, {36, 100}, {12, 135}, {12, 160}, {0, 160}},
                                   u"0 0 1", 32, {0, 0, 0.3, 0.3});
  for (const bool isClosed : {true, false}) {
    if (!isClosed) {
      root->removeChild(closed);
      insertVessel(0, {{36, 0}, {36, 100}, {12, 135}, {12, 160}}, u"0 0 1", 32, {0, 0.3, 0.3});
    }
    for (const auto& [name, outline, leans, turns, height, seen] : cases) {
      SCOPED_TRACE(std::string(name) + (isClosed ? "" : " of an open bottle"));
      const auto other = insertVessel(0, outline, u"1 0 0", 27, leans, turns);
      lookFrom({300, 5, height}, {0, 0, height}, {0, 0, 1});
      expectRgb(middle(), seen);
      root->removeChild(other);
    }
  }
}

// The dome, too, looks mostly one way.
TEST_F(ClearThings, ALabelLiesOnADome) {
  const auto insertCap = [&](double radius, double angle, const char16_t* color, int sides) {
    std::vector<std::pair<double, double>> outline;
    std::vector<double> leans;
    for (int i = 6; i >= 0; --i) {
      leans.push_back(std::numbers::pi / 2 - angle * i / 6);
      outline.emplace_back(radius * std::cos(leans.back()), radius * std::sin(leans.back()));
    }
    insertVessel(0, outline, color, sides, leans);
  };
  insertCap(60, 1.3, u"0 0 1", 32);
  insertCap(60.02, 0.5, u"1 0 0", 27);
  lookFrom({200, 5, 200}, {15, 0, 58}, {0, 0, 1});
  expectRgb(middle(), {0.75f, 0.25f, 0.5f});
}

// The ring is as bent as its cone, and what lies over the lid has a higher rim.
TEST_F(ClearThings, LieOnTheConeOrLidThatTheyCover) {
  const struct {
    const char* name;
    std::vector<std::pair<double, double>> lower, upper;
    std::vector<double> leans;
  } cases[] = {{"ring", {{40, 0}, {0, 40}}, {{30, 10}, {15, 25}}, {0.8, 0.8}},
               {"cover", {{50, 0}, {50, 5}, {0, 5}}, {{50.5, 0}, {50.5, 5.5}, {0, 5.5}}, {0, 0.8}}};
  for (const auto& [name, lower, upper, leans] : cases) {
    SCOPED_TRACE(name);
    root->removeAllChildren();
    insertVessel(0, lower, u"0 0 1", 32, leans);
    insertVessel(0, upper, u"1 0 0", 27, leans);
    lookFrom({22, 1, 300}, {22, 1, 0}, {0, 1, 0});
    expectRgb(middle(), {0.75f, 0.25f, 0.5f});
  }
}

TEST_F(ClearThings, ABandLiesOnTheDishThatItGoesRound) {
  insertVessel(0, {{0, 0}, {40, 0}, {40, 15}}, u"0 0 1");
  insertVessel(0, {{40, 2}, {40, 12}}, u"1 0 0", 27);
  lookFrom({300, 5, 8}, {0, 0, 8}, {0, 0, 1});
  expectRgb(middle(), {0.625f, 0.0625f, 0.4375f});
}

// The inner one is shorter. Its mesh is of size 1.
TEST_F(ClearThings, ASleeveLiesOnOneThatIsStretched) {
  insertVessel(0, {{1, 0}, {1, 1}}, u"0 0 1")
      ->setMatrix(krLinear::AffineMatrix().scale(40, 40, 50));
  insertVessel(0, {{40.02, 0}, {40.02, 60}}, u"1 0 0", 27);
  lookFrom({300, 5, 15}, {0, 0, 15}, {0, 0, 1});
  expectRgb(middle(), {0.625f, 0.0625f, 0.4375f});
}

// Where the normals of a table's top lean towards its rounded edges, it isn't bent.
TEST_F(ClearThings, AGlassIsSeenDownToTheTableThatItStandsOn) {
  const auto top = sheet(1, 1, [](double u, double v) {
    return std::pair(Point(400 * u - 200, 400 * v - 200, 0),
                     Vector(0.2 * u - 0.1, 0.2 * v - 0.1, 1));
  });
  insert(top, u"0 0 1");
  const auto glass = insertVessel(0, {{10, 0}, {10, 30}}, u"1 0 0");
  for (const double tilt : {0., 0.3}) {
    for (const auto& part : {top, glass}) part->setMatrix(krLinear::AffineMatrix().rotateX(tilt));
    for (const float height : {2, 5, 25}) {
      lookFrom({0, -300, 100}, {0, -10, height}, {0, 0, 1});
      EXPECT_GT(middle().x, middle().z) << height;
    }
  }
}

// The farther one has the nearer middle, as seen along the view.
TEST_F(ClearThings, EqualSheetsKeepTheirOrderWhereOneLooksPastThem) {
  const auto lower = square(400), upper = square(400);
  insert(lower, u"0 0 1");
  insert(upper, u"1 0 0");
  for (const float side : {1, -1}) {
    upper->setMatrix(krLinear::AffineMatrix().translate(0, 0, 4 * side));
    lookFrom({-150, 0, 20 * side}, {0, 0, 50 * side}, {0, 0, side});
    const Color seen = draw(9, {1, 1, 1, 1})[8 * 9 + 4];
    expectRgb(seen, {0.75f, 0.25f, 0.5f});
  }
}

// The triangles of the two are others, and are rounded otherwise.
TEST_F(ClearThings, PaintOnAPaneHasOneColourHoweverFlatOneLooksAtIt) {
  const auto pane = [](int parts, double size) {
    return sheet(parts, parts + 1, [=](double u, double v) {
      return std::pair(Point((u - 0.5) * size, (v - 0.5) * size, 0), Vector(0, 0, 1));
    });
  };
  insert(pane(3, 200), u"0 0 1");
  insert(pane(7, 100), u"1 0 0");
  for (int i = 1; i < 15; ++i) {
    SCOPED_TRACE(i);
    const float turn = 0.3f * i, up = 0.01f * i;
    lookFrom({300 * std::cos(turn), 300 * std::sin(turn), 300 * up}, {0, 0, 0}, {0, 0, 1});
    const Picture picture = draw(120, {1, 1, 1, 1});
    EXPECT_EQ(
        std::ranges::count_if(picture, [](const Color& c) { return c.y < 0.3f && c.x > c.z; }), 0);
    EXPECT_GT(std::ranges::count_if(picture, [](const Color& c) { return c.y < 0.3f; }), 0);
  }
}

// Only where a ball crosses their plane, the two are sorted at each pixel.
TEST_F(ClearThings, PrintInThePlaneOfItsPaneKeepsItsColourWhateverElseIsThere) {
  const auto pane = square(200), print = square(60), other = ball({80, 80, 0}, 10);
  insert(pane, u"0 0 1");
  insert(print, u"1 0 0");
  const double quarter = std::numbers::pi / 2;
  for (const bool isCrossed : {false, true}) {
    if (isCrossed) insert(other, u"0 1 0");
    for (const auto& [x, y] : {std::pair(0., 0.),
                               {2 * quarter, 0.},
                               {quarter, 0.},
                               {-quarter, 0.},
                               {0., quarter},
                               {0., -quarter}}) {
      SCOPED_TRACE(testing::Message() << isCrossed << ' ' << x << ' ' << y);
      const krLinear::AffineMatrix turn = krLinear::AffineMatrix().rotateX(x).rotateY(y);
      for (const auto& part : {pane, print, other}) part->setMatrix(turn);
      for (const int side : {1, -1}) {
        const Point eye = Point(20, 30, 300 * side) * turn;
        lookFrom({float(eye.x), float(eye.y), float(eye.z)}, {0, 0, 0}, {1, 2, 3});
        expectRgb(middle(),
                  side > 0 ? vec3<float>{0.5f, 0.25f, 0.75f} : vec3<float>{0.75f, 0.25f, 0.5f});
      }
    }
  }
}

// A look from above meets only the floors, which may come in either order.
TEST_F(ClearThings, AVaseOnTheFloorOfItsCaseIsSeenInItFromAbove) {
  insertVessel(0, {{0, 0}, {80, 0}, {80, 80}, {0, 80}}, u"0 0 1");
  insertVessel(0, {{0, 0}, {30, 0}, {30, 40}}, u"1 0 0");
  for (const float side : {40, 80, 120, 160}) {
    SCOPED_TRACE(side);
    lookFrom({side, 0, 300}, {30, 0, 25}, {0, 1, 0});
    EXPECT_NEAR(middle().x, 0.406f, 0.04f);
  }
}

// A look from above meets only the near wall of a fine case without a floor.
TEST_F(ClearThings, AWallWithBothSidesLiesBeforeThingsWithBoth) {
  const auto side = [](double corner) {
    return std::clamp(2 - 2 * std::abs(corner - 1.5), -1., 1.);
  };
  insert(sheet(64, 2,
               [&](double u, double v) {
                 const Vector out(side(4 * u), side(4 * u - 1), 0);
                 return std::pair(Point(0, 0, v == 0.5 ? 60 : 0) + out * 40, out);
               }),
         u"0 0 1");
  insertVessel(0, {{10, 0}, {10, 30}}, u"1 0 0");
  for (const float x : {-60, -30, 30, 60}) {
    lookFrom({x, -250, 250}, {0, 0, 15}, {0, 0, 1});
    expectRgb(middle(), {0.25f, 0.0625f, 0.8125f});
  }
}

// The line of sight through its middle meets only the case.
TEST_F(ClearThings, ARingIsSeenInItsCase) {
  insertVessel(0, {{0, 0}, {40, 0}, {40, 60}, {0, 60}}, u"0 0 1");
  insertVessel(0, {{30, 10}, {30, 20}}, u"1 0 0");
  lookFrom({60, 0, 300}, {-30, 0, 15}, {0, 1, 0});
  expectRgb(middle(), {0.375f, 0.125f, 0.75f});
}

// The box of a tilted tray holds what stands on it.
TEST_F(ClearThings, ACupOnATiltedTrayIsSeenOnItsTop) {
  const krLinear::AffineMatrix tilt = krLinear::AffineMatrix().rotateX(0.5);
  insertVessel(0, {{0, 0}, {80, 0}, {80, 10}, {0, 10}}, u"0 0 1")->setMatrix(tilt);
  insertVessel(0, {{0, 10}, {20, 10}, {20, 15}}, u"1 0 0")->setMatrix(tilt);
  for (const float side : {-60, -20, 20, 60}) {
    SCOPED_TRACE(side);
    lookFrom({side, 0, 300}, {0, -6, 11}, {0, 1, 0});
    expectRgb(middle(), {0.625f, 0.125f, 0.5f});
  }
}

// The far post is seen through the opening of the tube, and the near one partly before its wall.
TEST_F(ClearThings, PostsKeepTheirOrderFromWithinAnOpenTube) {
  insertVessel(0, {{40, 0}, {40, 60}}, u"0 0 1");
  insertVessel(0, {{3, 0}, {3, 50}}, u"1 0 0");
  insertVessel(20, {{3, 44}, {3, 58}}, u"0 1 0");
  lookFrom({0, -36, 8}, {0, 0, 37}, {0, 0, 1});
  expectRgb(middle(), {0.8125f, 0.25f, 0.0625f});
}

// The middle of a bent label's box lies in the glass.
TEST_F(ClearThings, ALabelIsSeenOnTheGlassNotInIt) {
  insert(ball({0, 0, 0}, 80), u"0 0 1");
  const auto label = sheet(8, 8, [](double u, double v) {
    const double around = std::numbers::pi / 4 + u - 0.5, up = v - 0.5;
    const Vector normal(std::cos(around) * std::cos(up), std::sin(around) * std::cos(up),
                        std::sin(up));
    return std::pair(Point(0, 0, 0) + normal * 81, normal);
  });
  insert(label, u"1 0 0");
  for (const auto& [eye, seen] : {std::pair(200.f, vec3<float>{0.625f, 0.125f, 0.5f}),
                                  std::pair(-200.f, vec3<float>{0.25f, 0.125f, 0.875f})}) {
    lookFrom({eye, eye, 0}, {0, 0, 0}, {0, 0, 1});
    expectRgb(middle(), seen);
  }
}

// The line of sight through its middle runs along the side that its two triangles share.
TEST_F(ClearThings, ACardInGlassStaysBehindTheNearSideWhileTheViewTurns) {
  insert(ball({0, 0, 0}, 60), u"0 0 1");
  const auto card = square(20);
  card->setMatrix(krLinear::AffineMatrix().translate(0, 0, 54));
  insert(card, u"1 0 0");
  for (int i = -10; i <= 10; ++i) {
    SCOPED_TRACE(i);
    lookFrom({i * 12.f, i * -7.f, 300}, {0, 0, 54}, {0, 1, 0});
    expectRgb(middle(), {0.375f, 0.125f, 0.75f});
  }
}

// Its far side has a greater depth, so that opaque walls hide it, but keeps its place among clear
// things.
TEST_F(ClearThings, WaterLiesOnItsTrayInAParallelViewToo) {
  const auto water = insertVessel(0, {{0, 0}, {60, 0}, {60, 15}, {0, 15}}, u"0 0 1");
  water->setMaterial(asset(u"Water", {{u"material_Color", u"0.3 0.6 0.9 1"}}));
  water->getAppearance()->setEnvironmentLighting(
      material(u"", {{u"sourceImage", pictureFile("light.png", 4, 2, [](float, float) {
                        return Color{1, 1, 1, 1};
                      })}}));
  const auto tray = square(200);
  insert(tray, u"1 0 0");
  lookFrom({20, -100, 300}, {20, 10, 0}, {0, 0, 1});
  camera->ProjMatrix(
      new SharedMatrix(ADevMatrix::ComputeOrthoProjection(100, 100, 10, 2000, true)));
  Color seen[2];
  for (const int i : {0, 1}) {
    tray->setMatrix(krLinear::AffineMatrix().translate(0, 0, i == 0 ? -20 : -0.1));
    seen[i] = middle();
  }
  drawing::expectColor(seen[1], seen[0], 0.002f);
}

// The facets of the two cross. Through water that reaches into its wall, the basin is seen whole.
TEST_F(Effects, WaterHasNoFacesOnTheBasinThatItFills) {
  root->removeChild(object);
  const auto basin = sheet(24, 9, [](double u, double v) {
    const double around = 2 * std::numbers::pi * u, down = std::numbers::pi / 2 * v;
    const Vector normal(-std::cos(around) * std::cos(down), -std::sin(around) * std::cos(down),
                        std::sin(down));
    return std::pair(Point(0, 0, 0) - normal * 80, normal);
  });
  basin->setMaterial(asset(u"Generic"));
  root->insertChild(basin);
  krScene::linkLightToNode(*lamp, *basin);
  const auto picture = [&](const kr::Reference<krScene::MeshGeometry>& water) {
    water->setMaterial(asset(u"Water", {{u"material_Color", u"0.3 0.6 0.7 1"}}));
    root->insertChild(water);
    krScene::linkLightToNode(*lamp, *water);
    const Picture drawn = draw(31, {0, 0, 1, 1});
    root->removeChild(water);
    return drawn;
  };
  const Picture touching = picture(ball({0, 0, 0}, 80)), inside = picture(ball({0, 0, 0}, 84));
  for (int y = 6; y < 25; ++y)
    for (int x = 6; x < 25; ++x)
      drawing::expectColor(touching[31 * y + x], inside[31 * y + x], 0.05f);

  const auto filmFromBehind = [](double height) {
    return sheet(1, 1, [=](double u, double v) {
      return std::pair(Point(50 - u * 100, v * 100 - 50, height), Vector(0, 0, -1));
    });
  };
  drawing::expectColor(picture(filmFromBehind(-79))[480], picture(filmFromBehind(-40))[480], 0.01f);
}

TEST_F(Effects, AWhiteEnvironmentGivesEachColourBack) {
  lamp->setIsVisible(false);
  const auto white = [](float, float) { return Color{1, 1, 1, 1}; };
  for (const IString& file :
       {pictureFile("panorama.png", 4, 2, white), pictureFile("cross.png", 12, 16, white)}) {
    surroundWith({{u"sourceImage", file}});
    expectRgb(middleOf(material(u"TPF", {kOrange})), {1, 0.5, 0});
    expectRgb(middleOf(material(u"TPF", {kOrange, {u"reflectSource", u"value"}})), {1, 1, 1});
    expectRgb(middleOf(asset(u"Mirror", {{u"material_Color", u"0 1 0.5 1"}})), {0, 1, 0.5});
    expectRgb(middleOf(asset(u"Ceramic", {{u"material_Color", u"1 1 1 1"}})), {1, 1, 1});
  }
  const Material pane =
      asset(u"Glazing", {{u"material_Color", u"0 0.8 0.3 1"}, {u"material_Reflectance", u"0"}});
  expectRgb(middleOf(pane), {0, 0, 0.3});  // it gives its colour only to what lies behind
}

TEST_F(Effects, ASkyIsFoundWhereTexturesAreAndMissedAloud) {
  lamp->setIsVisible(false);
  pictureFile("bare sky.png", 4, 2, [](float, float) { return Color{1, 1, 1, 1}; });
  auto& settings = krSupport::ApplicationSettings::instance();
  settings.addDirectoryToSearchPath(krSupport::kFirstTextureSearchPath, folder.path());
  surroundWith({{u"sourceImage", u"bare sky.png"}});
  expectRgb(middleOf(material(u"TPF", {kOrange})), {1, 0.5, 0});
  settings.removeDirectoryFromSearchPath(krSupport::kFirstTextureSearchPath, folder.path());

  const Reports reports;
  for (const IString& sky : {folder.path(u"no sky.hdr"), IString(u"no bare sky.hdr")}) {
    surroundWith({{u"sourceImage", sky}});
    middleOf(material(u"TPF"));
    ASSERT_FALSE(reports.messages.empty());
    EXPECT_TRUE(reports.messages.back().ends_with(sky.asUTF8())) << reports.messages.back();
  }
}

TEST_F(Effects, FlecksThrowBackNoMoreLightThanPlainPaint) {
  const auto paint = [](const char16_t* flecks) {
    return asset(u"MetallicPaint", {{u"material_Color", u"0 0 0 1"},
                                    {u"material_Flecks", flecks},
                                    {u"material_FleckColor", u"1 1 1 1"},
                                    {u"material_FleckSize", u"0.01"}});
  };
  const Color plain = middleOf(paint(u"0"));
  EXPECT_GT(plain.x, 0.1f);
  expectRgb(middleOf(paint(u"1")), {plain.x, plain.y, plain.z});
}

TEST_F(Effects, AMaterialThatReflectsItsOwnPictureIsLitByItsEnvironment) {
  lamp->setIsVisible(false);
  const IString white = pictureFile("white.png", 4, 2, [](float, float) {
    return Color{1, 1, 1, 1};
  });
  for (const float gain : {1.f, 0.5f}) {
    surroundWith({{u"sourceImage", white}, {u"globalIBLGainValue", gain == 1 ? u"1" : u"0.5"}});
    expectRgb(middleOf(material(u"TPF", {kOrange, {u"reflectIBLSource", u"texture"}})),
              {gain, gain / 2, 0});
  }
}

// Whichever object comes first, each takes the environment from the side of its own normal.
TEST_F(Effects, TheEnvironmentFollowsTurnedNormals) {
  lamp->setIsVisible(false);
  surroundWith({{u"sourceImage", pictureFile("sky.png", 64, 32, [](float, float v) {
                   return Color{float(v > 0.5), float(v < 0.5), 0, 1};
                 })}});
  const Value reversed{u"normal", u"reverse"};
  expectRgb(middleOf(material(u"TPF", {reversed})), {0, 1, 0});
  expectRgb(middleOf(material(u"TPF")), {1, 0, 0});
  expectRgb(middleOf(material(u"TPF", {reversed, {u"bumpSource", u"color"}})), {0, 1, 0});
}

// Wherever they lie between the pixels.
TEST_F(Effects, EachStepOfAPatternShowsInItsRelief) {
  constexpr int kSize = 96;
  lamp->setLightDirection(krLinear::Normal(1, 0, 0.7));
  const struct {
    const char16_t* kind;
    Values values;
    int lit, shaded;  // flanks
  } cases[] = {{u"Tile",
                {{u"material_Bump_map_Width", u"1"},
                 {u"material_Bump_map_Height", u"1"},
                 {u"material_Bump_map_Columns", u"8"},
                 {u"material_Bump_map_Rows", u"1"},
                 {u"material_Bump_map_ColorVariance", u"0"},
                 {u"material_Bump_map_GapShare", u"0.2"}},
                8,
                8},
               {u"Checker",
                {{u"material_Bump_map_Width", u"0.25"},
                 {u"material_Bump_map_Height", u"100"},
                 {u"material_Bump_map_OffsetU", u"0.06"}},
                4,
                4},
               {u"Gradient",
                {{u"material_Bump_map_Width", u"0.25"}, {u"material_Bump_map_OffsetU", u"0.06"}},
                4,
                5}};
  for (const auto& c : cases)
    for (const float shift : {0.f, 0.5f, 1.f, 1.5f}) {
      Values values = {{u"material_Color", u"1 1 1 1"},
                       {u"material_Reflectance", u"0"},
                       {u"material_Bump_source", c.kind},
                       {u"material_BumpAmount", u"1"}};
      values.insert(values.end(), c.values.begin(), c.values.end());
      object->setMaterial(asset(u"Stone", values));
      lookFrom({shift, 0, 300}, {shift, 0, 0}, {0, 1, 0});
      const Picture picture = draw(kSize, {0.285f, 0, 0, 1});  // as light as a flat part
      const auto flanksOf = [&](auto isFlank) {
        int count = 0;
        bool isOn = false;
        for (int x = 0; x < kSize; ++x) {
          const bool wasOn = std::exchange(isOn, isFlank(picture[kSize / 2 * kSize + x].x));
          count += isOn && !wasOn;
        }
        return count;
      };
      const std::string name = QVR::OS::wcstombs(c.kind);
      EXPECT_EQ(flanksOf([](float light) { return light > 0.3f; }), c.lit) << name << shift;
      EXPECT_EQ(flanksOf([](float light) { return light < 0.27f; }), c.shaded) << name << shift;
    }
}

TEST_F(Effects, PicturesStandUpright) {
  lamp->setValueAsString(u"lightColor", Parameter::kDouble3, u"1 1 1");
  const IString file = quarters();
  for (const Material& group : {Material(material(u"Unlit_DT", {{u"diffuseTexture", file}})),
                                Material(material(u"Images", {{u"src", file}})),
                                Material(material(u"Background", {{u"backplateTexture", file}})),
                                asset(u"Stone", {{u"material_Color_source", u"UnifiedBitmap"},
                                                 {u"material_Color_unifiedbitmap_Bitmap", file},
                                                 {u"material_Color_map_Width", u"1"},
                                                 {u"material_Color_map_Height", u"1"},
                                                 {u"material_Reflectance", u"0"}})}) {
    SCOPED_TRACE(group->getType().asUTF8());
    const Picture picture = pictureOf(group);
    expectRgb(picture[2 * 9 + 2], {1, 0, 0});
    expectRgb(picture[2 * 9 + 6], {0, 1, 0});
    expectRgb(picture[6 * 9 + 2], {0, 0, 1});
  }
}

// Where its coordinates jump, the picture is white, but its mean is dark.
TEST_F(Effects, PicturesOnRoundPartsHaveNoLines) {
  const IString file = pictureFile("band.png", 64, 64, [](float, float v) {
    return std::abs(v - 0.5f) < 0.1f ? Color{1, 1, 1, 1} : Color{0, 0, 0, 1};
  });
  const auto bottle = sheet(32, 1, [](double u, double v) {
    const double angle = 2 * std::numbers::pi * u;
    const Vector normal(std::cos(angle), std::sin(angle), 0);
    return std::pair(Point(0, 0, 200 * v - 100) + normal * 50, normal);
  });
  root->insertChild(bottle);
  object->setIsVisible(false);
  lookFrom({0, -200, 0}, {0, 0, 0}, {0.3f, 0, 1});
  const std::pair<IString, IString> cases[] = {{u"cylinder", u"Repeat"},
                                               {u"cylinder", u"Clamp"},
                                               {u"equirectangular", u"Repeat"},
                                               {u"triplanar", u"Repeat"}};
  for (const auto& [projection, wrap] : cases) {
    bottle->setMaterial(
        material(u"Unlit_DT",
                 {{u"diffuseTexture", file},
                  {u"diffuseColor", u"0 0 0"},
                  {u"diffuseRepeatU", wrap},
                  {u"diffuseProjection", projection},
                  {u"diffuseProjMatrix", u"0.0017 -0.0047 0 0.0047 0.0017 0 0 0 0 0.5 0.5 0.5"}}));
    for (const Color& color : draw(160, {1, 1, 1, 1}))
      ASSERT_GT(color.x, 0.7) << projection.asUTF8() << ' ' << wrap.asUTF8();
  }
}

// Neither end of a scale mixes with the other, while a pattern goes on.
TEST_F(Effects, ClampedTexturesEndInTheirOwnColours) {
  const IString scale = pictureFile("scale.png", 4, 4, [](float u, float v) {
    return Color{float(u > 0.5), float(v > 0.5), 0, 1};
  });
  const auto cornerOf = [&](const char16_t* alongU, const char16_t* alongV) {
    object->setMaterial(material(
        u"Unlit_DT",
        {{u"diffuseTexture", scale}, {u"diffuseRepeatU", alongU}, {u"diffuseRepeatV", alongV}}));
    return draw(99, {})[98 * 99];  // u and v are 0
  };
  expectRgb(cornerOf(u"Clamp", u"Clamp"), {0, 0, 0});
  expectRgb(cornerOf(u"Clamp", u"Repeat"), {0, 0.48f, 0});
  expectRgb(cornerOf(u"Repeat", u"Clamp"), {0.48f, 0, 0});
}

TEST_F(Effects, EqualAppearancesShareAnInstanceWhileItIsUsed) {
  const AppearanceRef orange = appearanceOf(material(u"TPF", {kOrange}));
  const AutoPtr<EffectInstance> first(factory->create(orange, false));
  EXPECT_NE(factory->create(appearanceOf(material(u"Imported")), false), first.Get());
  factory->clearGraphicEffectCache(false);
  EXPECT_EQ(factory->getEffectInstanceCount(), 1);
  EXPECT_EQ(factory->create(orange, false), first.Get());
  EXPECT_EQ(factory->createGraphicScheme(orange), factory->createGraphicScheme(orange));
  factory->createsRayTracingMaterial(true);
  EXPECT_NE(factory->create(orange, false), first.Get());

  orange->insertLayerMaterial(material(u"Unlit"), 0);
  EXPECT_EQ(queryAs<LayeredEffectInstance>(factory->create(orange, false))->LayerCount(), 2);
  EXPECT_EQ(queryAs<LayeredEffectInstance>(factory->create(orange, true))->LayerCount(), 1);
  orange->setLayerVisible(0, false);
  EXPECT_FALSE(queryAs<LayeredEffectInstance>(factory->create(orange, false)));
}

TEST_F(Effects, AChangedPictureIsReadAgain) {
  const auto paint = [&](const Color& color) {
    return pictureFile("picture.png", 4, 2, [&](float, float) { return color; });
  };
  const IString file = paint({1, 0, 0, 1});
  const auto textured = [&] { return material(u"Unlit_DT", {{u"diffuseTexture", file}}); };
  expectRgb(middleOf(textured()), {1, 0, 0});
  paint({0, 1, 1, 1});
  object->setMaterial(textured());
  Refresh::instance().update();  // as for a traced snapshot, which begins no frame
  paint({0, 1, 0, 1});
  expectRgb(middleOf(textured()), {0, 1, 0});

  lamp->setIsVisible(false);
  surroundWith({{u"sourceImage", file}});
  expectRgb(middleOf(material(u"TPF")), {0, 1, 0});
  paint({1, 0, 1, 1});
  expectRgb(middleOf(material(u"TPF")), {1, 0, 1});
}

TEST_F(Effects, AThousandMaterialsOfTenStructuresMakeTenPrograms) {
  const Values structures[] = {{},
                               {{u"reflectSource", u"value"}},
                               {{u"specular2Source", u"color"}},
                               {{u"diffuseSource", u"texture"}},
                               {{u"bumpSource", u"texture"}},
                               {{u"sided", u"single"}},
                               {{u"occlusionSource", u"color"}},
                               {{u"normal", u"automatic"}}};
  const Material assets[] = {asset(u"Metal"), asset(u"MetallicPaint")};
  root->removeChild(object);
  for (int i = 0; i < 1000; ++i) {
    IString color;
    color.format("%g 0 0 1", i / 1000.0);
    const int kind = i % 10;
    const Material group =
        kind < 8 ? Material(material(u"TPF", structures[kind])) : assets[kind - 8]->clone();
    setValues(*group, {{kind < 8 ? u"diffuseColor" : u"material_Color", color}});
    const auto node = square(10);
    node->setMaterial(group);
    root->insertChild(node);
    krScene::linkLightToNode(*lamp, *node);
  }
  lamp->setLightType(Light::kSpotLight);  // which no other test here has compiled for
  const int before = drawing::device()->Data().ProgramCount();
  draw(4, {});
  EXPECT_EQ(drawing::device()->Data().ProgramCount() - before, 10);
}

// The second is the name of a registered class that is no shader.
TEST_F(Effects, AnUnknownTypeIsReportedOnceAndShowsItsNormals) {
  const Color normals = middleOf(material(u""));
  const Reports reports;
  for (const char16_t* type : {u"Velvet", u"DrawAgent", u"Velvet"})
    EXPECT_EQ(
        middleOf(material(type, {{u"count", IString(reports.messages.size() < 2 ? u"1" : u"2")}})),
        normals);
  EXPECT_EQ(reports.messages.size(), 2u);
}

TEST_F(Effects, TextBecomesATexture) {
  const kr::Reference<krScene::TextGeometry> text = new krScene::TextGeometry;
  text->setText(u"Label");
  EffectInstance* made = nullptr;
  ASSERT_TRUE(factory->createText(text.get(), made));
  const AutoPtr<EffectInstance> instance(made);
  const IBaseRaster& raster = *instance->Texture(0)->TheTexture();
  EXPECT_GT(raster.Width(), raster.Height());
}

TEST_F(Effects, ADynamicTextureLooksAsItsFileDoes) {
  krSupport::DynamicTextures host;
  std::vector<std::uint8_t> pixels;  // as in quarters(), blue first
  for (int i = 0; i < 16 * 16; ++i) {
    const std::uint8_t right = i % 16 < 8 ? 0 : 255, left = 255 - right;
    if (i / 16 < 8)
      pixels.insert(pixels.end(), {0, right, left, 255});
    else
      pixels.insert(pixels.end(), {255, right, right, 255});
  }
  ASSERT_TRUE(host.create(u"film", 16, 16) && host.set(u"film", pixels.data()));
  host.modified(u"film");  // only once: later effects find it uploaded
  for (const IString channel : {u"diffuse", u"transparency", u"decal"}) {
    SCOPED_TRACE(channel.asUTF8());
    const auto showing = [&](const IString& texture) {
      object->setMaterial(
          material(u"TPF", {{channel + u"Source", u"texture"}, {channel + u"Texture", texture}}));
      return draw(9, {1, 1, 1, 1});
    };
    const Picture expected = showing(quarters()), picture = showing(u"dtx:film");
    for (const int i : {2 * 9 + 2, 2 * 9 + 6, 6 * 9 + 2, 6 * 9 + 6})
      drawing::expectColor(picture[i], expected[i], 0.015f);
  }

  pictureOf(material(u"TPF"));
  Refresh::instance().update();
  EXPECT_FALSE(host.areAnyBound());
}

TEST_F(Effects, OcclusionThatWasBakedForASingleMeshShows) {
  const krSupport::TestAccount account;
  krSupport::ApplicationSettings::instance().setWorkingDirectory(folder.path());
  krGeom::CompactMesh& mesh = *object->getGeometryData()->compactMeshes().back();
  mesh.deleteAttributes("occlusion_uvs");
  mesh.deleteAttributes(krGeom::CompactMesh::ColoursName);
  object->setUniqueId(u"floor");
  const float open = middleOf(material(u"TPF")).x;

  const auto roof = square(400);
  roof->setMatrix(krLinear::AffineMatrix().translate(0, 0, 80));
  root->insertChild(roof);
  krScene::AmbientOcclusionAlg baking;
  baking.setOccludersRoot(root);
  baking.addReceiver(object);
  ASSERT_TRUE(baking.prepareData());
  baking.compute();
  root->removeChild(roof);
  EXPECT_LT(draw(9, {})[40].x, open / 2);
}

TEST_F(Effects, TheUseOfMeasuredPaintIsReported) {
  krSupport::TestReports reports;
  krSupport::krQTPClient& client = krSupport::krQTPClient::instance();
  client.initialize(0, u"", u"", false);
  const auto reportsUseAfter = [&](const char16_t* type) {
    client.startWaypoint(krSupport::kQTPScene);
    factory->create(appearanceOf(material(type, {{u"sided", u"single"}})), false);
    client.submitWaypoint(krSupport::kQTPScene);
    for (const auto& state : reports.last.states)
      for (const auto& attribute : state.attributes)
        if (viewOf(attribute.key).ends_with(u"USING_XRITE_MATERIALS")) return true;
    return false;
  };
  EXPECT_FALSE(reportsUseAfter(u"TPF"));
  EXPECT_TRUE(reportsUseAfter(u"X-Rite"));
  client.uninitialize();
}

}  // namespace
}  // namespace krDrawBridge::studio
