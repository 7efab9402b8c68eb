#include <gmock/gmock.h>

#include <filesystem>

#include "support/application/SystemInformation.h"
#include "viewing/viewer/TestViewer.h"
#include "viewing/window/NativeWindow.h"

namespace krViewing::stage {
namespace {

using krSupport::ApplicationSettings;

using ViewerLife = Settings;

TEST_F(ViewerLife, StartsOnOpenGLWithNoSetting) {
  krSupport::SystemInformation::destruct();
  Host host;
  Viewer viewer;
  Picture picture;
  host.onEvent = [&](krInput::Event&) {
    if (host.count(krInput::kTime) < 2) return viewer.setActivityStatus(true);
    picture = pictureOf(viewer);
    viewer.setExitRequest(true);
  };
  ASSERT_TRUE(viewer.initialize(&host));
  EXPECT_TRUE(viewer.run());
  EXPECT_TRUE(krSupport::SystemInformation::instance().isDisplayDeviceOpenGL(false));
  EXPECT_EQ(picture.width, 800);
  EXPECT_EQ(picture.count(picture.at(0, 0)), 800 * 600);
  EXPECT_GT(picture.at(0, 0).red, 64);
  EXPECT_TRUE(viewer.isDone());
}

TEST_F(ViewerLife, CallsBeforeAndAfterItsTimeDoNoHarm) {
  Host host;
  Viewer viewer;
  const auto callAll = [&] {
    EXPECT_FALSE(viewer.step() || viewer.setEnableRT(true) || viewer.getEnableRT() ||
                 viewer.setEnableRTCluster(true) || viewer.hasShadowCaster(nullptr));
    EXPECT_FALSE(viewer.createIntersector(63, 0, 0)->intersect(0, 0));
    EXPECT_EQ(viewer.createBoxIntersector(63)->intersect(nullptr, 0, 0, 9, 9), 0);
    if (const auto snapper = viewer.getSnapper()) {
      snapper->createTileSets(9, 9, 1, kLowDynamicRange);
      EXPECT_FALSE(snapper->snap(9, 9, 1, kColorMask, 0, false));
    }
    viewer.setNumActiveViewports(viewer.numActiveViewports() + 1);
    viewer.setPositionAndSize(0, 0, 160, 120);
    viewer.SetGlobalPhysicalScale(100);
    viewer.setPointOfInterest({1, 2, 3});
    viewer.setGroundDrawMode(false, true);
    viewer.setDrawMode(Display::kSolid);
    viewer.setEnvironmentLight(nullptr);
    viewer.setUseBackgroundGeometry(true);
    viewer.setMouseMode(Display::kAbsoluteMouse);
    viewer.clearButtonState();
    viewer.enableStereo();
    viewer.getStereoEyeDistance();
    viewer.enableSynchronizedSwap(true);
    viewer.syncSwapBuffers();
    viewer.clearTargetCache();
    viewer.requestRedraw();
    viewer.handlerSetVariableDouble(u"x", 1);
  };
  callAll();
  EXPECT_FALSE(viewer.run() || viewer.runAsynchronous() || viewer.waitAsynchronous());
  viewer.initialize(&host);
  callAll();
  static_cast<Display&>(viewer).realize();
  EXPECT_EQ(frameOf(viewer).width, 160);
  EXPECT_EQ(viewer.numActiveViewports(), 3);
  EXPECT_FLOAT_EQ(
      static_cast<NativeRenderer*>(viewer.getImplementation())->getGlobalPhysicalScale(), 100);
  viewer.cleanup();
  callAll();
  EXPECT_FALSE(viewer.initialize(&host) || viewer.run());
}

// KR_VIEWER_ROUNDS asks for a longer run.
TEST_F(ViewerLife, TwoViewersStartAndEndInAnyOrder) {
  const auto round = [](unsigned choice) {
    const auto chosen = [&] { return std::exchange(choice, choice / 2) % 2; };
    ApplicationSettings::instance().setReleaseAllMemory(chosen());
    Host hosts[2];
    std::unique_ptr<Viewer> viewers[2];
    for (int i : {0, 1}) {
      viewers[i] = std::make_unique<Viewer>();
      setUp(*viewers[i], hosts[i], square(u"1 0 0", 2, 2, 4).get());
      hosts[i].onEvent = [viewer = viewers[i].get()](krInput::Event& event) {
        if (event.type == krInput::kTime) viewer->setActivityStatus(true);
      };
      ASSERT_TRUE(i == 1 && chosen() ? true : viewers[i]->runAsynchronous());
    }
    if (chosen()) std::swap(viewers[0], viewers[1]);
    if (chosen()) viewers[0]->setExitRequest(true);
    if (chosen()) viewers[1]->cleanup();
    if (chosen()) ApplicationSettings::instance().runExitCallbacks();
    viewers[0].reset();
    viewers[1].reset();
  };
  round(0);  // the driver and the singletons keep what they have made at the first start
  const int threads = threadCount(), things = kr::Thing::getNumberOfActiveThings();
  const char* wish = std::getenv("KR_VIEWER_ROUNDS");
  for (int i = 1; i <= (wish ? std::atoi(wish) : 8); ++i) round(i * 37);
  EXPECT_LE(threadCount(), threads);
  EXPECT_EQ(kr::Thing::getNumberOfActiveThings(), things);
  EXPECT_FALSE(ApplicationSettings::instance().runExitCallbacks());
}

TEST_F(Stage, TheSceneIsShownByTheViewerRealizedLast) {
  EXPECT_EQ(frame().at(30, 30), kRed);
  {
    Host otherHost;
    Viewer other;
    setUp(other, otherHost, root.get());
    static_cast<Display&>(other).realize();
    EXPECT_EQ(frame().at(30, 30), kBlack);
    EXPECT_EQ(frameOf(other).at(30, 30), kRed);
  }
  viewer.setScene(root.get());
  EXPECT_EQ(frame().at(30, 30), kRed);
  Viewer neverRealized;
  neverRealized.initialize(nullptr);
  neverRealized.cleanup();
  EXPECT_EQ(frame().at(30, 30), kRed);
}

// What moves in each frame would only be merged to be taken apart again, and the rest with it.
TEST_F(Stage, WhatTheHostDragsLeavesTheRestMerged) {
  const auto addSquares = [&](int count) {
    const Ref<krScene::Group> group = new krScene::Group;
    for (int i = 0; i < count; ++i) group->insertChild(makeSquare(0.5));
    group->setMaterial(green->getBaseMaterial());
    root->insertChild(group);
    return group;
  };
  const Ref<krScene::Group> dragged = addSquares(70);
  addSquares(10);
  host.onEvent = [&, x = 0.0](krInput::Event& event) mutable {
    if (event.type == krInput::kTime) dragged->setMatrix(shift(x += 0.01));
  };
  const auto merged = [&] {
    frame();
    auto* world = queryAs<QVR::Graphics::LODConsolidatedWorld>(
        krDrawBridge::Refresh::instance().getWorldManager().getWorld(krDrawBridge::kDefaultWorld,
                                                                     0));
    return static_cast<QVR::Graphics::BSPCell*>(world->StaticScene())->MergedNodes();
  };
  for (int i = 0; i < 4; ++i) frame();
  const auto before = merged();
  ASSERT_EQ(before.size(), 1);
  EXPECT_EQ(merged()[0].Get(), before[0].Get());
}

TEST_F(ViewerLife, AHandlerMayThrowOrCleanUp) {
  Host host;
  Viewer viewer;
  setUp(viewer, host, nullptr);
  host.onEvent = [](krInput::Event&) { throw 1; };
  EXPECT_THROW(viewer.run(), int);
  host.onEvent = [&](krInput::Event&) { viewer.cleanup(); };
  EXPECT_TRUE(viewer.runAsynchronous());  // on another thread, with the same device
  EXPECT_TRUE(viewer.waitAsynchronous());
  EXPECT_TRUE(viewer.isDone());
}

TEST_F(Stage, ViewportsShareTheWindowAndFollowItsSize) {
  EXPECT_EQ(frame().count(kRed), 40 * 40 - 10 * 10);
  EXPECT_NEAR(viewer.pointInPixelSpace({8, 9, 0}, 0).y, 90, 1e-4);
  const auto third = square(u"0 0 1", 7, 5, 2);
  third->setVisibilityMask(4);
  root->insertChild(third);
  viewer.setPositionAndSize(30, 40, 200, 120);
  viewer.setNumActiveViewports(3);
  for (const int ignored : {0, 6}) viewer.setNumActiveViewports(ignored);
  for (const int ignored : {0, -5, 1 << 20}) viewer.setPositionAndSize(0, 0, ignored, 100);

  int x, y, width, height;
  viewer.getPositionAndSize(x, y, width, height);
  EXPECT_THAT((std::array{x, y, width, height}), testing::ElementsAre(30, 40, 200, 120));
  double left, bottom, share, all;
  viewer.getViewportRegion(left, bottom, share, all, 1.0, 1.0);
  EXPECT_THAT((std::array{left, bottom, share, all}), testing::ElementsAre(0.665, 0, 0.335, 1));
  Picture picture = frame();
  EXPECT_EQ(picture.at(20, 70), kGreen);
  EXPECT_EQ(picture.at(100, 60), kBlack);
  EXPECT_EQ(picture.at(166, 60), kBlue);
  EXPECT_NEAR(viewer.pointInPixelSpace({8, 6, 0}, 2).x, 166.5, 1e-4);

  viewer.getNativeWindow()->setArea(30, 40, 300, 60);  // as the user would
  picture = frame();
  EXPECT_EQ(picture.width, 300);
  EXPECT_EQ(picture.count(kBlue), 10 * 10) << "not stretched";
  EXPECT_EQ(picture.at(250, 30), kBlue);

  viewer.setDrawElements(NativeRenderer::kDrawBackplate);
  viewer.setNumActiveViewports(2);
  EXPECT_EQ(frame().count(kBlack), 300 * 60);
}

TEST_F(Stage, SettingsReachThePicture) {
  const Picture plain = frame();
  viewer.setUseFade(true);
  viewer.setFadeColor(0, 0, 1);
  viewer.setFadeFactor(1);
  EXPECT_EQ(frame().count(kBlue), 160 * 120);
  viewer.setUseFade(false);

  viewer.setDrawMode(Display::kWireframe);
  EXPECT_EQ(frame().at(30, 50), kBlack);
  viewer.setDrawMode(Display::kSolid);
  viewer.setDrawElements(0);
  EXPECT_EQ(frame().count(kBlack), 160 * 120);
  viewer.setDrawElements(63);

  // The window has one buffer, which ends with the right eye: here the view's left half.
  viewer.enableManualStereo(0, 0, 1, 1, 0, 0, 0.5, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0,
                            0);
  EXPECT_EQ(frame().count(kRed), 2 * plain.count(kRed));
  viewer.disableManualStereo();
  viewer.enableCameraAdjustment(0, 0, 1, 0.5, 0, 0, 0, 0, 0, 0, 0, 0);
  EXPECT_EQ(frame().at(30, 100), kRed);
  viewer.disableCameraAdjustment();
  EXPECT_EQ(frame().countDifferent(plain), 0);

  viewer.getCamera(0)->setView({8, 6, 10}, {8, 6, 0}, {0, 0, 1});  // along its up vector
  EXPECT_EQ(frame().count(kRed), plain.count(kRed));
}

TEST_F(Stage, RayTracingTakesOverAndAClusterFallsBack) {
  Display::setBackgroundColor(0, 0, 1, 1);
  red->getAppearance()->getMaterial()->setType(u"Q7T::Unlit");
  const Picture plain = frame();
  EXPECT_FALSE(viewer.setEnableRT(true));
  EXPECT_EQ(frame().at(30, 30), kRed);
  EXPECT_EQ(frame().at(70, 70), (Rgb{255, 255, 255})) << "of its type only the occlusion is traced";
  EXPECT_EQ(frame().at(130, 30), kBlue);

  const auto messages = [&] {
    frame();
    frame();
    std::vector<std::string> names;
    for (const auto& event : std::exchange(host.events, {}))
      if (event->type == krInput::kMessage) names.push_back(event->name.asUTF8());
    return names;
  };
  viewer.getBrixtelProxy(0)->setRTAdaptiveSampling(0.25f);
  for (const int cpus : {0, 4}) {
    viewer.setRTCluster(u"farm", 1234, cpus);
    EXPECT_FALSE(viewer.setEnableRTCluster(true));
    EXPECT_EQ(viewer.getEnableRTCluster(), cpus > 0);
    EXPECT_THAT(messages(), testing::ElementsAre("RT_CLUSTER_INIT_FAILED"));
    EXPECT_FALSE(viewer.getEnableRTCluster());
    EXPECT_EQ(viewer.getBrixtelProxy(0)->getRTAdaptiveSampling(), 0.25f);
  }
  EXPECT_TRUE(viewer.setEnableRT(false));
  EXPECT_EQ(frame().countDifferent(plain), 0);
}

}  // namespace
}  // namespace krViewing::stage
