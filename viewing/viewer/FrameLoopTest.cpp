#include <gmock/gmock.h>
#include <unistd.h>

#include <semaphore>

#include "support/application/TimeManager.h"
#include "support/paging/GeometryDataManager.h"
#include "viewing/display/GraphicsLock.h"
#include "viewing/viewer/TestViewer.h"

namespace krViewing::stage {
namespace {

using krSupport::PerformanceMonitor;
using namespace std::chrono_literals;

// A viewer with a script running tells its host before each sleep.
struct Watcher : Host {
  void aboutToSleep(bool) override { onSleep(); }
  std::function<void()> onSleep;
};

// A viewer that is stepped by hand, on a clock that the test sets. It never really sleeps.
class Loop : public Settings {
 protected:
  Loop() {
    setUp(viewer, host, root.get());
    static_cast<Display&>(viewer).realize();
    viewer.setScriptRunning(true);
    host.onSleep = [&] { slept = true, viewer.getEventQueue().wake(); };
  }
  ~Loop() override { krSupport::TimeManager::instance().setAdjustment(0); }

  bool stepSleeps() {
    slept = false;
    viewer.step();
    return slept;
  }
  void becomeIdle() {
    const auto& clock = krSupport::TimeManager::instance();
    for (int i = 0; i < 20 && !viewer.getIdleState(); ++i) {
      clock.setAdjustment(clock.getAdjustment() + 2);
      viewer.step();
    }
    ASSERT_TRUE(viewer.getIdleState());
  }

  const Ref<krScene::Group> root = krScene::test::groupOf({square(u"1 0 0", 2.03, 2, 4)});
  PerformanceMonitor& monitor = PerformanceMonitor::instance();
  Watcher host;
  Viewer viewer;
  bool slept = false;
};

TEST_F(Loop, RefinesWhileIdleAndThenSleeps) {
  monitor.setAutoMode_EnableAntiAliasOnIdle(true);
  monitor.setAutoMode_IncreaseAntiAliasOnIdle(true);
  const Picture coarse = frameOf(viewer);
  becomeIdle();
  while (viewer.getSWAALevel() < 9) {
    const int level = viewer.getSWAALevel();
    ASSERT_FALSE(stepSleeps());
    ASSERT_EQ(viewer.getSWAALevel(), level + 1);
  }
  EXPECT_TRUE(stepSleeps());
  EXPECT_GT(pictureOf(viewer).countDifferent(coarse), 40);
  EXPECT_EQ(frameOf(viewer).countDifferent(coarse), 0);
  EXPECT_EQ(viewer.getSWAALevel(), 0);
}

TEST_F(Loop, SleepsWhenTheLevelCannotRise) {
  monitor.setAutoMode_EnableAntiAliasOnIdle(true);
  const std::function<void(bool)> reasons[] = {
      [&](bool on) { monitor.setQualityMode(on); }, [&](bool on) { viewer.setEnableRender(!on); },
      [&](bool on) { viewer.enableSynchronizedSwap(on), viewer.enableClientMode(on); }};
  for (const auto& reason : reasons) {
    frameOf(viewer);
    reason(true);
    becomeIdle();
    EXPECT_TRUE(stepSleeps());
    EXPECT_EQ(viewer.getSWAALevel(), 0);
    reason(false);
  }
  monitor.setForceAlwaysDraw(true);
  EXPECT_FALSE(stepSleeps());
}

TEST_F(Loop, SleepsWhenTheTracedPictureIsDone) {
  viewer.setNumActiveViewports(2);
  viewer.setEnableRT(true);
  for (const int i : {0, 1}) {
    viewer.getBrixtelProxy(i)->setRTRefineImageMethod(krQVR::Refinement::kByLevels);
    viewer.getBrixtelProxy(i)->setRTRefineImageLevels(4);
  }
  int steps = 0;
  while (!stepSleeps()) ASSERT_LT(++steps, 1000);
  EXPECT_GE(viewer.getBrixtelProxy(1)->getCurrentRenderLevel(), 4);
}

TEST_F(Loop, InputDropsOnlyTheIdleFrameThatItInterrupts) {
  becomeIdle();
  const auto presentsInAStep = [&] {
    const int before = swapChainOf(viewer)->PresentCount();
    viewer.step();
    return swapChainOf(viewer)->PresentCount() - before;
  };
  static_cast<NativeRenderer*>(viewer.getImplementation())->setSaveViewportCB([&](auto...) {
    krInput::MessageEvent::send("in the middle of a frame", true);
  });
  EXPECT_EQ(presentsInAStep(), 0);
  EXPECT_EQ(presentsInAStep(), 1);

  viewer.enableSynchronizedSwap(true);
  viewer.setActivityStatus(true);
  EXPECT_EQ(presentsInAStep(), 0);
  const int before = swapChainOf(viewer)->PresentCount();
  viewer.syncSwapBuffers();
  viewer.syncSwapBuffers();
  EXPECT_EQ(swapChainOf(viewer)->PresentCount(), before + 1);
}

struct SquareLoader : krSupport::GeometryDataLoader {
  bool loadGeometry(Ref<krSupport::GeometryData> data) override {
    addSquare(*data, 16, 1);
    return true;
  }
  bool loadSpline(Ref<krSupport::SurfaceData>) override { return false; }
};

using SleepingViewer = Settings;

// An idle viewer waits without limit, so each of these would hang if it did not wake it.
TEST_F(SleepingViewer, WakesForInputTimersPagedDataAndTheExit) {
  Watcher host;
  Viewer viewer;
  setUp(viewer, host, square(u"0 1 0", 0, 0, 1).get());
  viewer.setScriptRunning(true);
  static std::counting_semaphore<> sAsleep(0), sTimer(0);
  std::atomic<int> frames = 0;
  host.onSleep = [&] {
    if (viewer.getIdleState() && viewer.getEventQueue().getLastType() == krInput::kNoEvent)
      sAsleep.release();
    krSupport::TimeManager& clock = krSupport::TimeManager::instance();
    clock.setAdjustment(clock.getAdjustment() + 2);
    if (!viewer.getIdleState()) viewer.getEventQueue().wake();
  };
  host.onEvent = [&](krInput::Event& event) {
    frames += event.type == krInput::kTime;
    if (event.name == u"timer")
      krWindow::startTimer(30,
                           [](std::uintptr_t id) { krWindow::stopTimer(id), sTimer.release(); });
  };
  ASSERT_TRUE(viewer.runAsynchronous());
  while (sAsleep.try_acquire_for(frames < 2 ? 60s : 100ms) || !viewer.getIdleState()) continue;
  const int framesAtRest = frames;
  std::this_thread::sleep_for(100ms);
  EXPECT_EQ(frames, framesAtRest);

  krInput::MessageEvent::send("timer", true);
  ASSERT_TRUE(sTimer.try_acquire_for(60s));

  // Only a frame tells a node that its data has come.
  const auto paged = krScene::test::make<krScene::MeshGeometry>();
  std::counting_semaphore<> told(0);
  krScene::test::OnDirty listener([&](krScene::Node*) { told.release(); });
  std::this_thread::sleep_for(100ms);
  {
    const GraphicsLock lock;
    auto& manager = krSupport::GeometryDataManager::instance();
    manager.addGeometryDataLoader(new SquareLoader);
    manager.requestLoad(paged->getGeometryData(), nullptr, false);
    krScene::test::clean(*paged);
    listener.monitorDirty(*paged);
  }
  EXPECT_TRUE(told.try_acquire_for(60s));

  std::this_thread::sleep_for(100ms);
  viewer.setExitRequest(true);
  EXPECT_TRUE(viewer.waitAsynchronous());
  krSupport::GeometryDataManager::destruct();
  krSupport::TimeManager::destruct();
}

// Its function takes longer than its period.
TEST_F(SleepingViewer, DrawsBetweenTheCallsOfASlowTimer) {
  static int sCalls;
  sCalls = 0;
  const std::uintptr_t timer = krWindow::startTimer(10, [](std::uintptr_t id) {
    std::this_thread::sleep_for(12ms);
    if (++sCalls == 100) krWindow::stopTimer(id);
  });
  Host host;
  Viewer viewer;
  setUp(viewer, host, square(u"0 1 0", 0, 0, 1).get());
  host.onEvent = [&](krInput::Event&) { viewer.setExitRequest(sCalls > 0); };
  EXPECT_TRUE(viewer.run());
  krWindow::stopTimer(timer);
  EXPECT_LT(sCalls, 100);
}

TEST_F(Loop, RunsTimersForAHostThatStepsByItself) {
  static int sCalls;
  sCalls = 0;
  const std::uintptr_t timer = krWindow::startTimer(10, [](std::uintptr_t) { ++sCalls; });
  std::this_thread::sleep_for(12ms);
  viewer.step();
  krWindow::stopTimer(timer);
  EXPECT_EQ(sCalls, 1);
}

// What is static here ends after the driver, in which a loop would hang that still drew. The pause
// makes that certain, and the viewer's end would wait for it.
void endWhileDrawing() {
  alarm(60);
  static Host host;
  static Viewer viewer;
  static const struct Pause {
    ~Pause() { std::this_thread::sleep_for(300ms); }
  } pause;
  setUp(viewer, host, square(u"1 0 0", 2, 2, 4).get());
  host.onEvent = [](krInput::Event&) { viewer.setActivityStatus(true); };
  viewer.runAsynchronous();
  std::exit(0);
}

TEST(DrawingViewer, LetsTheProcessEnd) {
  krWindow::useDisplay(false);
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(endWhileDrawing(), testing::ExitedWithCode(0), "");
}

}  // namespace
}  // namespace krViewing::stage
