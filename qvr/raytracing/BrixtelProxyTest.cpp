#include <gtest/gtest.h>

#include "krOS/TestFolder.h"
#include "qvr/Fragments.h"
#include "qvr/Globals.h"
#include "qvr/TestValues.h"
#include "qvr/raytracing/BrixtelProxy.h"
#include "support/application/SystemInformation.h"

namespace krQVR {
namespace {

using namespace Test;
using namespace QVR::Brixtel;
using krScene::Light;

// A shader of the system's module that counts its updates.
template <class Base>
struct Counted : CreateShaderExtension<Base> {
  explicit Counted(const char16_t* name) : name(name) {
    this->addParameter("usePrecalcAO", &baked);
    this->addParameter("draw_mere_shadow", &mereShadow);
    this->addParameter("background_color", &color);
    this->addParameter("camerawindowsize", &windowSize);
    this->addParameter("render_size", &renderSize);
  }
  ~Counted() override { Globals::instance().unregisterMIC(this); }
  const IString& defaultShaderName() const override { return name; }
  bool updateHandle() override {
    ++updates;
    return CreateShaderExtension<Base>::updateHandle();
  }

  IString name;
  int updates = 0;
  ShaderParameter<bool> baked, mereShadow;
  ShaderParameter<zbq::Vec3f> color;
  ShaderParameter<zbq::Vec2f> windowSize, renderSize;
};

struct CountedEnvironment : AEnvironment, ARefCountedEnvironment {
  CountedEnvironment() : ARefCountedEnvironment(this) {}
  ~CountedEnvironment() override { Environment(nullptr); }
};

// A floor in the middle of the picture, as the second world.
struct Tracing : testing::Test {
  using World = BrixtelWorldWrapper<ARenderList>;

  void SetUp() override {
    BrixtelToolkit::Initialize();
    world = new World;
    manager.emplace(world);
    manager->DrawContext(context);
    manager->Delegation(true);
    proxy = makeProxy();
    proxy->enable(true);
  }
  void TearDown() override {
    proxy = nullptr;
    manager.reset();
    world = nullptr;
    Globals::destruct();
    BrixtelToolkit::Shutdown();
  }

  kr::Reference<BrixtelProxy> makeProxy() {
    RenderDevice* const tracer = BrixtelToolkit::Device();
    const kr::Reference<BrixtelProxy> made(
        new BrixtelProxy(tracer, new BrixtelProgressiveFragment(tracer), context));
    setInput(made->getFragment(), u"camera", view);
    setInput(made->getFragment(), kFinal, target);
    made->setRTSyncTimeout(-1);
    made->setRTRefineImageMethod(Refinement::kByLevels);
    made->setRTRefineImageLevels(2);
    made->updateWorld(nullptr, world);
    return made;
  }
  zbq::ShaderHandle addFloor(const char16_t* shader) {
    auto* const material = new Counted<ARefCountedMaterial>(shader);
    const AutoPtr<EffectInstance> look(solid(1, 1, 1));
    QVR::Objects::Singleton<BrixtelPalette>::Instance()->Register(look, material);
    EXPECT_TRUE(material->update());
    manager->AddNode(node(square(), look));
    manager->SyncChanges();
    return material->getActiveShader();
  }
  static void run(BrixtelProxy& which) {
    which.update();
    which.overrideEnvironmentGraphicSchemes();
    static_cast<ABrixtelFragment*>(which.getFragment())->Run();
  }
  Pixel traced(int x = kSize / 2) {
    run(*proxy);
    return pixelAt(*target, x, kSize / 2);
  }

  static constexpr int kSize = 16;
  const AutoPtr<ADrawContext> context{new ADrawContext(device())};
  const AutoPtr<ARenderCamera> view{camera({0, -0.1f, 6})};
  const AutoPtr<ATarget> target{new ATarget(*device(), kSize, kSize, kFormatBGRA8, 1, 0)};
  AutoPtr<World> world;
  std::optional<BrixtelObjectManagerDelegator<StandardObjectManager>> manager;
  kr::Reference<BrixtelProxy> proxy;
};

kr::Reference<Light> light(Light::LightType type, const krLinear::Point& position,
                           const krLinear::Normal& direction, const char16_t* color) {
  const kr::Reference<Light> made(new Light);
  made->setLightType(type);
  made->setLightPosition(position);
  made->setLightDirection(direction);
  made->setValueAsString(u"lightColor", Parameter::kDouble3, color);
  return made;
}

TEST_F(Tracing, LightsReachTheSurroundings) {
  const zbq::ShaderHandle matt = addFloor(u"halcyon_Mtl_Ward");
  zbq::Edit(matt)->setUniform3f("u_diffuseColor", zbq::Vec3f(1));
  zbq::Edit(matt)->setUniform1f("u_brdf90Reflectivity", 0);
  const krLinear::Normal down(0, 0, -1), up(0, 0, 1);
  proxy->setSceneLight(light(Light::kDirectionalLight, {}, down, u"0.5 0 0"));
  EXPECT_EQ(traced().red, 0);
  proxy->setSceneLight(light(Light::kDirectionalLight, {}, up, u"0.5 0 0"));
  EXPECT_GT(traced().red, 30);
  EXPECT_EQ(traced().green, 0);

  // Its colour is that on a screen, as for what is drawn.
  const int plain = traced().red;
  krSupport::SystemInformation::instance().setConfigSwitch(u"LinearizeInput", true);
  const auto sun = light(Light::kDirectionalLight, {}, up, u"0.5 0 0");
  proxy->setSceneLight(sun);
  EXPECT_NEAR(traced().red, 0.428 * plain, 2);
  krSupport::SystemInformation::instance().setConfigSwitch(u"LinearizeInput", false);
  sun->setIsVisible(false);
  proxy->setSceneLight(sun);
  EXPECT_EQ(traced().red, 0);
  proxy->setSceneLight(light(Light::kDirectionalLight, {}, up, u"0.5 0 0"));
  const auto first = std::exchange(proxy, makeProxy());
  proxy->copyState(first);
  EXPECT_EQ(traced().red, plain);
  EXPECT_EQ(traced().green, 0);

  const auto green = light(Light::kSpotLight, {0, 0, 1}, down, u"0 0.5 0");
  const auto blue = light(Light::kPointLight, {0, 0, 1}, up, u"0 0 0.5");
  const auto report = [&] {
    for (const auto& extra : {green, blue}) proxy->setExtraLight(extra);
    proxy->updateExtraLights();
    return traced();
  };
  EXPECT_GT(report().green, 30);
  EXPECT_GT(report().blue, 30);
  const zbq::Revision atRest = zbq::revision();
  report();
  EXPECT_EQ(zbq::revision(), atRest);

  blue->setLightType(Light::kSpotLight);  // which looks away
  green->setIsVisible(false);
  const Pixel last = report();
  EXPECT_GT(last.red, 30);
  EXPECT_EQ(last.green + last.blue, 0);

  const int whiteAsAtFirst = [&] {
    const auto other = makeProxy();
    other->enable(true);
    run(*other);
    return pixelAt(*target, kSize / 2, kSize / 2).green;
  }();
  proxy->setSceneLight(nullptr);
  EXPECT_GT(whiteAsAtFirst, 30);
  EXPECT_EQ(traced().green, whiteAsAtFirst);
}

TEST_F(Tracing, TheEnvironmentIsSeenAndMirrored) {
  zbq::Edit(addFloor(u"halcyon_Mtl_Mirror"))->setUniform3f("u_tintColor", zbq::Vec3f(1));
  proxy->setClearColor({0, 1, 0, 1});
  EXPECT_EQ(traced(0).green, 255);

  const krOS::TestFolder folder;
  const IString file = writePicture(folder.path(u"sky.hdr"), 8, 4, 0.25f);
  proxy->setEnvironmentLight(group({{u"sourceImage", Parameter::kFile, file}}));
  const int plain = traced().red;
  EXPECT_GT(plain, 30);
  proxy->setEnvironmentLight(group({{u"sourceImage", Parameter::kFile, file},
                                    {u"globalIBLGainValue", Parameter::kDouble, u"2"}}));
  const Pixel brighter = traced();
  EXPECT_NEAR(brighter.red, 2 * plain, 2);

  const auto first = std::exchange(proxy, makeProxy());
  proxy->copyState(first);
  EXPECT_EQ(traced(), brighter);
  EXPECT_EQ(traced(0).green, 255);
  for (const GroupRef& none : {group({{u"sourceImage", Parameter::kFile, u""}}), GroupRef()}) {
    proxy->setEnvironmentLight(group({{u"sourceImage", Parameter::kFile, file}}));
    EXPECT_EQ(traced().red, plain);
    proxy->setEnvironmentLight(none);
    EXPECT_EQ(traced().red, 0);
  }
}

TEST_F(Tracing, AViewportPausesAtItsLimitAndAlone) {
  const auto other = makeProxy();
  other->enable(true);
  for (BrixtelProxy* each : {proxy.get(), other.get()}) each->setRTAdaptiveSampling(0);
  for (int frame = 0; frame < 4; ++frame) run(*proxy);
  EXPECT_EQ(proxy->getCurrentRenderLevel(), 2);
  EXPECT_FALSE(proxy->isRefining());
  EXPECT_FALSE(proxy->isRefiningProgressive());

  run(*other);
  other->setRTRefineImageLevels(6);
  other->setRTPauseRendering(true);
  other->killFocus();
  for (int frame = 0; frame < 3; ++frame) run(*other);
  EXPECT_EQ(other->getCurrentRenderLevel(), 2);
  other->setFocus();
  for (int frame = 0; frame < 3; ++frame) run(*other);
  EXPECT_EQ(other->getCurrentRenderLevel(), 6);

  proxy->setRTRefineImageLevels(4);
  for (int frame = 0; frame < 3; ++frame) run(*proxy);
  EXPECT_EQ(proxy->getCurrentRenderProgress(), 1);
  EXPECT_EQ(proxy->getCurrentRenderLevel(), 4);
}

TEST_F(Tracing, MaterialsAreUpdatedOnlyForNews) {
  Counted<ShaderInterface::AMaterial> material(u"halcyon_Mtl_Solid");
  Globals::instance().registerMIC(&material, false);
  const std::function<void()> changes[] = {[] {}, [&] { proxy->setRTUsePrecalculatedAO(true); },
                                           [&] { proxy->drawMereShadow(true); }};
  for (int expected = 1; const auto& change : changes) {
    for (int time = 0; time < 2; ++time) {
      change();
      proxy->update();
      EXPECT_EQ(material.updates, expected);
    }
    ++expected;
  }
  proxy->setRTRenderShadows(false);
  proxy->setRTDesiredTraceDepth(7);
  const auto added = makeProxy();
  added->copyState(proxy);
  added->update();
  EXPECT_FALSE(added->getRTRenderShadows());
  EXPECT_EQ(added->getRTDesiredTraceDepth(), 7);
  EXPECT_TRUE(material.hasValidHandle() && material.baked.value && material.mereShadow.value);
}

TEST_F(Tracing, ABackplateTakesTheEnvironmentsPlace) {
  Globals& globals = Globals::instance();
  globals.setUseBackplate(true);
  setGroupValue(globals.getGlobalParameters(), kCameraWindowSize->String(), vec2<float>{3, 2});
  for (const float red : {0.2f, 1.0f}) {  // the second must get the values too
    const AutoPtr backplate(new Counted<CountedEnvironment>(u"halcyon_Env_Backplate"));
    globals.registerMIC(backplate, true);
    proxy->update();
    EXPECT_EQ(backplate->windowSize.value, zbq::Vec2f(3, 2));
    proxy->setClearColor({red, 0, 0, 1});
    for (int frame = 0; frame < 2; ++frame) {
      proxy->update();
      proxy->updateBackplate({}, {}, {}, {640, 480}, {});
    }
    EXPECT_EQ(backplate->color.value.x, red);
    EXPECT_EQ(backplate->renderSize.value.y, 480);
    EXPECT_EQ(backplate->updates, 3);
  }
  globals.setUseBackplate(false);
  EXPECT_EQ(traced().red, 255);
}

}  // namespace
}  // namespace krQVR
