#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>

#include "QVR/BrixtelShaderInterface.h"
#include "krPicture/Picture.h"
#include "zbq/texture.h"

namespace QVR::BrixtelShaderInterface {
namespace {

enum Source : int { kNone, kTexture };

TextureInfo_UnifiedBitmap bitmap(const char* file) {
  TextureInfo_UnifiedBitmap info;
  info.set_fileName(file);
  return info;
}

std::string linkOf(const AParameter& parameter) {
  const auto* info = dynamic_cast<const TextureInfo_UnifiedBitmap*>(parameter.getLinkedTexture());
  return info ? info->get_fileName().c_str() : "";
}

TEST(Parameter, AsText) {
  EXPECT_STREQ(Parameter<bool>(true).toString().c_str(), "true");
  EXPECT_STREQ(Parameter<int>(-7).toString().c_str(), "-7");
  EXPECT_STREQ(Parameter<float>(0.7f).toString().c_str(), "0.700000");
  EXPECT_STREQ(Parameter<zbq::Vec4f>({0, 0, 0, 1}).toString().c_str(),
               "0.000000, 0.000000, 0.000000, 1.000000");
  EXPECT_STREQ(Parameter<zbq::Mat3f>().toString().c_str(), "UNSUPPORTED TYPE");
  EXPECT_STREQ(Parameter<Source>(kTexture).toString().c_str(), "UNSUPPORTED TYPE");
}

TEST(Parameter, TakesItsOwnTypeAndLinks) {
  const TextureInfo_UnifiedBitmap a = bitmap("a.png"), b = bitmap("b.png");
  Parameter<int> target(1), source(2);
  target.setLinkedTexture(&a);
  EXPECT_FALSE(target.copyFrom(Parameter<float>(3)));
  EXPECT_FALSE(target.copyFrom(Parameter<Source>(kNone)));
  EXPECT_TRUE(target.copyFrom(target));
  EXPECT_EQ(target.value, 1);
  EXPECT_EQ(linkOf(target), "a.png");

  ParameterTexture texture;
  texture.setLinkedTexture(&b);
  EXPECT_TRUE(target.copyFrom(texture));
  EXPECT_EQ(target.value, 1);
  EXPECT_EQ(linkOf(target), "b.png");

  EXPECT_TRUE(target.copyFrom(source));
  EXPECT_EQ(target.value, 2);
  EXPECT_EQ(target.getLinkedTexture(), nullptr);
}

TEST(ParameterContainer, FindsAmongManyNames) {
  ParameterContainer container;
  std::vector<Parameter<int>> parameters(200);
  for (int i = 0; i < 200; ++i) {
    parameters[i].value = i;
    EXPECT_TRUE(container.addParameter(("p" + std::to_string(i)).c_str(), &parameters[i]));
  }
  Parameter<int> value;
  for (int i = 0; i < 200; ++i) {
    EXPECT_TRUE(container.getParameter(("p" + std::to_string(i)).c_str(), value));
    EXPECT_EQ(value.value, i);
  }
  Parameter<float> wrong;
  EXPECT_FALSE(container.getParameter("p1", wrong));
  EXPECT_FALSE(container.getParameter("p", value));
  EXPECT_FALSE(container.setParameter("p200", value));
  EXPECT_FALSE(container.addParameter("null", nullptr));
  EXPECT_FALSE(ParameterContainer().getParameter("p1", value));

  Parameter<float> last(5);  // a name belongs to the last one that was added
  container.addParameter("p1", &last);
  EXPECT_TRUE(container.setParameter("p1", Parameter<float>(6)));
  EXPECT_EQ(last.value, 6);
  EXPECT_EQ(parameters[1].value, 1);
}

class TestMaterial : public AMaterial {
 public:
  bool updateHandle() override {
    return hasValidHandle() || createNewBrixShader("Matte", "zbqTestShaders");
  }
};

class TestEnvironment : public AEnvironment {
 public:
  bool updateHandle() override {
    createNewBrixShader("Sky", "zbqTestShaders");
    return AEnvironment::updateHandle();
  }
};

TEST(AShader, NativeShaders) {
  TestMaterial material;
  EXPECT_FALSE(material.hasValidHandle());
  EXPECT_TRUE(material.update());
  const zbq::Shader* first = material.getActiveShader().get();
  EXPECT_TRUE(material.update());
  EXPECT_EQ(material.getActiveShader().get(), first);

  // A shader of the surroundings that knows the mark gets it.
  TestEnvironment environment;
  environment.set_hasLightRepresentation(true);
  EXPECT_TRUE(environment.update());
  EXPECT_NE(environment.getActiveShader()->environment(), nullptr);
  EXPECT_GT(environment.getActiveShader()->changes(), 0);
}

TEST(AShader, LinearColors) {
  const zbq::Vec3f grey(0.5f, 0.04f, 1);
  EXPECT_EQ(AShader::linearizeColor(grey), grey);
  AShader::setLinearization(true);
  const zbq::Vec3f light = AShader::linearizeColor(grey);
  AShader::setLinearization(false);
  EXPECT_NEAR(light.x, 0.2140f, 1e-4f);
  EXPECT_NEAR(light.y, 0.0031f, 1e-4f);
  EXPECT_NEAR(light.z, 1, 1e-6f);
}

TEST(InterfaceUtil, TexturesFromFiles) {
  char folder[] = "/tmp/krShaderInterfaceXXXXXX";
  const std::filesystem::path file = std::filesystem::path(mkdtemp(folder)) / "t.png";
  krPicture::save(file.u16string().c_str(),
                  {.width = 1, .height = 1, .bytes = {255, 0, 0, 255}, .floats = {}});
  TextureRef texture;
  EXPECT_FALSE(texture.valid());
  TextureParameters parameters(file.u16string().c_str(), true, false);
  const float border[] = {1, 2, 3, 4};
  parameters.wrapU(2);
  parameters.borderColor(border);
  EXPECT_EQ(InterfaceUtil::createTexture(texture, parameters, false), 0);
  ASSERT_TRUE(texture.valid());
  EXPECT_EQ(zbq::lookupTexture(texture.handle(), zbq::Vec2f(0.5f, 0.5f)).rgb(),
            zbq::Vec3f(0, 1, 1));
  EXPECT_EQ(zbq::lookupTexture(texture.handle(), zbq::Vec2f(5, 0.5f)).w, 4);
  std::filesystem::remove_all(folder);
  EXPECT_EQ(InterfaceUtil::createTexture(texture, {u"/nowhere.png", false, false}, false), 1);
  EXPECT_FALSE(texture.valid());
}

TEST(InterfaceFactory, MakesAndDestroysByName) {
  EXPECT_EQ(InterfaceFactory::getRef(), nullptr);
  InterfaceFactory::initialize();
  InterfaceFactory* factory = InterfaceFactory::getRef();
  static int destroyed;
  destroyed = 0;
  const auto destroy = [](AShader* shader) {
    ++destroyed;
    delete shader;
  };
  const auto create = []() -> AShader* { return new TestMaterial; };
  EXPECT_FALSE(factory->registerInterface("Test", nullptr, destroy, "module"));
  EXPECT_TRUE(factory->registerInterface("Test", create, destroy, "module"));
  AShader* shader = factory->createInterface("Test");
  EXPECT_NE(dynamic_cast<TestMaterial*>(shader), nullptr);
  EXPECT_EQ(factory->createInterface("test"), nullptr);
  InterfaceFactory::shutdown();
  EXPECT_EQ(InterfaceFactory::getRef(), nullptr);
  InterfaceFactory::destroyInterface(shader);
  EXPECT_EQ(destroyed, 1);
}

// Answers with a shader of the tests and remembers what was proposed.
class TestAsset : public GenericWardMaterial {
 public:
  UnicodeString shaderNameFilter(UnicodeString& name) const override {
    proposed = name.c_str();
    return "Matte";
  }
  mutable std::string proposed;
};

// The factory names the module that its shaders come from.
std::unique_ptr<TestAsset> makeAsset() {
  InterfaceFactory::initialize();
  InterfaceFactory::getRef()->registerInterface(
      "Asset", []() -> AShader* { return new TestAsset; }, [](AShader* shader) { delete shader; },
      "zbqTestShaders");
  AShader* asset = InterfaceFactory::getRef()->createInterface("Asset");
  InterfaceFactory::shutdown();
  return std::unique_ptr<TestAsset>(static_cast<TestAsset*>(asset));
}

TEST(AssetMaterial, ProposesShadersForNodeGraphs) {
  const struct {
    std::vector<const char*> nodes;
    const char* proposed;
  } cases[] = {
      {{}, "GenericWardMaterial"},
      {{"diffuse_color_Noise"}, "trvl_bxnc_Mtl_Ward_120b7820"},
      {{"diffuse_color_Tile", "diffuse_color_Tile_brickColor_UnifiedBitmap",
        "diffuse_color_Tile_mortarColor_UnifiedBitmap", "normal0_map_UnifiedBitmap"},
       "trvl_bxnc_Mtl_Ward_f05db29e"},
      {{"diffuse_color_Tile"}, "GenericWardMaterial"},
  };
  for (const auto& c : cases) {
    const auto asset = makeAsset();
    for (const char* node : c.nodes)
      asset->setUniform((std::string("_ward_") + node + "_xform").c_str(), zbq::Mat4f());
    EXPECT_TRUE(asset->update());
    EXPECT_EQ(asset->proposed, c.proposed);
  }
}

TEST(AssetMaterial, UploadsItsValues) {
  const auto asset = makeAsset();
  asset->setUniform("color", zbq::Vec3f(1, 2, 3));
  asset->setUniform("occlusion", 1.f);
  asset->setUniform("unknown", true);
  EXPECT_TRUE(asset->update());
  const std::uint64_t changes = asset->getActiveShader()->changes();
  EXPECT_TRUE(asset->update());
  EXPECT_EQ(asset->getActiveShader()->changes(), changes) << "nothing new";
  EXPECT_TRUE(asset->setParameter("occlusion", Parameter<float>(0.5f)));
  asset->setUniform("color", zbq::Vec3f(3, 2, 1));
  EXPECT_TRUE(asset->update());
  EXPECT_EQ(asset->getActiveShader()->changes(), changes + 1);
}

}  // namespace
}  // namespace QVR::BrixtelShaderInterface
