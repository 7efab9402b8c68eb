// Each setting of each worker must show in the picture.
#include <fstream>
#include <numeric>
#include <random>

#include "drawbridge/effects/TestLooks.h"
#include "drawbridge/mirror/TestEdits.h"
#include "drawbridge/nodes/RenderNode.h"
#include "geometry/mesh/editing/MeshTransform.h"
#include "support/application/InternalUnit.h"

namespace krDrawBridge::studio {
namespace {

// In real time and traced.
struct BothLooks : Looks, testing::WithParamInterface<bool> {
  BothLooks() {
    if (GetParam()) startTracing();
  }
};
INSTANTIATE_TEST_SUITE_P(, BothLooks, testing::Bool(),
                         [](const auto& mode) { return mode.param ? "Traced" : "Drawn"; });

TEST_P(BothLooks, TexturesAndTheirProjections) {
  expectAllNew(
      material, u"TPF", {{u"diffuseSource", u"TEXTURE"}, {u"diffuseTexture", spots}, box},
      {{"tinted", {{u"diffuseTextureTintColor", u"0.3 1 1"}}},
       {"moved", {{u"diffuseUVMatrix", u"1 1 0 -1 1 0 0 0 1 0.1 0 0"}}},
       {"clamped",
        {{u"diffuseUVMatrix", u"4 0 0 0 1 0 0 0 1 -1.5 0 0"}, {u"diffuseRepeatU", u"Clamp"}}},
       {"toned", {{u"diffuseToneMap", u"value"}, {u"diffuseTextureSatValue", u"0"}}, false},
       {"planar", {{u"diffuseProjection", u"planar"}}},
       {"triplanar", {{u"diffuseProjection", u"triplanar"}}},
       {"cylinder", {{u"diffuseProjection", u"cylinder"}, {u"diffuseAngularRepeat", u"2"}}},
       {"equirectangular", {{u"diffuseProjection", u"equirectangular"}}}});
}

TEST_P(BothLooks, Reflections) {
  expectAllNew(
      material, u"TPF", {red, {u"reflectValue", u"0.6"}, {u"reflectSource", u"value"}},
      {{"matt", {{u"reflectSource", u"none"}}},
       {"fresnel", {{u"reflectSource", u"fresnel"}}},
       {"metallic", {{u"reflectType", u"metallic"}}},
       {"custom",
        {{u"reflectType", u"custom"}, {u"specularSource", u"color"}, {u"specularColor", u"0 1 0"}}},
       {"glossy", {{u"reflectGlossyRoughness", u"0.3"}, {u"reflectGlossyRoughnessEnable", u"1"}}},
       {"own picture", {{u"reflectIBLSource", u"texture"}, {u"reflectIBLTexture", spots}}},
       {"clear coat",
        {{u"reflectSource", u"none"},
         {u"specular2Source", u"color"},
         {u"clearCoatFresnel", u"0.1 1 3 1"}}},
       {"dim sky", {{u"globalIBLGainValue", u"0.3"}}, false},
       {"turned sky", {{u"globalIBLMatrix", u"0 1 0 -1 0 0 0 0 1 0 0 0"}}, false}});
  const auto metal = [&](const char16_t* specular) {
    return shoot("metal", material(u"TPF", {red,
                                            {u"reflectSource", u"value"},
                                            {u"reflectType", u"metallic"},
                                            {u"specularSource", specular}}));
  };
  EXPECT_FALSE(differ(metal(u"none"), metal(u"color"))) << "its highlights have another colour";
}

TEST_P(BothLooks, BumpsSidesAndOcclusion) {
  const Value bump{u"bumpSource", u"texture"}, baked{u"occlusionSource", u"texture"};
  expectAllNew(
      material, u"TPF",
      {red, {u"bumpTexture", waves}, {u"bumpProjMatrix", box.text}, {u"occlusionTexture", tiles}},
      {{"bump", {bump}},
       {"planar bump", {bump, {u"bumpProjection", u"planar"}}},
       {"triplanar bump", {bump, {u"bumpProjection", u"triplanar"}}},
       {"cylinder bump", {bump, {u"bumpProjection", u"cylinder"}}},
       {"reversed", {{u"normal", u"reverse"}}},
       {"inside only", {{u"normal", u"reverse"}, {u"sided", u"Single"}}, false},
       {"occlusion", {baked}},
       {"vertex occlusion", {{u"occlusionSource", u"color"}}},
       {"blue occlusion", {baked, {u"occlusionColor", u"0 0 0.9"}, {u"occlusionFactor", u"2"}}}});
}

TEST_P(BothLooks, Transparency) {
  const Value glass{u"transparencyColor", u"0.6 0.8 0.6"}, map{u"transparencySource", u"texture"};
  const Value shiny{u"reflectSource", u"fresnel"};
  expectAllNew(material, u"TPF", {red, {u"transparencyTexture", spots}, {u"diffuseTexture", spots}},
               {{"glass", {glass}},
                {"shiny glass", {glass, shiny}},
                {"faded highlights", {glass, shiny, {u"transparencyNoHighlights", u"true"}}},
                {"texture", {map}},
                {"inverted", {map, {u"transparencyInvertTexture", u"true"}}},
                {"alpha", {{u"transparencySource", u"alpha"}, {u"diffuseSource", u"texture"}}}});
}

TEST_F(Looks, TheOtherWorkers) {
  const Values values = {red,
                         {u"diffuseTexture", spots},
                         {u"diffuseSource", u"color"},
                         {u"specularSource", u"color"},
                         {u"src", tiles},
                         {u"backplateTexture", waves}};
  for (const char16_t* type : {u"Unlit_DC", u"Unlit_DT", u"Q7T::Unlit_DT_OA", u"Images",
                               u"Background", u"", u"NormalAndDepth", u"SelectionStyle_Wireframe"})
    expectAllNew(material, type, values, {});
  expectAllNew(material, u"EFWorkerSolid", {},
               {{"destination", {{u"patchState", u"patchStateDestination"}}}});
  expectAllNew(
      material, u"Background", {{u"backplateTexture", sky}, {u"backplateMapping", u"latLong"}},
      {{"turned cube", {{u"backplateMapping", u"cube"}, {u"backplateRotation", u"40 0 0"}}}});
  for (const char16_t* side : {u"single", u"double"})
    shoot("ids",
          material(u"krComputeNormalDepthID", {{u"sided", side}, {u"totalClipLights", u"1"}}));
}

TEST_P(BothLooks, DrawStatesTakeThePlaceOfTheMaterial) {
  using krScene::Appearance;
  const AppearanceRef appearance = object->getAppearance();
  appearance->forceDrawPropertyS(u"occlusionSource", u"texture");
  appearance->forceDrawPropertyS(u"occlusionTexture", tiles);
  for (const int state : {0, 1 * Appearance::kDrawShowNormals, 1 * Appearance::kDrawSolid,
                          1 * Appearance::kDrawOcclusionOnly,
                          Appearance::kDrawOcclusionOnly | Appearance::kDrawScreenSpaceOcclusion}) {
    appearance->setDrawStates(state);
    if (tracer) tracer->setRTUsePrecalculatedAO(state == Appearance::kDrawOcclusionOnly);
    const std::string name = "state " + std::to_string(state);
    expectNew(name, shoot(name, asset(u"PlasticVinyl")));
  }
}

TEST_P(BothLooks, BakedOcclusionStaysWithAPartThatItsGroupPaints) {
  const Material paint = material(u"TPF", {red});
  const Picture plain = shoot("plain", paint);
  object->getAppearance()->forceDrawPropertyS(u"occlusionSource", u"texture");
  object->getAppearance()->forceDrawPropertyS(u"occlusionTexture", tiles);
  const Picture baked = shoot("baked", paint);
  EXPECT_TRUE(differ(plain, baked));
  *root->getAppearance() = *object->getAppearance();
  root->getAppearance()->setObjectProperties(nullptr);
  object->setMaterial(nullptr);
  EXPECT_FALSE(differ(shoot("by the group"), baked));
}

TEST_P(BothLooks, MeasuredPaint) {
  const Values paint = {{u"xriteDiffuse", u"0.1 0.3 0.8"},
                        {u"fresnel", u"0.04 1 5 1"},
                        {u"flakeColor", u"1 1 1 1"},
                        {u"flakeColor2", u"1 1 1 1"},
                        {u"flakeFactor", u"0.3"},
                        {u"flakeSize", u"0.1"},
                        {u"maxFlakes", u"8"},
                        {u"coarseness", u"0.7"},
                        {u"specIntensity", u"1"}};
  expectAllNew(material, u"X-Rite", paint, {{"solid", {{u"xriteIsSolid", u"true"}}}});
  if (tracer) {  // it always takes all flakes
    const std::size_t onBelly = 20 * 32 + 16;
    drawing::expectColor(trace(32, {})[onBelly], draw(32, {})[onBelly], 0.05f);
    object->setMaterial(material(u"X-Rite"));
    const std::size_t atTop = 4 * 32 + 16;
    drawing::expectColor(trace(32, {})[atTop], draw(32, {})[atTop], 0.01f);
    return;
  }
  auto& system = krSupport::SystemInformation::instance();
  system.setConfigSwitch(u"xrite", true);
  expectNew("all flakes",
            shoot("all flakes", material(u"X-Rite", {paint.begin(), paint.end() - 1})));
  system.setConfigSwitch(u"xrite", false);
}

TEST_P(BothLooks, EachKindOfAsset) {
  for (const char16_t* kind : {u"Generic", u"Hardwood", u"Metal", u"Ceramic", u"Concrete",
                               u"PlasticVinyl", u"Stone", u"WallPaint", u"MasonryCMU", u"Glazing",
                               u"MetallicPaint", u"Mirror", u"SolidGlass", u"Water"})
    expectAllNew(asset, kind, {}, {});
}

TEST_P(BothLooks, EachMapOfAssets) {
  object->getAppearance()->forceDrawPropertyS(u"uvUnit", u"m");
  const auto map = [](const char16_t* kind, const char16_t* size, const char16_t* value) {
    return Values{{u"material_Color_source", kind},
                  {IString(u"material_Color_map_") + size, value}};
  };
  expectAllNew(asset, u"Stone", {},
               {{"Checker", map(u"Checker", u"Angle", u"30")},
                {"Gradient", map(u"Gradient", u"Shape", u"1")},
                {"Tile", map(u"Tile", u"Height", u"50")},
                {"Marble", map(u"Marble", u"Size", u"40")},
                {"Noise", map(u"Noise", u"Size", u"10")},
                {"Speckle", map(u"Speckle", u"Size", u"3")},
                {"Wave", map(u"Wave", u"OffsetX", u"20")},
                {"Wood", map(u"Wood", u"Size", u"6")}});
}

// A part is often modelled in another unit, to which its group scales it.
TEST_F(Looks, PatternsKeepTheirSizeInAGroupThatScales) {
  const Material noise = asset(u"Generic", {{u"material_Color_source", u"Noise"},
                                            {u"material_Color_map_Size", u"20"},
                                            {u"material_Color_map_OffsetX", u"7"}});
  const Picture unscaled = shoot("unscaled", noise);
  const krLinear::AffineMatrix toMesh = krLinear::AffineMatrix().scale(10, 4, 2);
  meshTransform(*object->getGeometryData()->compactMeshes()[0], krLinear::AffineMatrixFlt(toMesh));
  object->requestRecompile();
  const kr::Reference<krScene::Group> group = new krScene::Group;
  group->setMatrix(toMesh.inverse());
  root->removeChild(object);
  group->insertChild(object);
  root->insertChild(group);
  EXPECT_FALSE(differ(shoot("scaled", noise), unscaled));
}

// The ray tracer has a shader of its own for each of these.
TEST_P(BothLooks, EachGraphOfAGenericAsset) {
  object->getAppearance()->forceDrawPropertyS(u"uvUnit", u"m");
  using Map = std::function<void(Values&, const IString& property)>;
  const auto bitmap = [](const IString& file) -> Map {
    return [=](Values& values, const IString& property) {
      values.insert(values.end(), {{property + u"_source", u"UnifiedBitmap"},
                                   {property + u"_unifiedbitmap_Bitmap", file},
                                   {property + u"_map_Width", u"100"},
                                   {property + u"_map_Height", u"100"}});
    };
  };
  const auto mix = [](const char16_t* kind, Map first = nullptr, Map second = nullptr) -> Map {
    return [=](Values& values, const IString& property) {
      values.push_back({property + u"_source", kind});
      values.push_back(
          {property + (IString(kind) == u"Noise" ? u"_map_Size" : u"_map_Height"), u"30"});
      if (first) first(values, property + u"_map_Color1");
      if (second) second(values, property + u"_map_Color2");
    };
  };
  const Map a = bitmap(spots), b = bitmap(tiles), relief = bitmap(waves);
  const Map noise = mix(u"Noise", a, b), bricks = mix(u"Tile", a, b);
  const Map deep = mix(u"Noise", noise, mix(u"Noise", relief, b));
  const struct {
    const char* name;
    Map color, bump = nullptr, cutout = nullptr;
  } graphs[] = {{"plain noise", mix(u"Noise")},
                {"noise", noise},
                {"noise, bump", noise, relief},
                {"noise, cutout", noise, nullptr, a},
                {"noise, noise", noise, noise},
                {"deep noise", deep, deep},
                {"bricks", bricks, relief},
                {"noise of bricks", mix(u"Noise", bricks, mix(u"Tile", relief, a)), relief}};
  for (const auto& graph : graphs) {
    Values values;
    graph.color(values, u"material_Color");
    if (graph.bump) graph.bump(values, u"material_Bump");
    if (graph.cutout) graph.cutout(values, u"material_Cutout");
    values.push_back({u"material_BumpAmount", u"2"});
    expectNew(graph.name, shoot(graph.name, asset(u"Generic", values)));
  }
}

// Its spots lie elsewhere, but neither colour wins.
TEST_F(Looks, TracedNoiseIsAsBrightAsDrawnNoise) {
  const auto brightnessOf = [](const Picture& picture) {
    return std::accumulate(picture.begin(), picture.end(), 0.f,
                           [](float sum, const Color& c) { return sum + c.y; });
  };
  object->setMaterial(asset(u"Generic", {{u"material_Color_source", u"Noise"},
                                         {u"material_Color_map_NoiseType", u"2"},
                                         {u"material_Color_map_Size", u"4"}}));
  ground->setIsVisible(false);
  startTracing();
  EXPECT_NEAR(brightnessOf(trace(32, {})) / brightnessOf(draw(32, {})), 1, 0.1);
}

TEST_F(Looks, BesideTilesThatAreLaidOnceTheMaterialGoesOn) {
  Values values = {{u"material_Color_source", u"Tile"}, {u"material_Color_map_RepeatU", u"0"}};
  for (const IString map :
       {u"material_Color_map_Color1", u"material_Color_map_Color2", u"material_Bump"})
    values.insert(values.end(),
                  {{map + u"_source", u"UnifiedBitmap"}, {map + u"_unifiedbitmap_Bitmap", tiles}});
  object->setMaterial(asset(u"Generic", values));
  object->getAppearance()->forceDrawPropertyS(u"uvUnit", u"m");
  startTracing();
  const std::size_t onBelly = 20 * 32 + 16;
  drawing::expectColor(trace(32, {})[onBelly], draw(32, {})[onBelly], 0.05f);
}

TEST_F(Looks, PlainTilesKeepTheirColourBetweenJointsWithAMap) {
  object->setMaterial(asset(u"Stone", {{u"material_Color_source", u"Tile"},
                                       {u"material_Color_map_Color1", u"0.8 0.3 0.1 1"},
                                       {u"material_Color_map_Color2_source", u"Checker"}}));
  object->getAppearance()->forceDrawPropertyS(u"uvUnit", u"m");
  startTracing();
  const std::size_t onBelly = 20 * 32 + 16;
  drawing::expectColor(trace(32, {})[onBelly], draw(32, {})[onBelly], 0.1f);
}

TEST_P(BothLooks, ABrightenedMaskTakesNoMoreThanAll) {
  const IString white = pictureFile("white.png", 4, 4, [](float, float) {
    return Color{1, 1, 1, 1};
  });
  for (const IString channel :
       {u"material_Transparency", u"material_Reflectance", u"material_Cutout"})
    for (const IString& map : {channel, channel + u"_map_Color1"}) {
      const auto shootBy = [&](const char16_t* amount) {
        return shoot(map.asUTF8(), asset(u"Generic", {{channel + u"_source", u"Tile"},
                                                      {channel + u"_map_GapShare", u"0"},
                                                      {channel + u"_map_ColorVariance", u"0"},
                                                      {map + u"_source", u"UnifiedBitmap"},
                                                      {map + u"_unifiedbitmap_Bitmap", white},
                                                      {map + u"_unifiedbitmap_Amount", amount}}));
      };
      EXPECT_FALSE(differ(shootBy(u"2"), shootBy(u"1"))) << map.asUTF8();
    }
}

TEST_F(Looks, APictureGlowsBrighterThanWhiteInItsColours) {
  const IString neon = pictureFile("neon.png", 4, 4, [](float, float) {
    return Color{1, 0.8f, 0.6f, 1};
  });
  object->setMaterial(asset(u"Generic", {{u"material_Emission_source", u"UnifiedBitmap"},
                                         {u"material_Emission_unifiedbitmap_Bitmap", neon},
                                         {u"material_Emission_unifiedbitmap_Amount", u"5"}}));
  startTracing();
  const std::size_t onBelly = 20 * 32 + 16;
  drawing::expectColor(trace(32, {})[onBelly], draw(32, {})[onBelly], 0.1f);
}

TEST_P(BothLooks, MissingAndBrokenPicturesLeaveTheRestDrawn) {
  const Reports reports;
  const IString broken = folder.path(u"broken.png");
  std::ofstream(broken.asUTF8()) << "\x89PNG\r\n\x1a\nnot a picture";
  const Color floor = shoot("sound", material(u"TPF")).back();
  for (const IString& file : {broken, folder.path(u"missing.png")}) {
    Values values = {{u"reflectSource", u"fresnel"},
                     {u"reflectIBLSource", u"texture"},
                     {u"reflectIBLTexture", file}};
    for (const IString channel :
         {u"diffuse", u"specular", u"bump", u"transparency", u"occlusion", u"decal"})
      values.insert(values.end(),
                    {{channel + u"Source", u"texture"}, {channel + u"Texture", file}});
    for (const Material& group :
         {Material(material(u"TPF", values)), Material(material(u"X-Rite", values)),
          asset(u"Stone", {{u"material_Color_source", u"UnifiedBitmap"},
                           {u"material_Color_unifiedbitmap_Bitmap", file},
                           {u"material_Bump_source", u"UnifiedBitmap"},
                           {u"material_Bump_unifiedbitmap_Bitmap", file}})})
      drawing::expectColor(shoot("broken", group).back(), floor, 0.1f);
  }
  const std::set<std::string> different(reports.messages.begin(), reports.messages.end());
  EXPECT_EQ(different.size(), reports.messages.size());
  EXPECT_GE(different.size(), 2u);
  shoot("missing", material(u"TPF", {{u"diffuseSource", u"texture"},
                                     {u"diffuseTexture", folder.path(u"gone.png")}}));
  EXPECT_TRUE(reports.messages.back().ends_with("gone.png"));
}

TEST_P(BothLooks, TheSettingsOfAssets) {
  object->getAppearance()->forceDrawPropertyS(u"uvUnit", u"m");
  expectAllNew(
      asset, u"Generic", {},
      {{"polished", {{u"material_Roughness", u"0.1"}, {u"material_Reflectance", u"0.3"}}},
       {"metallic", {{u"material_Metallic", u"1"}, {u"material_Reflectance", u"0.9"}}},
       {"tinted", {{u"material_Tinted", u"1"}, {u"material_TintColor", u"1 0.6 0.6 1"}}},
       {"bump",
        {{u"material_Bump_source", u"Noise"},
         {u"material_Bump_map_Size", u"8"},
         {u"material_BumpAmount", u"2"}}},
       {"cutout", {{u"material_Cutout_source", u"Wave"}, {u"material_Cutout_map_Size", u"15"}}}});
  expectAllNew(asset, u"Metal", {{u"material_Roughness", u"0.3"}},
               {{"brushed", {{u"material_Anisotropy", u"5"}}}});
  expectAllNew(asset, u"MetallicPaint", {},
               {{"large flecks", {{u"material_FleckSize", u"4"}}},
                {"pearl", {{u"material_Pearl", u"1"}, {u"material_PearlColor", u"0 0.8 0.8 1"}}}});
  if (tracer) return;  // it draws in no style
  const Material shiny = asset(
      u"PlasticVinyl", {{u"material_Color_source", u"Wood"}, {u"material_Color_map_Size", u"6"}});
  for (const int style : {0, 1, 2, 3}) {
    object->getAppearance()->setStyleType(style, true);
    expectNew("style " + std::to_string(style), shoot("style " + std::to_string(style), shiny));
  }
}

TEST_P(BothLooks, DecalsOfEachWorker) {
  object->setMaterial(material(u"TPF", {red}));
  const Picture none = shoot("none");
  expectNew("none", none);
  const Material formerLayer = material(u"TPF", {red});
  setValues(*formerLayer, decal(u"alpha"));
  EXPECT_FALSE(differ(shoot("former layer", formerLayer), none));
  object->setMaterial(material(u"TPF", {red}));
  const auto withLayer = [&](const char* name, const Material& layer, const Values& placement) {
    setValues(*layer, placement);
    object->getAppearance()->insertLayerMaterial(layer, 0);
    expectNew(name, shoot(name));
    object->getAppearance()->clearLayerMaterials();
  };
  const Value green{u"diffuseColor", u"0.1 0.7 0.2"};
  withLayer("alpha", material(u"TPF", {green}), decal(u"alpha"));
  withLayer("inverted", material(u"TPF", {green, {u"decalInvertTexture", u"true"}}),
            decal(u"alpha"));
  withLayer("texture", material(u"TPF", {green}), decal(u"texture"));
  withLayer("colour", material(u"TPF", {green}), decal(u"color"));
  withLayer("clear", material(u"TPF", {green, {u"transparencyColor", u"0.5 0.5 0.5"}}),
            decal(u"alpha"));
  withLayer("unlit", material(u"Q7T::Unlit"), decal(u"alpha"));
  withLayer("measured", material(u"X-Rite", {{u"xriteDiffuse", u"0 0 1"}}), decal(u"alpha"));
  withLayer("asset", asset(u"Metal"), decal(u"alpha"));
}

TEST_P(BothLooks, ClippingOfEachWorker) {
  const auto plane = addLight(u"plane", Light::kClipPlaneLight, {-30, 0, 10}, {});
  const auto corner = addLight(u"corner", Light::kClipBoxLight, {0, 0, -1}, {});
  plane->setLightPosition({30, 0, 60});
  corner->setLightPosition({-10, -100, 80});
  for (const auto& clip : {plane, corner}) krScene::linkLightToNode(*clip, *object);
  for (const Material& group :
       {Material(material(u"TPF", {red, {u"normal", u"automatic"}})),
        Material(material(u"TPF", {{u"transparencyColor", u"0.3 0.3 0.6"}})),
        Material(material(u"X-Rite", {{u"xriteDiffuse", u"0 1 0"}})), Material(material(u"")),
        Material(material(u"ColorShader")), asset(u"Hardwood")}) {
    const std::string name = group->getType().asUTF8();
    corner->setIsVisible(false);
    plane->setIsVisible(false);
    if (tracer && (name.empty() || name == "ColorShader")) continue;  // aren't traced
    object->setMaterial(group);
    expectNew(name, shoot(name));
    plane->setIsVisible(true);
    expectNew(name + " plane", shoot(name + " plane"));
    corner->setIsVisible(true);
    expectNew(name + " box", shoot(name + " box"));
  }
}

TEST_P(BothLooks, AHiddenSunGivesNoLight) {
  object->setMaterial(material(u"TPF", {red}));
  const Picture lit = shoot("lit");
  sun->setIsVisible(false);
  const Picture hidden = shoot("hidden");
  EXPECT_TRUE(differ(hidden, lit));
  sun->setIsVisible(true);
  EXPECT_FALSE(differ(shoot("shown again"), lit));
  const ParametersRef preset = new krSupport::ValueParameterGroup(*sun->attributes());
  preset->setName(u"noon");
  sun->setAttributes(preset);
  sun->setIsVisible(false);
  EXPECT_FALSE(differ(shoot("hidden with other attributes"), hidden));
  sun->setIsVisible(true);
  sun->setIsLightOn(false);
  sun->setDirty(krScene::Node::kDirtyAppearance);
  EXPECT_FALSE(differ(shoot("switched off"), hidden));
}

// As that of a copied scene does where the shadow of the original's falls.
TEST_F(Looks, ASunChangesBelowTheShadowOfAnother) {
  addShadow(*sun, ShadowCaster::kShadowTypePCF);
  const auto copy = addLight(u"copy", Light::kDirectionalLight, {-200, -150, 400}, {});
  copy->setProperty(krScene::Node::kEnvironment, true);
  copy->attributes()->setName(u"copy");
  ground->getAppearance()->setLighting(copy->attributes());
  const Picture white = shoot("white");
  copy->setValueAsString(u"lightColor", Parameter::kDouble4, u"0 0 1 1");
  EXPECT_TRUE(differ(shoot("blue"), white));
}

TEST_P(BothLooks, AssetsLookTheSameInEveryUnit) {
  const auto shootAll = [&](krSupport::InternalUnit::Units unit, double scale) {
    krSupport::InternalUnit::destruct();
    krSupport::InternalUnit::instance().setUnit(unit);
    const auto shown = ball({0, 0, 60 * scale}, 50 * scale);
    shown->getAppearance()->setLighting(sun->attributes());
    shown->getAppearance()->setEnvironmentLighting(environment);
    root->insertChild(shown);
    lookFrom({0, float(-230 * scale), float(130 * scale)}, {0, 0, float(45 * scale)}, {0, 0, 1});
    std::vector<Picture> pictures;
    for (const Material& group :
         {asset(u"SolidGlass", {{u"material_Color", u"0.2 0.8 0.3 1"}}), asset(u"Water"),
          asset(u"MetallicPaint", {{u"material_FleckSize", scale == 1 ? u"5" : u"1.9685"}}),
          asset(u"Stone", {{u"material_Color_source", u"Marble"}})}) {
      shown->setMaterial(group);
      pictures.push_back(shoot(scale == 1 ? "centimetres" : "inches"));
    }
    root->removeChild(shown);
    return pictures;
  };
  for (const auto& node : {object, ground}) root->removeChild(node);
  const auto expected = shootAll(krSupport::InternalUnit::kCentimetre, 1);
  const auto inInches = shootAll(krSupport::InternalUnit::kInch, 1 / 2.54);
  for (std::size_t i = 0; i < expected.size(); ++i)
    EXPECT_FALSE(differ(inInches[i], expected[i])) << i;
  krSupport::InternalUnit::destruct();
}

TEST_F(Looks, ABrushedMetalMirrorsAsOneOfItsMeanRoughness) {
  sun->setIsLightOn(false);
  const auto metal = [](const char16_t* roughness, const char16_t* anisotropy) {
    return asset(u"Metal", {{u"material_Reflectance", u"1"},
                            {u"material_Roughness", roughness},
                            {u"material_Anisotropy", anisotropy}});
  };
  const Picture brushed = shoot("brushed", metal(u"0.3", u"16"));
  EXPECT_FALSE(differ(brushed, shoot("as rough", metal(u"0.6", u"1"))));
  EXPECT_TRUE(differ(brushed, shoot("polished", metal(u"0.3", u"1"))));
}

TEST_F(Looks, AHighlightIsCutWithItsObject) {
  const auto plane = addLight(u"plane", Light::kClipPlaneLight, {-30, 0, 10}, {});
  plane->setLightPosition({30, 0, 60});
  object->setMaterial(material(u"TPF", {red}));
  object->setProperty(krScene::Node::kSelected, true);
  const auto highlight = [&] {
    draw(8, {});
    auto* const node =
        queryAs<RenderNode>(Refresh::instance().getWorldManager().getRenderNode(*object));
    const AutoPtr<EffectInstance> own = node->EffectInst();
    node->EffectInst(node->SelectionEffectInst());
    const Picture picture = shoot("highlight");
    node->EffectInst(own);
    return picture;
  };
  const Picture whole = highlight();
  krScene::linkLightToNode(*plane, *object);
  const Picture cut = highlight();
  EXPECT_TRUE(differ(cut, whole));
  plane->setLightPosition({0, 0, 60});
  EXPECT_TRUE(differ(highlight(), cut));
}

TEST_F(Looks, WhatIsCutOffCastsNoShadow) {
  lookFrom({0, -330, 260}, {0, 0, 20}, {0, 0, 1});
  object->setMaterial(material(u"TPF", {{u"transparencyColor", u"0.3 0.3 0.6"}}));
  const auto plane = addLight(u"plane", Light::kClipPlaneLight, {0, 0, -1}, {});
  const auto corner = addLight(u"corner", Light::kClipBoxLight, {0, 0, -1}, {});
  addShadow(*sun, ShadowCaster::kShadowTypePCF);
  for (const auto type : {ShadowCaster::kShadowTypePCF, ShadowCaster::kShadowTypeCascaded,
                          ShadowCaster::kShadowTypeExpVariance, ShadowCaster::kShadowTypeELGS}) {
    SCOPED_TRACE(type);
    shadow->setShadowType(type);
    const Picture whole = shoot("whole");
    object->setIsVisible(false);
    const Picture gone = shoot("gone");
    object->setIsVisible(true);
    EXPECT_TRUE(differ(whole, gone));
    for (const auto& clip : {plane, corner}) {
      clip->setLightPosition({-200, -200, 300});
      krScene::linkLightToNode(*clip, *object);
      EXPECT_FALSE(differ(shoot("uncut"), whole));
      clip->setLightPosition({-200, -200, -300});
      EXPECT_FALSE(differ(shoot("cut"), gone));
      object->getAppearance()->removeClipLight(clip->getUniqueId());
      EXPECT_FALSE(differ(shoot("whole again"), whole));
    }
  }
}

// Here the picture opens all of it, so that neither the part nor its shadow is left.
TEST_F(Looks, ThroughAnOpenedSurfaceFallsLight) {
  lookFrom({0, -330, 260}, {0, 0, 20}, {0, 0, 1});
  const IString clear = pictureFile("clear.png", 4, 4, [](float, float) { return Color{}; });
  const Material plain = material(u"TPF", {red}),
                 leaf = material(u"TPF", {{u"diffuseSource", u"texture"},
                                          {u"diffuseTexture", clear},
                                          {u"transparencySource", u"alpha"}}),
                 sheet = asset(u"Generic", {{u"material_Cutout_source", u"UnifiedBitmap"},
                                            {u"material_Cutout_unifiedbitmap_Bitmap", clear}});
  addShadow(*sun, ShadowCaster::kShadowTypePCF);
  for (const auto type : {ShadowCaster::kShadowTypePCF, ShadowCaster::kShadowTypeCascaded,
                          ShadowCaster::kShadowTypeExpVariance, ShadowCaster::kShadowTypeELGS}) {
    SCOPED_TRACE(type);
    shadow->setShadowType(type);
    object->setMaterial(plain);
    const Picture whole = shoot("whole");
    object->setIsVisible(false);
    const Picture gone = shoot("gone");
    object->setIsVisible(true);
    for (const Material& open : {leaf, sheet}) {
      object->setMaterial(open);
      EXPECT_FALSE(differ(shoot("open"), gone));
      object->setMaterial(plain);
      EXPECT_FALSE(differ(shoot("whole again"), whole));
    }
  }
}

TEST_F(Looks, EachLightWithEachShadow) {
  lookFrom({0, -330, 260}, {0, 0, 20}, {0, 0, 1});
  sun->setIsLightOn(false);
  object->setMaterial(asset(u"PlasticVinyl"));
  const auto lamp = addLight(u"lamp", Light::kDirectionalLight, {-110, 20, 220},
                             {{u"lightColor", u"1 0.8 0.5 1"},
                              {u"lightFalloffRange", u"0.000004"},
                              {u"penumbraAngle", u"25"},
                              {u"coneAngle", u"35"}});
  for (const auto& node : {object, ground}) krScene::linkLightToNode(*lamp, *node);
  for (const auto type : {Light::kDirectionalLight, Light::kPointLight, Light::kSpotLight}) {
    lamp->setLightType(type);
    if (type == Light::kSpotLight) lamp->setLightDirection(-lamp->getLightDirection());
    const std::string name = lamp->getLightTypeName().asUTF8();
    const Picture unshadowed = shoot(name);
    expectNew(name, unshadowed);
    addShadow(*lamp, ShadowCaster::kShadowTypePCF);
    for (const auto kind : {ShadowCaster::kShadowTypePCF, ShadowCaster::kShadowTypeCascaded,
                            ShadowCaster::kShadowTypeExpVariance}) {
      shadow->setShadowType(kind);
      EXPECT_TRUE(differ(shoot(name + " shadow " + std::to_string(kind)), unshadowed))
          << name << kind;
    }
    lamp->removeShadowCaster(std::exchange(shadow, nullptr));
  }
  const Picture usual = shoot("usual reach");
  lamp->setValueAsString(u"lightFalloffRange", Parameter::kDouble, u"-1");  // reaches everything
  EXPECT_TRUE(differ(shoot("any reach"), usual));
}

// On a lit ground, a spot lamp's shadow is dark also where its light fades. On an unlit one it
// fades, too.
TEST_F(Looks, ShadowsInTheSoftRimOfALamp) {
  lookFrom({0, -330, 260}, {0, 0, 20}, {0, 0, 1});
  sun->setIsLightOn(false);
  ground->getAppearance()->setEnvironmentLighting(nullptr);
  const auto lamp = addLight(u"lamp", Light::kSpotLight, {-60, 0, 200},
                             {{u"lightColor", u"1 1 1 1"},
                              {u"lightFalloffRange", u"0.000001"},
                              {u"penumbraAngle", u"5"},
                              {u"coneAngle", u"60"}});
  lamp->setLightDirection(krLinear::Normal(0, 0, -1));
  krScene::linkLightToNode(*lamp, *ground);
  addShadow(*lamp, ShadowCaster::kShadowTypePCF);
  shadow->setShadowMapSize(1024);
  constexpr int size = 128;
  for (const bool isLit : {true, false}) {
    ground->setMaterial(isLit
                            ? material(u"TPF")
                            : material(u"Unlit_DC", {{u"shadowReceiveType", u"shadowReceiveEnv"}}));
    shadow->setShadowDensity(0);
    const Picture plain = draw(size, {});
    shadow->setShadowDensity(1);
    const Picture shaded = draw(size, {});
    const auto share = [&](int i) { return shaded[i].x / plain[i].x; };
    int inside = 0, dark = 0;
    for (int i = 2 * size; i < size * (size - 2); ++i) {
      const auto isDark = [&](int step) { return share(i + step) < 0.9f; };
      if (!isDark(-2) || !isDark(2) || !isDark(-2 * size) || !isDark(2 * size)) continue;
      ++inside, dark += share(i) < 0.02f;
    }
    EXPECT_GT(inside, 300);
    EXPECT_EQ(dark == inside, isLit);
  }
}

// Also where the sun only grazes a facet of the ball.
TEST_F(Looks, ASoftShadowHasNoHolesWhereTheSharpOneIsDark) {
  sun->setLightDirection(krLinear::Normal(std::cos(1.05), std::sin(1.05), 0.5));
  lookFrom({-120, -208, 260}, {-60, -104, 0}, {0, 1, 0});
  ground->setMaterial(material(u"TPF"));
  addShadow(*sun, ShadowCaster::kShadowTypePCF);
  shadow->setShadowMapSize(1024);
  shadow->setShadowSoftness(14);
  constexpr int size = 256;
  const Picture sharp = draw(size, {});
  shadow->setShadowType(ShadowCaster::kShadowTypeExpVariance);
  const Picture soft = draw(size, {});
  const float lit = sharp[0].x;
  int dark = 0, holes = 0;
  for (int i = 2 * size + 2; i < size * (size - 2) - 2; ++i) {
    const auto isDark = [&](int step) { return sharp[i + step].x < 0.9f * lit; };
    if (!isDark(-2) || !isDark(2) || !isDark(-2 * size) || !isDark(2 * size)) continue;
    ++dark;
    holes += soft[i].x > 0.98f * lit;
  }
  EXPECT_GT(dark, 1000);
  EXPECT_EQ(holes, 0);
}

TEST_F(Looks, GroundsThatCatchShadows) {
  lookFrom({0, -330, 260}, {0, 0, 20}, {0, 0, 1});
  object->setMaterial(material(u"TPF", {red}));
  const Value catches{u"shadowReceiveType", u"shadowReceiveEnv"};
  const auto onGround = [&](const char* name, const Material& group) {
    ground->setMaterial(group);
    return shoot(name);
  };
  const Picture unshadowed = onGround("no shadow", material(u"TPF"));
  expectNew("no shadow", unshadowed);
  addShadow(*sun, ShadowCaster::kShadowTypeELGS);
  EXPECT_FALSE(
      differ(onGround("refused", material(u"TPF", {{u"shadowReceiveType", u"none"}})), unshadowed));
  expectNew("lit", onGround("lit", material(u"TPF")));
  expectNew("picture",
            onGround("picture", material(u"Unlit_DT", {catches, {u"diffuseTexture", tiles}})));
  expectNew(
      "shadow alone",
      onGround("shadow alone", material(u"TPF", {catches, {u"transparencyColor", u"1 1 1"}})));

  // The density says what share of the light is taken, on opaque grounds and on clear ones.
  for (const char16_t* clearness : {u"0 0 0", u"1 1 1"}) {
    ground->setMaterial(material(u"TPF", {catches, {u"transparencyColor", clearness}}));
    shadow->setShadowDensity(0);
    const Picture lit = draw(64, {1, 1, 1, 1});
    shadow->setShadowDensity(0.7f);
    const Picture shaded = draw(64, {1, 1, 1, 1});
    float least = 1;
    for (std::size_t i = 0; i < lit.size(); ++i) least = std::min(least, shaded[i].x / lit[i].x);
    EXPECT_NEAR(least, 0.3f, 0.03f) << IString(clearness).asUTF8();
  }

  // Of the sun only the shadow counts, not its colour.
  shadow->setShadowDensity(0);
  const auto cornerUnder = [&](const char16_t* sunColor) {
    sun->setValueAsString(u"lightColor", Parameter::kDouble4, sunColor);
    ground->setMaterial(material(u"TPF", {catches}));
    return draw(64, {})[64 * 60 + 5];
  };
  EXPECT_EQ(cornerUnder(u"0.2 0.3 0.1 1"), cornerUnder(u"1 1 1 1"));
}

TEST_P(BothLooks, ThePictureFollowsEditsOfLightsAndMaterials) {
  lookFrom({0, -330, 260}, {0, 0, 20}, {0, 0, 1});
  const auto lamp = addLight(u"lamp", Light::kPointLight, {110, -20, 220},
                             {{u"lightColor", u"1 1 1 1"}, {u"lightFalloffRange", u"0.000004"}});
  const Material materials[] = {material(u"TPF", {{u"diffuseColor", u"1 0 0 1"}}), asset(u"Metal")};
  object->setMaterial(materials[0]);
  addShadow(*sun, ShadowCaster::kShadowTypePCF);
  std::mt19937 random(1);
  const auto fraction = [&] { return random() % 100 / 100.0; };
  const auto color = [&] {
    IString text;
    text.format("%g %g 0.5 1", fraction(), random() % 2 * 1.0);
    return text;
  };
  const auto change = [](krSupport::ParameterGroup& group, const Value& value) {
    setValues(group, {value});
    group.dirtyOwners();
  };
  const std::function<void()> edits[] = {
      [&] { object->setMaterial(materials[random() % 2]); },
      [&] {
        change(*materials[0], {u"diffuseColor", color()});
      },
      [&] {
        change(*materials[1], {u"material_Color", color()});
      },
      [&] { object->setMatrix(krLinear::AffineMatrix().translate(60 * fraction(), 0, 0)); },
      [&] { krScene::linkLightToNode(*lamp, random() % 2 ? *object : *ground); },
      [&] { lamp->setIsVisible(random() % 3); },
      [&] {
        lamp->setLightPosition({200 * fraction(), 0, 200});
      },
      [&] { lamp->setValueAsString(u"lightColor", Parameter::kDouble4, color()); },
      [&] { sun->setLightDirection(krLinear::Normal(Vector(fraction() - 0.5, 0, 1))); },
      [&] { shadow->setShadowDensity(fraction()); },
      [&] {
        change(*environment, {u"globalIBLGainValue", random() % 2 ? u"1" : u"0.5"});
      }};
  for (int round = 0; round < 12; ++round) {
    for (int i = 0; i < 6; ++i) {
      edits[random() % std::size(edits)]();
      if (i % 2) take(8, {});
    }
    const Picture edited = take(48, {});
    Refresh::instance().setEffectSource(new EffectFactory(*drawing::device()));
    ASSERT_FALSE(differ(edited, take(48, {}))) << "round " << round;
  }
}

TEST_P(BothLooks, ThePictureFollowsRandomEditsOfTheScene) {
  int painted = 0;
  const auto paint = [&](const IString& rgba) -> Material {
    const Value color{u"diffuseColor", rgba};
    switch (painted++ % 5) {
      case 0:
        return material(u"TPF", {color,
                                 {u"reflectSource", u"fresnel"},
                                 {u"reflectIBLSource", u"texture"},
                                 {u"reflectIBLTexture", spots}});
      case 1:
        return material(u"TPF",
                        {color, {u"diffuseSource", u"texture"}, {u"diffuseTexture", spots}});
      case 2:
        return asset(u"PlasticVinyl", {{u"material_Color", rgba}});
      case 3:
        return material(u"Q7T::Unlit", {color});
      default:
        return material(u"TPF", {color});
    }
  };
  lookFrom({0, -60, 450}, {0, 0, 100}, {0, 1, 0});
  for (unsigned seed = 0; seed < 4; ++seed) {
    const kr::Reference<krScene::Group> parts = new krScene::Group;
    parts->setMatrix(krLinear::AffineMatrix().scale(100, 100, 200));
    parts->setMaterial(paint(u"1 0 0 1"));
    parts->getAppearance()->setLighting(sun->attributes());
    parts->getAppearance()->setEnvironmentLighting(environment);
    while (root->getChild(1)) root->removeChild(root->getChild(1));  // all but the sun
    root->insertChild(parts);
    test::RandomEdits edits(*parts, seed, paint);
    for (int round = 0; round < 4; ++round) {
      Refresh::instance().setUseConsolidation(seed % 2);
      for (int i = 0; i < 40; ++i) {
        edits.edit();
        if (i % (3 + round) == 0) take(4, {});
      }
      setValues(*environment, {{u"globalIBLGainValue", round % 2 ? u"1" : u"0.5"}});
      environment->dirtyOwners();
      for (int i = 0; i < 3; ++i) take(4, {});  // until it is merged
      const Picture edited = take(48, {});
      Refresh::instance().setUseConsolidation(false);
      Refresh::instance().setEffectSource(new EffectFactory(*drawing::device()));
      ASSERT_FALSE(differ(edited, take(48, {}))) << "seed " << seed << ", round " << round;
    }
  }
  EXPECT_TRUE(differ(take(48, {}), Picture(48 * 48)));
}

}  // namespace
}  // namespace krDrawBridge::studio
