// What only the ray tracer shows. The settings that it shares with the real-time picture are in
// LooksTest.cpp.
#include "drawbridge/effects/TestLooks.h"

namespace krDrawBridge::studio {
namespace {

using QVR::BrixtelShaderInterface::AMaterial;

// The constructor starts the tracer before the body of a test runs, so what a test sets on objects
// and materials is shot with tracing on.
struct TracedLooks : Looks {
  TracedLooks() { startTracing(); }

  // The ground's material has the type TPF whatever is asked for; a RayTracingMaterialHint among
  // the plain values is what sets the kinds of ground apart. The values in more are set afterwards
  // and so win over plain ones of the same name. The name serves both the shot and its check, so
  // each call in a test needs its own.
  void onGround(const std::string& name, const Values& plain, const Values& more = {}) {
    const Material group = material(u"TPF", plain);
    setValues(*group, more);
    ground->setMaterial(group);
    expectNew(name, shoot(name));
  }
};

TEST_F(TracedLooks, Glass) {
  const Value absorbs{u"transparencyAbsorbanceEnabled", u"true"};
  const Value bends{u"transparencyRefractiveIndex", u"1.5"};
  // The shared values hold the absorbance and its colour, but not the switch for it, which only
  // the looks with absorbs bring along. Two looks give the absorbance of 100 anew: as 30, and as
  // 0, the limit at which no depth is left to absorb over.
  expectAllNew(material, u"TPF",
               {red,
                {u"transparencyColor", u"0.7 0.7 0.7"},
                {u"transparencyAbsorbance", u"100"},
                {u"transparencyAbsorbanceColor", u"0.3 0.9 0.5"}},
               {{"bending", {bends}},
                {"a slab", {bends, {u"transparencySimulateThickness", u"15"}}},
                {"absorbing", {absorbs}},
                {"shallow", {absorbs, {u"transparencyAbsorbance", u"30"}}},
                {"no depth", {absorbs, {u"transparencyAbsorbance", u"0"}}},
                {"absorbing only", {absorbs, {u"transparencyAbsorbanceOverride", u"true"}}}});
}

TEST_F(TracedLooks, Highlights) {
  // The looks of the second highlight need a source for it, so each of them carries this value.
  // The shared eccentricity2 of 0.2 is theirs too, and "wide coat" replaces it with 0.6.
  const Value coat{u"specular2Source", u"color"};
  expectAllNew(
      material, u"TPF",
      {red,
       {u"reflectSource", u"value"},
       {u"reflectValue", u"0.6"},
       {u"specularSource", u"color"},
       {u"clearCoatFresnel", u"0.5 1 3 1"},
       {u"eccentricity2", u"0.2"}},
      {{"wide", {{u"eccentricity", u"0.6"}}},
       {"weak", {{u"rolloff", u"0.05"}}},
       {"absorbing", {{u"reflectAbsorbance", u"0.7"}}},
       {"spotted",
        {{u"reflectType", u"custom"},
         {u"specularSource", u"texture"},
         {u"specularTexture", spots}}},
       {"grey", {{u"globalIBLSatValue", u"0"}}},
       {"contrast", {{u"globalIBLContrastValue", u"0.5"}}},
       {"pivot", {{u"globalIBLContrastValue", u"0.5"}, {u"globalIBLContrastPivot", u"0.2"}}},
       {"coat", {coat}},
       {"blue coat", {coat, {u"specular2Color", u"0 0.5 1"}}},
       {"wide coat", {coat, {u"eccentricity2", u"0.6"}}},
       {"no coat highlight", {coat, {u"specular2LightGainValue", u"0"}}}});
}

TEST_F(TracedLooks, Grounds) {
  lookFrom({0, -330, 260}, {0, 0, 20}, {0, 0, 1});
  object->setMaterial(asset(u"Mirror"));
  // Each kind of ground is shot four times, with the hint as the start of the name: "TPF", "TPF
  // red", "TPF weak" and "TPF no shadow". Only one value differs from the plain ground, so a
  // change in one picture points to that value.
  for (const char16_t* hint : {u"TPF", u"ShadowPlaneMIC", u"BackgroundGeometryMIC"}) {
    const Values plain = {{u"RayTracingMaterialHint", hint},
                          {u"diffuseSource", u"texture"},
                          {u"diffuseTexture", tiles}};
    const std::string name = IString(hint).asUTF8();
    onGround(name, plain);
    onGround(name + " red", plain, {{u"envShadowColor", u"0.8 0 0"}});
    onGround(name + " weak", plain, {{u"envShadowIntensity", u"0.3"}});
    onGround(name + " no shadow", plain, {{u"rtreceiveshadow", u"0"}});
  }
  // The same hint as the last one of the loop, but with another picture on it and under names of
  // its own. From here on the looks vary the picture and its reflection, no longer the shadow.
  const Values dome = {{u"RayTracingMaterialHint", u"BackgroundGeometryMIC"},
                       {u"diffuseSource", u"texture"},
                       {u"diffuseTexture", waves}};
  onGround("dome", dome);
  onGround("reflected", dome, {{u"RayTracingReflectIBLMaps", u"0"}});
  onGround("dim", dome, {{u"diffuseTextureGainValue", u"0.4"}});
  onGround("grey", dome, {{u"diffuseTextureSatValue", u"0"}});
  onGround("green", dome,
           {{u"diffuseTextureGainSource", u"color"}, {u"diffuseTextureGainColor", u"0 1 0"}});
}

TEST_F(TracedLooks, LooksInThePlaceOfAMaterial) {
  using krScene::Appearance;
  expectAllNew(material, u"Locator", {}, {{"red", {red}}});
  expectAllNew(material, u"Q7T::Unlit", {{u"diffuseColor", u"0.2 0.7 0.2"}}, {});
  expectAllNew(material, u"EFWorkerSolid", {},
               {{"destination", {{u"patchState", u"patchStateDestination"}}}});

  // This state stays on the object's appearance and holds for all that is shot afterwards, so the
  // looks that don't want it have to come before.
  object->getAppearance()->setDrawStates(Appearance::kDrawShowNormals);
  for (const char16_t* side : {u"normal", u"reverse", u"automatic"}) {
    // The side is forced on the appearance while the material is a plain TPF each time, so the
    // three pictures can differ only by what the appearance says.
    object->getAppearance()->forceDrawPropertyS(u"normal", side);
    expectNew(IString(side).asUTF8(), shoot(IString(side).asUTF8(), material(u"TPF")));
  }
}

// A square that fills the picture, so that nothing shades it.
class Traced : public Studio {
 protected:
  // Tracing starts last, when the square, its lamp and the view are in place. The view goes
  // straight down the z axis with y upwards, so columns of a picture follow x and rows follow y.
  Traced() {
    krSupport::SystemInformation::instance().setConfigSwitch(u"LinearizeInput", true);
    root->insertChild(object);
    krScene::linkLightToNode(*lamp, *object);
    lookFrom({0, 0, 300}, {0, 0, 0}, {0, 1, 0});
    startTracing();
  }

  void expectAsInRealTime(const Material& group, float tolerance) {
    expectAsInRealTime(*object, group, tolerance);
  }
  // Compares four pixels of a 12 by 12 picture, one well inside each quarter: column 2 in row 9 is
  // pixel 9 * 12 + 2 = 110. Edges and the middle, where neighbouring colours mix, are left out.
  // Both pictures have the same white background, which matters wherever the material lets it
  // through.
  void expectAsInRealTime(krScene::MeshGeometry& shown, const Material& group, float tolerance) {
    constexpr int kSize = 12;
    shown.setMaterial(group);
    const Picture traced = trace(kSize, {0, 0, 1, 1}), drawn = draw(kSize, {0, 0, 1, 1});
    for (const int x : {2, 9})
      for (const int y : {2, 9}) {
        const Color &a = traced[y * kSize + x], &b = drawn[y * kSize + x];
        // The expected alpha is the traced one itself, so that only red, green and blue are
        // compared.
        drawing::expectColor(a, {b.x, b.y, b.z, a.w}, tolerance);
      }
  }
  // Null if the palette has no material for the effect, which the last test relies on.
  AMaterial* materialOf(EffectInstance* effect) {
    return Singleton<QVR::Brixtel::BrixtelPalette>::Instance()->MaterialInterface(effect);
  }

  // The members are made before the body of the constructor, which already uses the square and the
  // lamp.
  const kr::Reference<krScene::MeshGeometry> object = square(186);
  const kr::Reference<Light> lamp =
      addLight(u"lamp", Light::kDirectionalLight, {40, 0, 100}, {{u"lightColor", u"0.9 0.9 0.9"}});
  // Each quarter has its own colour, so a picture that is turned, mirrored or shifted shows in the
  // four pixels compared. The upper half (v above 0.5) is red and green with alpha 1; the lower
  // half has alpha 0, for the looks that take their transparency from it.
  const IString quarters = pictureFile("quarters.png", 16, 16, [](float u, float v) {
    return v > 0.5 ? Color{u < 0.5 ? 0.8f : 0, u > 0.5 ? 0.8f : 0, 0, 1}
                   : Color{0.1f, u > 0.5 ? 0.9f : 0.2f, 0.6f, 0};
  });
};

TEST_F(Traced, ColoursAndPicturesAreThoseOfRealTime) {
  // The same colour everywhere, so the size of the picture doesn't matter. Read as a normal by 2c
  // - 1 it is (0.6, 0.2, 0.8), which leans by different amounts in x and y; exchanged axes would
  // therefore change the shading.
  const IString tilted = pictureFile("tilted.png", 2, 2, [](float, float) {
    return Color{0.8f, 0.6f, 0.9f, 1};
  });
  // What the looks start from. The projection matrix has three rows for x, y and z and a fourth
  // for the shift. It makes a quarter turn and spans 200 units: x = 80 gives v = 0.5 + 80 * 0.005
  // = 0.9.
  const Values textured = {{u"bumpTexture", tilted},
                           {u"diffuseSource", u"texture"},
                           {u"diffuseTexture", quarters},
                           {u"diffuseColor", u"0.9 0.5 0.1"},
                           {u"diffuseProjMatrix", u"0 0.005 0 -0.005 0 0 0 0 0.005 0.5 0.5 0.5"}};
  const Value bump{u"bumpSource", u"texture"};
  // A look's matrix moves the coordinates of the picture. "turned" makes u' = 1 - v and v' = u,
  // where the shift by 1 keeps u' between 0 and 1. "mirrored" has no such shift and needs the
  // picture to repeat: 0.2 becomes -0.2, which is 0.8 again. The two clamped ones shift u by 0.5,
  // so 0.8 becomes 1.3 and has to take the colour of the edge.
  const Look looks[] = {
      {"colour", {{u"diffuseSource", u"color"}}},
      {"picture", {}},
      {"tinted", {{u"diffuseTextureTintColor", u"1 0.5 0.8"}}},
      {"turned", {{u"diffuseUVMatrix", u"0 1 0 -1 0 0 0 0 1 1 0 0"}}},
      {"mirrored", {{u"diffuseUVMatrix", u"-1 0 0 0 1 0 0 0 1 0 0 0"}}},
      {"upside down", {{u"diffuseUVMatrix", u"1 0 0 0 -1 0 0 0 1 0 0 0"}}},
      {"sheared", {{u"diffuseUVMatrix", u"1 0 0 0.5 1 0 0 0 1 0 0 0"}}},
      {"clamped",
       {{u"diffuseUVMatrix", u"1 0 0 0 1 0 0 0 1 0.5 0 0"}, {u"diffuseRepeatU", u"Clamp"}}},
      {"held at its edges",
       {{u"diffuseUVMatrix", u"1 0 0 0 1 0 0 0 1 0.5 0 0"}, {u"wrapMode", u"Clamp"}}},
      {"planar", {{u"diffuseProjection", u"planar"}}},
      {"triplanar", {{u"diffuseProjection", u"triplanar"}}},
      {"cylinder",
       {{u"diffuseProjection", u"cylinder"},
        {u"diffuseProjMatrix", u"0.005 0 0 0 0 0.005 0 0.005 0 0.5 0.9 0.5"}}},
      {"equirectangular",
       {{u"diffuseProjection", u"equirectangular"},
        {u"diffuseProjMatrix", u"0.005 0 0 0 0 0.005 0 0.005 0 0.5 0.9 0.5"}}},
      {"one side", {{u"sided", u"single"}}},
      {"other side", {{u"sided", u"single"}, {u"normal", u"reverse"}}},
      {"clear", {{u"transparencyColor", u"0.5 0.5 0.5"}}},
      {"clear by alpha", {{u"transparencySource", u"alpha"}}},
      {"bump", {bump}},
      {"planar bump", {bump, {u"bumpProjection", u"planar"}}}};
  for (const Look& look : looks) {
    SCOPED_TRACE(look.name);
    // Made anew for each look, so that no value of the look before is left in it.
    const Material group = material(u"TPF", textured);
    setValues(*group, look.values);
    expectAsInRealTime(group, 0.02f);
  }
}

TEST_F(Traced, UnlitPicturesAreThoseOfRealTime) {
  for (const char16_t* type : {u"Unlit_DT", u"Q7T::Unlit_DT", u"Unlit_DT_OA"})
    expectAsInRealTime(material(type, {{u"diffuseTexture", quarters}}), 0.02f);
}

TEST_F(Traced, TheSkyIsThatOfRealTime) {
  constexpr double kPi = std::numbers::pi;
  // Gives each direction a colour of its own. Components from -1 to 1 become 0.1 to 0.9, which a
  // picture of bytes can hold as well as one of floats.
  const auto colorOf = [](const Vector& d) {
    return Color{float(0.5 + 0.4 * d.x), float(0.5 + 0.4 * d.y), float(0.5 + 0.4 * d.z), 1};
  };
  // The direction that a panorama shows at a place: u = 0.25 in the middle row is +x, u = 0.5 is
  // -y, and v = 1 is straight up, +z.
  const auto byAngles = [&](float u, float v) {
    const double around = 2 * kPi * (u - 0.25), up = kPi * (v - 0.5);
    return colorOf(
        {std::cos(up) * std::cos(around), -std::cos(up) * std::sin(around), std::sin(up)});
  };
  const Value panorama{u"sourceImage", pictureFile("sky.hdr", 128, 64, byAngles)};
  const Value ofBytes{u"sourceImage", pictureFile("sky.png", 128, 64, byAngles)};
  const Value onBall{
      u"sourceImage", pictureFile("ball.hdr", 128, 128, [&](float u, float v) {
        // The distance from the middle is the angle from -y: the middle of the ball looks along
        // -y, half way out is a right angle to it, and the rim is +y. The corners beyond the rim
        // are held at that angle too.
        const double x = 2 * u - 1, z = 2 * v - 1, r = std::hypot(x, z),
                     angle = kPi * std::min(r, 1.0);
        return colorOf({x / r * std::sin(angle), -std::cos(angle), z / r * std::sin(angle)});
      })};
  // A spot of about four by four texels, 0.004 * 1024 wide and 0.008 * 512 high, gives all the
  // light. A tracer that reaches it only by chance, or a sky that is reduced too coarsely, would
  // miss the brightness of real time.
  const Value sun{u"sourceImage", pictureFile("sun.hdr", 1024, 512, [](float u, float v) {
                    const bool shines = std::abs(u - 0.3f) < 0.002f && std::abs(v - 0.8f) < 0.004f;
                    return shines ? Color{5000, 5000, 5000, 1} : Color{};
                  })};
  const Value turned{u"globalIBLMatrix", u"0 1 0 -1 0 0 0 0 1 0 0 0"};
  // A turn about x alone, with 0.6 and 0.8 as cosine and sine, so lengths stay as they are. Unlike
  // the quarter turn about z it moves the poles of the sky.
  const Value tilted{u"globalIBLMatrix", u"1 0 0 0 0.6 0.8 0 -0.8 0.6 0 0 0"};

  // A ball has normals in many directions, so its four pixels are lit by, and mirror, different
  // parts of the sky. The square would show but one.
  const auto solid = ball({0, 0, 0}, 120);
  root->removeChild(object);
  root->insertChild(solid);
  // With black as its own colour, the ball shows what it reflects and nothing diffuse.
  const Values mirror{{u"diffuseColor", u"0 0 0"}, {u"reflectSource", u"value"}};
  for (const Values& sky : {Values{panorama},
                            {ofBytes},
                            {panorama, turned},
                            {panorama, tilted},
                            {onBall},
                            {onBall, turned},
                            {sun},
                            {sun, turned}}) {
    SCOPED_TRACE(sky.front().text.asUTF8() + std::string(sky.size() > 1 ? " turned" : ""));
    const ParametersRef environment = material(u"", sky);
    // Real time takes the sky from the appearance and the tracer from its own setting. Both have
    // to get the same one, or the pictures compared have different light.
    solid->getAppearance()->setEnvironmentLighting(environment);
    tracer->setEnvironmentLight(environment);
    expectAsInRealTime(*solid, material(u"TPF"), 0.03f);
    // In a mirror this sky is black but for a tiny spot, which four pixels say nothing about, so
    // it is compared by its diffuse light alone.
    if (sky.front().text == sun.text) continue;
    expectAsInRealTime(*solid, material(u"TPF", mirror), 0.03f);
    const Material own = material(u"TPF", mirror);
    // The material's own reflection picture is never turned, while the sky may be; a reflection
    // that still came from the sky would differ in those rounds.
    setValues(*own, {{u"reflectIBLSource", u"texture"}, {u"reflectIBLTexture", ofBytes.text}});
    expectAsInRealTime(*solid, own, 0.03f);
  }
}

TEST_F(Traced, MaterialsUnderLampAndSkyAreThoseOfRealTime) {
  // One colour in all directions, so four by two texels are enough and neither the turn of the sky
  // nor its filtering has a part in the result. That allows the narrow tolerance of 0.01.
  const auto blue = [](float, float) { return Color{0.4f, 0.6f, 0.8f, 1}; };
  const ParametersRef sky = material(u"", {{u"sourceImage", pictureFile("sky.hdr", 4, 2, blue)}});
  tracer->setEnvironmentLight(sky);
  object->getAppearance()->setEnvironmentLighting(sky);
  const Value grey{u"diffuseColor", u"0.5 0.5 0.5"}, mirrors{u"reflectSource", u"value"};
  for (const ParametersRef& group :
       {material(u"Unlit", {grey}),
        material(u"TPF",
                 {grey, {u"transparencySource", u"alpha"}, {u"transparencyColor", u"0.5 0.5 0.5"}}),
        material(u"TPF", {grey, mirrors, {u"reflectType", u"custom"}, {u"reflectValue", u"0.5"}})})
    expectAsInRealTime(group, 0.01f);
}

// Shares of coverage and occlusion are no display colours.
TEST_F(Traced, LayersAndBakedOcclusionAreThoseOfRealTime) {
  // With LinearizeInput on, a display colour of 0.5 becomes about 0.214. As a share it has to stay
  // 0.5: half of the sky's light for the occlusion, and an even mix of red and green for the
  // layer.
  const auto half = [](float, float) { return Color{0.5f, 0.5f, 0.5f, 1}; };
  const auto white = [](float, float) { return Color{1, 1, 1, 1}; };
  const IString halves = pictureFile("half.png", 4, 4, half);
  const ParametersRef sky =
      material(u"", {{u"sourceImage", pictureFile("white.png", 4, 2, white)}});
  tracer->setEnvironmentLight(sky);
  tracer->setRTUsePrecalculatedAO(true);
  object->getAppearance()->setEnvironmentLighting(sky);
  // Leaves the sky as the only light, since baked occlusion is about light from all around.
  lamp->setIsVisible(false);
  const Value green{u"diffuseColor", u"0.1 0.7 0.2"}, red{u"diffuseColor", u"0.8 0.1 0.1"};
  expectAsInRealTime(
      material(u"TPF", {green, {u"occlusionSource", u"texture"}, {u"occlusionTexture", halves}}),
      0.02f);
  for (const char16_t* type : {u"Unlit", u"TPF"}) {
    object->getAppearance()->insertLayerMaterial(
        material(type, {red, {u"decalSource", u"texture"}, {u"decalTexture", halves}}), 0);
    expectAsInRealTime(material(u"TPF", {green}), 0.02f);
    // Without this the layer of the first type would still lie on the object in the second round.
    object->getAppearance()->clearLayerMaterials();
  }
}

TEST_F(Traced, ASkyThatIsSavedAgainLightsAnew) {
  // Writes to the same file name each time, so a second call replaces the picture under the path
  // that the sky already has.
  const auto paint = [&](const Color& color) {
    return pictureFile("sky.png", 4, 2, [&](float, float) { return color; });
  };
  lamp->setIsVisible(false);
  object->setMaterial(material(u"TPF"));
  tracer->setEnvironmentLight(material(u"", {{u"sourceImage", paint({1, 0, 0, 1})}}));
  const Color red = trace(12, {})[6 * 12 + 6];
  // The path returned isn't needed and the sky isn't set again: the tracer has to notice by itself
  // that the file has changed.
  paint({0, 1, 0, 1});
  const Color green = trace(12, {})[6 * 12 + 6];
  // Two black pictures would pass the comparison below, so the red light has to be there first.
  // The green one is then expected to be the same with red and green exchanged.
  EXPECT_GT(red.x, 0.3f);
  drawing::expectColor(green, {red.y, red.x, red.z, 1}, 0.01f);
}

TEST_F(Traced, PearlIsThatOfRealTime) {
  lookFrom({280, 0, 110}, {0, 0, 0}, {0, 0, 1});
  // Takes the middle pixel, 6 * 12 + 6, without and with pearl and returns the difference. What
  // the two renderers do differently with the paint beneath falls out of the comparison.
  const auto change = [&](const auto& take) {
    std::vector<Color> middles;
    for (const char16_t* pearl : {u"0", u"1"}) {
      object->setMaterial(asset(u"MetallicPaint", {{u"material_Color", u"0.8 0 0 1"},
                                                   {u"material_Flecks", u"0"},
                                                   {u"material_Pearl", pearl},
                                                   {u"material_PearlAmount", u"1"},
                                                   {u"material_PearlColor", u"0 0 1 1"}}));
      middles.push_back(take()[6 * 12 + 6]);
    }
    return middles[1] - middles[0];
  };
  const Color drawn = change([&] { return draw(12, {}); });
  // Makes sure that pearl adds blue in real time at this low view; otherwise two differences of
  // zero would agree.
  EXPECT_GT(drawn.z, 0.1f);
  drawing::expectColor(change([&] { return trace(12, {}); }), drawn, 0.03f);
}

TEST_F(Traced, OcclusionReachesAsFarAsTheMaterialOrElseTheViewerSays) {
  const auto reachOf = [&](const Material& group) {
    object->setMaterial(group);
    // The render node gets the values of the new material only with the update, so the attributes
    // can't be read before it.
    Refresh::instance().update();
    QVR::Brixtel::NodeAttributes attributes;
    QVR::Brixtel::Attributes::GetNodeAttributes(
        Refresh::instance().getWorldManager().getRenderNode(*object), attributes);
    return attributes.OcclusionMaxDistance();
  };
  constexpr float kThatOfTheViewer = 0;
  const Material near = material(u"TPF", {{u"RTambientTraceDistance", u"50"}});
  EXPECT_EQ(reachOf(near), 50);
  EXPECT_EQ(reachOf(material(u"TPF")), kThatOfTheViewer);
  // Puts the reach of 50 back, so that the next line shows an asset clearing it, as the plain TPF
  // did above.
  reachOf(near);
  EXPECT_EQ(reachOf(asset(u"Stone")), kThatOfTheViewer);
}

TEST_F(Traced, WithoutItsPictureAMaterialHasItsPlainColour) {
  const Reports reports;
  const ParametersRef white =
      material(u"", {{u"sourceImage", pictureFile("white.png", 4, 2, [](float, float) {
                        return Color{1, 1, 1, 1};
                      })}});
  tracer->setEnvironmentLight(white);
  object->getAppearance()->setEnvironmentLighting(white);
  const auto shoot = [&](const Material& group) {
    object->setMaterial(group);
    // Pixel 50 is column 2 in row 4, the same place for both renderers.
    return std::pair(trace(12, {})[50], draw(12, {})[50]);
  };
  // Inversion turns whatever stands in for a missing picture into its opposite, so a filler that
  // happens to leave the material opaque would make it clear here.
  const Value orange{u"diffuseColor", u"0.9 0.5 0.1"},
      inverted{u"transparencyInvertTexture", u"true"};
  const Look looks[] = {
      {"colour", {{u"diffuseSource", u"texture"}}},
      {"transparency", {{u"transparencySource", u"texture"}, inverted}},
      {"alpha", {{u"diffuseSource", u"texture"}, {u"transparencySource", u"alpha"}, inverted}},
      {"bump", {{u"bumpSource", u"texture"}}},
      {"occlusion", {{u"occlusionSource", u"texture"}}}};
  for (const char16_t* type : {u"TPF", u"Unlit"}) {
    const auto [traced, drawn] = shoot(material(type, {orange}));
    EXPECT_GT(traced.x, 0.3f);
    for (const Look& look : looks) {
      SCOPED_TRACE(look.name);
      const Material group = material(type, {orange});
      setValues(*group, look.values);
      // All four channels get the path of a file that doesn't exist, but only those whose source
      // the look sets to a picture should ask for it.
      for (const IString channel : {u"diffuse", u"transparency", u"bump", u"occlusion"})
        setValues(*group, {{channel + u"Texture", folder.path(u"gone.png")}});
      const auto [tracedWithout, drawnWithout] = shoot(group);
      drawing::expectColor(tracedWithout, traced, 0.02f);
      // Real time is compared without alpha, the traced picture above with it.
      drawing::expectColor(drawnWithout, {drawn.x, drawn.y, drawn.z, drawnWithout.w}, 0.02f);
    }
  }
}

TEST_F(Traced, EachKindOfAssetArrivesWithItsColourAndPicture) {
  // A floor of white light below and a white sky above, for those that mirror or let through.
  const auto white = [](float, float) { return Color{1, 1, 1, 1}; };
  const ParametersRef sky = material(u"", {{u"sourceImage", pictureFile("sky.png", 4, 2, white)}});
  tracer->setEnvironmentLight(sky);
  const auto below = square(400);
  // Two units below the object, so that the two surfaces don't coincide.
  below->setMatrix(krLinear::AffineMatrix().translate(0, 0, -2));
  below->setMaterial(material(u"Q7T::Unlit"));
  root->insertChild(below);

  // The index of the largest of red, green and blue. A tie goes to the later one: equal red and
  // green above blue fail both comparisons for red, then green against blue decides, and grey
  // gives 2.
  const auto strongest = [](const Color& c) {
    return c.x > c.y && c.x > c.z ? 0 : c.y > c.z ? 1 : 2;
  };
  for (const char16_t* kind :
       {u"Generic", u"Hardwood", u"Metal", u"Ceramic", u"Concrete", u"PlasticVinyl", u"Stone",
        u"WallPaint", u"MasonryCMU", u"Glazing", u"MetallicPaint", u"Mirror"}) {
    SCOPED_TRACE(IString(kind).asUTF8());
    object->setMaterial(asset(kind, {{u"material_Color", u"0.1 0.8 0.2 1"}}));
    const Color plain = trace(12, {})[2 * 12 + 2];
    EXPECT_GT(plain.y, 2 * std::max(plain.x, plain.z));

    object->setMaterial(asset(kind, {{u"material_Color_source", u"UnifiedBitmap"},
                                     {u"material_Color_unifiedbitmap_Bitmap", quarters},
                                     {u"material_Color_map_Width", u"1"},
                                     {u"material_Color_map_Height", u"1"}}));
    const Picture picture = trace(12, {});
    if (IString(kind) == u"Mirror") {  // its shader takes no picture, but the mean colour
      // The mean is taken of linear values. For red, 0.8 is 0.604 and 0.1 is 0.010, so the four
      // quarters give (0.604 + 0 + 0.010 + 0.010) / 4 = 0.156.
      drawing::expectColor(picture[2 * 12 + 2], {0.156f, 0.356f, 0.159f, 1}, 0.02f);
      continue;
    }
    EXPECT_EQ(strongest(picture[2 * 12 + 2]), 0);
    EXPECT_EQ(strongest(picture[2 * 12 + 9]), 1);
    EXPECT_EQ(strongest(picture[9 * 12 + 2]), 2);
  }
}

TEST_F(Traced, SizeAndPlaceChangeNothing) {
  const Material group =
      material(u"TPF", {{u"diffuseSource", u"texture"}, {u"diffuseTexture", quarters}});
  // Small, far away, and both large and mirrored. At 1e5 neighbouring floats are already 1/128
  // apart, so positions lose their finer digits there.
  for (const auto& [scale, away] : {std::pair{0.1f, 0.f}, {1.f, 1e5f}, {-4.f, -3e4f}}) {
    SCOPED_TRACE(scale);
    object->setMatrix(krLinear::AffineMatrix().scale(scale, std::abs(scale), 1) *
                      krLinear::AffineMatrix().translate(away, away, away));
    // The distance grows with the size, 30 for 0.1 and 1200 for -4, so the square fills the
    // picture each time.
    lookFrom({away, away, away + 300 * std::abs(scale)}, {away, away, away}, {0, 1, 0});
    expectAsInRealTime(group, 0.02f);
    // The negative scale mirrors x alone, so the red quarter moves from column 2 to column 9. This
    // also rules out that both renderers show nothing.
    EXPECT_GT(trace(12, {})[2 * 12 + (scale < 0 ? 9 : 2)].x, 0.3f);
  }
}

TEST_F(Traced, SolidsHaveTheirColourAfterTheirDepth) {
  const auto solid = ball({0, 0, 0}, 50);
  root->removeChild(object);
  root->insertChild(solid);
  const IString green = u"0.5 1 0 1";
  const Values colours[] = {{{u"material_Color", green}},
                            {{u"material_Color_source", u"Checker"},
                             {u"material_Color_map_Color1", green},
                             {u"material_Color_map_Color2", green}}};
  for (const char16_t* kind : {u"SolidGlass", u"Water"})
    for (const Values& colour : colours) {
      const Material group = asset(kind, colour);
      // With index 1 the ray goes straight on, and without reflectance nothing is added. Through
      // the middle of the ball it covers 100 units, just the colour's depth, so white light
      // arrives as the colour itself: 0.5 is 0.214 in linear terms.
      setValues(*group, {{u"material_ColorDepth", u"100"},
                         {u"material_RefractiveIndex", u"1"},
                         {u"material_Roughness", u"0"},
                         {u"material_Reflectance", u"0"}});
      solid->setMaterial(group);
      // An odd size has a true middle pixel, 7 of 0 to 14, whose ray goes through the centre of
      // the ball.
      const Color middle = trace(15, {1, 1, 1, 1})[7 * 15 + 7];
      drawing::expectColor(middle, {0.214f, 1, 0, middle.w}, 0.03f);
    }
}

TEST_F(Traced, AMaterialEndsWithItsEffectAndAWorkerCanBeSwitchedOff) {
  const auto registered = [] { return krQVR::Globals::instance().getUnrealizedMICs().size(); };
  const auto before = registered();
  const AppearanceRef glass = new krScene::Appearance, solid = new krScene::Appearance;
  glass->setMaterial(material(u"TPF", {{u"transparencyColor", u"1 1 1"}}));
  solid->setMaterial(material(u"EFWorkerSolid"));

  // The variable has to be there while the factory is made and is taken away at once, so that
  // factories of other tests keep all their workers.
  setenv("LUMIVIST_DISABLE_MIC_WORKERS", "MICWorkerSolid,MICWorkerUnlit", 1);
  const kr::Reference<EffectFactory> factory = new EffectFactory(*drawing::device());
  unsetenv("LUMIVIST_DISABLE_MIC_WORKERS");
  EXPECT_FALSE(materialOf(factory->create(glass, false)));
  factory->createsRayTracingMaterial(true);
  EXPECT_FALSE(materialOf(factory->create(solid, false)));
  const AMaterial* const made = materialOf(factory->create(glass, false));
  ASSERT_TRUE(made);
  // The count also shows that the two effects refused above have registered nothing.
  EXPECT_EQ(registered(), before + 1) << "one for both passes";

  std::string varyings;
  for (int i = 0; i < made->numVaryings(); ++i)
    varyings += made->varying(i) + std::to_string(made->varyingType(i));
  // Each name is followed by the number of its type, so "uv12" is uv1 with type 2. The order
  // counts as well.
  EXPECT_EQ(varyings, "uv2uv12vtxcolor4bitangent3tangent3uv2");
  // The effects end here and their materials with them, so made must not be used any more.
  factory->clearGraphicEffectCache(false);
  EXPECT_EQ(registered(), before);
}

}  // namespace
}  // namespace krDrawBridge::studio
