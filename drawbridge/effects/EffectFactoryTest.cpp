#include <cmath>
#include <fstream>

#include "drawbridge/effects/EffectFactory.h"
#include "drawbridge/fragments/TestDrawing.h"
#include "drawbridge/mirror/TestMirror.h"

namespace krDrawBridge {
namespace {

using drawing::Color;
using krSupport::Parameter;

struct Value {
  const char16_t *name, *text;
  Parameter::Type type = Parameter::kString;
};

ParametersRef material(const IString& type, const std::vector<Value>& values) {
  const ParametersRef group = new krSupport::ValueParameterGroup(u"material", type, u"material");
  for (const Value& value : values) group->createParameter(value.name, value.type, value.text);
  return group;
}

AppearanceRef appearanceOf(const ParametersRef& group) {
  const AppearanceRef appearance = new krScene::Appearance;
  appearance->setMaterial(group);
  return appearance;
}

const Value kOrange{u"diffuseColor", u"1 0.5 0", Parameter::kDouble3};

// A square before a blue background, lit head-on by a grey light.
class Effects : public testing::Test {
 protected:
  Effects() {
    Refresh::instance().setVirtualDevice(drawing::device(), m_context);
    square->setMatrix(krLinear::AffineMatrix().translate(-1, -1, 0));
    root->insertChild(square);
    light->setUniqueId(u"lamp");
    light->setLightType(krScene::Light::kDirectionalLight);
    light->setValueAsString(u"lightColor", Parameter::kDouble3, u"0.5 0.5 0.5");
    light->setLightDirection(krLinear::Normal(0, 0, -1));
    root->insertChild(light);
    krScene::linkLightToNode(*light, *square);
    Refresh::instance().setScene(root);
  }
  ~Effects() override { Refresh::destruct(); }

  Color draw(const ParametersRef& group) {
    square->setMaterial(group);
    Sys::NextFrameStamp();
    Refresh::instance().getWorldManager().updateConsolidation();
    Refresh::instance().update();
    const drawing::Canvas canvas({0, 0, 1, 1});
    AutoPtr<ARenderCamera>(new ARenderCamera)->Activate(*m_context);
    m_drawing->Render(*m_context, Refresh::instance().getWorldManager().getWorld(kDefaultWorld, 0));
    return canvas.pixels()[5];
  }

  const AutoPtr<ADrawContext> m_context = new ADrawContext(drawing::device());
  const AutoPtr<ARenderer> m_drawing =
      new ScriptPipeRenderer(u"DrawFilterAgent,RealizeBoxAgent,SwapAgent,DrawAgent");
  const kr::Reference<krScene::Group> root = new krScene::Group;
  const kr::Reference<krScene::MeshGeometry> square = test::makeSquare(2);
  const kr::Reference<krScene::Light> light = new krScene::Light;
  const kr::Reference<EffectFactory> factory = new EffectFactory(*drawing::device());
};

void expectRgb(const Color& actual, const vec3<float>& expected) {
  drawing::expectColor(actual, {expected.x, expected.y, expected.z, actual.w}, 0.01f);
}

TEST_F(Effects, ColoursFollowMaterialAndLight) {
  expectRgb(draw(material(u"Unlit_DC", {kOrange})), {1, 0.5, 0});
  const Color lit = draw(material(u"LumiVist", {kOrange}));
  EXPECT_GT(lit.x, 0.1);
  expectRgb(lit, {lit.x, lit.x / 2, 0});
  expectRgb(draw(material(u"Images", {{u"imageColor", u"0 1 0 1", Parameter::kDouble4}})),
            {0, 1, 0});
}

TEST_F(Effects, BrightnessIsLightTimesColour) {
  expectRgb(draw(material(u"LumiVist", {kOrange})), {0.5, 0.25, 0});
  expectRgb(
      draw(material(u"LumiVist", {{u"diffuseColor", u"1 0 0", Parameter::kDouble3},
                                  {u"transparencyColor", u"0.5 0.5 0.5", Parameter::kDouble3}})),
      {0.25, 0, 0.5});
}

TEST_F(Effects, AnEnvironmentPictureLights) {
  const Color plain = draw(material(u"LumiVist", {kOrange}));
  const std::uint8_t white[] = {0x42, 0x4d, 70, 0, 0, 0, 0, 0, 0, 0, 54, 0, 0, 0,  40,
                                0,    0,    0,  4, 0, 0, 0, 2, 0, 0, 0,  1, 0, 24, 0};
  std::string file(white, white + sizeof white);
  file.resize(54);
  file.resize(78, '\xff');
  const std::string path = testing::TempDir() + "white" + std::to_string(getpid()) + ".bmp";
  std::ofstream(path, std::ios::binary) << file;
  const IString name(path.c_str(), krString::kUTF8);
  const Color lit =
      draw(material(u"LumiVist", {kOrange, {u"sourceImage", name.asWChar(), Parameter::kFile}}));
  const Color mirror =
      draw(material(u"LumiVist", {{u"reflectSource", u"value"},
                                  {u"sourceImage", name.asWChar(), Parameter::kFile}}));
  std::remove(path.c_str());
  EXPECT_NEAR(lit.x - plain.x, 1, 0.02);
  EXPECT_GT(mirror.z, 0.98);
}

// The device's error handler fails the test for a graph that is wired wrongly or doesn't compile.
TEST_F(Effects, EveryStructureDrawsNumbersAndLeavesItsMaterialAlone) {
  const Value clips{u"totalClipLights", u"2", Parameter::kDouble},
      extra{u"totalExtraLights", u"1", Parameter::kDouble};
  const Value ground{u"shadowReceiveType", u"shadowReceiveEnv"}, bump{u"bumpSource", u"texture"};
  const std::pair<const char16_t*, std::vector<Value>> cases[] = {
      {u"TPF",
       {{u"diffuseSource", u"TEXTURE"},
        {u"diffuseRepeatU", u"Clamp"},
        {u"transparencySource", u"alpha"},
        {u"diffuseToneMap", u"value"},
        {u"globalIBLSatValue", u"0.5", Parameter::kDouble},
        {u"globalIBLContrastValue", u"2", Parameter::kDouble}}},
      {u"TPF",
       {{u"reflectSource", u"fresnel"},
        {u"reflectType", u"metallic"},
        {u"specular2Source", u"color"},
        extra,
        {u"transparencySource", u"texture"},
        {u"transparencyInvertTexture", u"true"}}},
      {u"TPF",
       {bump,
        {u"bumpProjection", u"triplanar"},
        {u"normal", u"automatic"},
        {u"decalSource", u"alpha"},
        {u"decalProjection", u"planar"}}},
      {u"TPF",
       {bump,
        {u"bumpProjection", u"cylinder"},
        {u"normal", u"reverse"},
        {u"sided", u"Single"},
        {u"decalSource", u"color"}}},
      {u"TPF",
       {clips,
        {u"explicitClipType00", u"clipbox"},
        {u"occlusionSource", u"texture"},
        {u"occlusionFactor", u"0.5", Parameter::kDouble}}},
      {u"TPF", {ground, extra}},
      {u"TPF", {ground, {u"transparencySource", u"texture"}}},
      {u"Unlit_DT_AC", {{u"diffuseSource", u"color"}, {u"specularSource", u"color"}}},
      {u"Background", {}},
      {u"Background", {{u"backplateMapping", u"latLong"}}},
      {u"Images", {}},
      {u"EFWorkerSolid", {}},
      {u"NormalAndDepth", {{u"normal", u"automatic"}}},
      {u"krComputeNormalDepthID", {{u"sided", u"single"}}},
      {u"DrawAgent", {clips}}};
  for (const auto& [type, values] : cases) {
    const ParametersRef group = material(type, values);
    const IString before = group->asXML();
    SCOPED_TRACE(before.asUTF8());
    const Color color = draw(group);
    EXPECT_TRUE(std::isfinite(color.x + color.y + color.z + color.w));
    EXPECT_TRUE(group->asXML() == before);
  }
}

TEST_F(Effects, MaterialsOfOneStructureShareTheirEffect) {
  const AppearanceRef orange = appearanceOf(material(u"TPF", {kOrange}));
  const AutoPtr<EffectInstance> first(factory->create(orange, false));
  EffectInstance* const other = factory->create(appearanceOf(material(u"Imported", {})), false);
  EXPECT_NE(first.Get(), other);
  EXPECT_EQ(first->Effect(), other->Effect());
  factory->clearGraphicEffectCache(false);
  EXPECT_EQ(factory->getEffectInstanceCount(), 1);
  EXPECT_EQ(factory->create(orange, false), first.Get());
  EXPECT_EQ(factory->createGraphicScheme(orange), factory->createGraphicScheme(orange));

  orange->insertLayerMaterial(material(u"Unlit", {}), 0);
  EXPECT_EQ(queryAs<LayeredEffectInstance>(factory->create(orange, false))->LayerCount(), 2);
  EXPECT_EQ(queryAs<LayeredEffectInstance>(factory->create(orange, true))->LayerCount(), 1);
}

}  // namespace
}  // namespace krDrawBridge
