// Each setting of each worker must show in the picture. With KR_LOOKS_FOLDER set, the pictures are
// written there, to be looked at.
#include <random>

#include "drawbridge/effects/TestStudio.h"

namespace krDrawBridge::studio {
namespace {

using krScene::ShadowCaster;

struct Look {
  const char* name;
  Values values;  // beyond those of the plain look that it must differ from
};

// A ball over a ground, under a sun and a sky with two windows.
class Looks : public Studio {
 protected:
  Looks() {
    krSupport::SystemInformation::instance().setConfigSwitch(u"LinearizeInput", true);
    sun->setProperty(krScene::Node::kEnvironment, true, false);
    sun->attributes()->setName(u"sun");
    object->setUniqueId(u"ball");
    ground->setUniqueId(u"ground");
    ground->setMaterial(
        material(u"TPF", {{u"diffuseSource", u"texture"}, {u"diffuseTexture", tiles}}));
    for (const auto& node : {ground, object}) {
      root->insertChild(node);
      node->getAppearance()->setLighting(sun->attributes());
      node->getAppearance()->setEnvironmentLighting(environment);
    }
    lookFrom({0, -230, 130}, {0, 0, 45}, {0, 0, 1});
  }

  Picture shoot(const std::string& name) {
    const char* const sheet = std::getenv("KR_LOOKS_FOLDER");
    const int size = sheet ? 160 : 48;
    const Picture picture = draw(size, {0.2f, 0.25f, 0.3f, 1});
    krPicture::Picture file{size, size, false, false, {}, {}};
    int notFinite = 0;
    for (const Color& c : picture) {
      notFinite += !std::isfinite(c.x + c.y + c.z + c.w);
      for (const float light : {c.x, c.y, c.z, 1.f})
        file.bytes.push_back(light > 0 ? std::uint8_t(255 * std::pow(std::min(light, 1.f), 0.45f))
                                       : 0);
    }
    EXPECT_EQ(notFinite, 0) << name;
    const std::string test = testing::UnitTest::GetInstance()->current_test_info()->name();
    if (sheet) {
      const std::string path = sheet + ('/' + test) + '.' + std::to_string(100 + m_shots++) + '.';
      krPicture::save(IString((path + name + ".png").c_str(), krString::kUTF8).asWChar(), file);
    }
    return picture;
  }

  Picture shoot(const std::string& name, const Material& group) {
    object->setMaterial(group);
    const IString before = group->asXML();
    const Picture picture = shoot(name);
    EXPECT_TRUE(group->asXML() == before) << name << " has changed its material";
    return picture;
  }

  // In some pixels of each thousand, by more than an eye would miss.
  static bool differ(const Picture& a, const Picture& b) {
    std::size_t count = 0;
    for (std::size_t i = 0; i < a.size(); ++i) {
      const Color change = a[i] - b[i];
      count += std::abs(change.x) + std::abs(change.y) + std::abs(change.z) > 0.02f;
    }
    return count > a.size() / 500;
  }

  void expectNew(const std::string& name, const Picture& picture) {
    for (const auto& [other, seen] : m_seen)
      EXPECT_TRUE(differ(picture, seen)) << name << " looks like " << other;
    m_seen.emplace_back(name, picture);
  }

  template <class Make>
  void expectAllNew(Make make, const IString& type, const Values& plain, std::vector<Look> looks) {
    looks.insert(looks.begin(), {"plain", {}});
    for (const Look& look : looks) {
      const Material group = make(type, plain);
      setValues(*group, look.values);
      const std::string name = type.asUTF8() + ('-' + std::string(look.name));
      expectNew(name, shoot(name, group));
    }
  }

  Values decal(const char16_t* source) const {
    return {{u"decalSource", source},
            {u"decalTexture", spots},
            {u"decalProjection", u"planar"},
            {u"decalRepeatU", u"Clamp"},
            {u"decalRepeatV", u"Clamp"},
            {u"decalProjMatrix", u"0.016 0 0 0 0 0.01 0 0.016 0 0.5 -0.5 0.5"}};
  }

  void addShadow(const Light& light, ShadowCaster::ShadowType type) {
    const kr::Reference<ShadowCaster> caster(new ShadowCaster);
    caster->setLight(light.getUniqueId());
    caster->addCasterNode(u"ball");
    caster->addReceiverNode(u"ground");
    caster->setShadowType(type);
    caster->setShadowMapSize(256);
    caster->setShadowSoftness(4);
    caster->setShadowDensity(1);
    shadow = shadows->addShadowCaster(caster);
  }

  static Color skyAt(float u, float v) {
    const bool window = v > 0.6f && v < 0.75f && std::fmod(u + 0.1f, 0.5f) < 0.12f;
    if (window) return {3, 3, 2.7f, 1};
    return v > 0.5f ? Color{0.5f - 0.35f * v, 0.55f - 0.3f * v, 0.6f, 1}
                    : Color{0.15f, 0.12f, 0.08f, 1};
  }

  const IString sky = pictureFile("sky.hdr", 128, 64, skyAt);
  const IString tiles = pictureFile("tiles.png", 64, 64, [](float u, float v) {
    const float grey = (int(u * 16) + int(v * 16)) % 2 ? 0.8f : 0.5f;
    return Color{grey, grey, grey, 1};
  });
  // Yellow, opaque spots; between them red on top and blue below, and clear.
  const IString spots = pictureFile("spots.png", 64, 64, [](float u, float v) {
    const bool spot = std::hypot(std::fmod(u * 8, 1) - 0.5, std::fmod(v * 4, 1) - 0.5) < 0.3;
    return spot ? Color{1, 0.9f, 0.1f, 1} : Color{0.6f * v, 0.1f, 0.6f * (1 - v), 0};
  });
  const IString waves = pictureFile("waves.png", 64, 64, [](float u, float v) {
    return Color{0.5f + 0.3f * std::sin(u * 50.27f), 0.5f + 0.3f * std::sin(v * 25.13f), 0.95f, 1};
  });
  const Value red{u"diffuseColor", u"0.8 0.25 0.2"};
  const Value box{u"diffuseProjMatrix", u"0.01 0 0 0 0.01 0 0 0 0.01 0.5 0.5 -0.1"};
  const ParametersRef environment = material(u"", {{u"sourceImage", sky},
                                                   {u"reflectCube", sky},
                                                   {u"diffuseCube", sky},
                                                   {u"specularCube", sky}});
  const kr::Reference<Light> sun = addLight(u"sun", Light::kDirectionalLight, {-200, -150, 400},
                                            {{u"lightColor", u"0.6 0.6 0.6 0.6"}});
  const kr::Reference<krScene::MeshGeometry> object = ball({0, 0, 60}, 50), ground = square(400);
  kr::Reference<ShadowCaster> shadow;

 private:
  std::vector<std::pair<std::string, Picture>> m_seen;
  int m_shots = 0;
};

TEST_F(Looks, TexturesAndTheirProjections) {
  expectAllNew(
      material, u"TPF", {{u"diffuseSource", u"TEXTURE"}, {u"diffuseTexture", spots}, box},
      {{"tinted", {{u"diffuseTextureTintColor", u"0.3 1 1"}}},
       {"moved", {{u"diffuseUVMatrix", u"1 1 0 -1 1 0 0 0 1 0.1 0 0"}}},
       {"clamped",
        {{u"diffuseUVMatrix", u"4 0 0 0 1 0 0 0 1 -1.5 0 0"}, {u"diffuseRepeatU", u"Clamp"}}},
       {"toned", {{u"diffuseToneMap", u"value"}, {u"diffuseTextureSatValue", u"0"}}},
       {"planar", {{u"diffuseProjection", u"planar"}}},
       {"triplanar", {{u"diffuseProjection", u"triplanar"}}},
       {"cylinder", {{u"diffuseProjection", u"cylinder"}, {u"diffuseAngularRepeat", u"2"}}},
       {"equirectangular", {{u"diffuseProjection", u"equirectangular"}}}});
}

TEST_F(Looks, Reflections) {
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
       {"dim sky", {{u"globalIBLGainValue", u"0.3"}}},
       {"turned sky", {{u"globalIBLMatrix", u"0 1 0 -1 0 0 0 0 1 0 0 0"}}}});
}

TEST_F(Looks, BumpsSidesAndOcclusion) {
  const Value bump{u"bumpSource", u"texture"}, baked{u"occlusionSource", u"texture"};
  expectAllNew(
      material, u"TPF",
      {red, {u"bumpTexture", waves}, {u"bumpProjMatrix", box.text}, {u"occlusionTexture", tiles}},
      {{"bump", {bump}},
       {"planar bump", {bump, {u"bumpProjection", u"planar"}}},
       {"triplanar bump", {bump, {u"bumpProjection", u"triplanar"}}},
       {"cylinder bump", {bump, {u"bumpProjection", u"cylinder"}}},
       {"reversed", {{u"normal", u"reverse"}}},
       {"inside only", {{u"normal", u"reverse"}, {u"sided", u"Single"}}},
       {"occlusion", {baked}},
       {"vertex occlusion", {{u"occlusionSource", u"color"}}},
       {"blue occlusion", {baked, {u"occlusionColor", u"0 0 0.9"}, {u"occlusionFactor", u"2"}}}});
}

TEST_F(Looks, Transparency) {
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
  for (const char16_t* type :
       {u"Unlit_DC", u"Unlit_DT", u"Q7T::Unlit_DT_OA", u"Images", u"Background", u"DrawAgent",
        u"NormalAndDepth", u"SelectionStyle_Wireframe"})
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

TEST_F(Looks, DrawStatesTakeThePlaceOfTheMaterial) {
  using krScene::Appearance;
  const AppearanceRef appearance = object->getAppearance();
  appearance->forceDrawPropertyS(u"occlusionSource", u"texture");
  appearance->forceDrawPropertyS(u"occlusionTexture", tiles);
  for (const int state : {0, 1 * Appearance::kDrawShowNormals, 1 * Appearance::kDrawSolid,
                          1 * Appearance::kDrawOcclusionOnly,
                          Appearance::kDrawOcclusionOnly | Appearance::kDrawScreenSpaceOcclusion}) {
    appearance->setDrawStates(state);
    const std::string name = "state " + std::to_string(state);
    expectNew(name, shoot(name, asset(u"PlasticVinyl")));
  }
}

TEST_F(Looks, MeasuredPaint) {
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
  auto& system = krSupport::SystemInformation::instance();
  system.setConfigSwitch(u"xrite", true);
  expectNew("all flakes",
            shoot("all flakes", material(u"X-Rite", {paint.begin(), paint.end() - 1})));
  system.setConfigSwitch(u"xrite", false);
}

TEST_F(Looks, EachKindOfAsset) {
  for (const char16_t* kind : {u"Generic", u"Hardwood", u"Metal", u"Ceramic", u"Concrete",
                               u"PlasticVinyl", u"Stone", u"WallPaint", u"MasonryCMU", u"Glazing",
                               u"MetallicPaint", u"Mirror", u"SolidGlass", u"Water"})
    expectAllNew(asset, kind, {}, {});
}

TEST_F(Looks, EachMapOfAssets) {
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

TEST_F(Looks, TheSettingsOfAssets) {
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
  const Material shiny = asset(
      u"PlasticVinyl", {{u"material_Color_source", u"Wood"}, {u"material_Color_map_Size", u"6"}});
  for (const int style : {0, 1, 2, 3}) {
    object->getAppearance()->setStyleType(style, true);
    expectNew("style " + std::to_string(style), shoot("style " + std::to_string(style), shiny));
  }
}

TEST_F(Looks, DecalsOfEachWorker) {
  object->setMaterial(material(u"TPF", {red}));
  expectNew("none", shoot("none"));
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
  withLayer("unlit", material(u"Unlit"), decal(u"alpha"));
  withLayer("measured", material(u"X-Rite", {{u"xriteDiffuse", u"0 0 1"}}), decal(u"alpha"));
  withLayer("asset", asset(u"Metal"), decal(u"alpha"));
}

TEST_F(Looks, ClippingOfEachWorker) {
  const auto plane = addLight(u"plane", Light::kClipPlaneLight, {-30, 0, 10}, {});
  const auto corner = addLight(u"corner", Light::kClipBoxLight, {0, 0, -1}, {});
  plane->setLightPosition({30, 0, 60});
  corner->setLightPosition({-10, -100, 80});
  for (const auto& clip : {plane, corner}) krScene::linkLightToNode(*clip, *object);
  for (const Material& group :
       {Material(material(u"TPF", {red, {u"normal", u"automatic"}})),
        Material(material(u"TPF", {{u"transparencyColor", u"0.3 0.3 0.6"}})),
        Material(material(u"X-Rite", {{u"xriteDiffuse", u"0 1 0"}})),
        Material(material(u"Unknown")), Material(material(u"ColorShader")), asset(u"Hardwood")}) {
    const std::string name = group->getType().asUTF8();
    corner->setIsVisible(false);
    plane->setIsVisible(false);
    object->setMaterial(group);
    expectNew(name, shoot(name));
    plane->setIsVisible(true);
    expectNew(name + " plane", shoot(name + " plane"));
    corner->setIsVisible(true);
    expectNew(name + " box", shoot(name + " box"));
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
}

TEST_F(Looks, ThePictureFollowsEditsOfLightsAndMaterials) {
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
      if (i % 2) draw(8, {});
    }
    const Picture edited = draw(48, {});
    Refresh::instance().setEffectSource(new EffectFactory(*drawing::device()));
    ASSERT_FALSE(differ(edited, draw(48, {}))) << "round " << round;
  }
}

}  // namespace
}  // namespace krDrawBridge::studio
