/*
 * Runs the strategies against invented frame times and checks the levels they settle on. Ten
 * groups go through GlobalReactiveLODStrategy, where the time of each drawn frame depends on the
 * levels just chosen, which closes the control loop. A single group goes through
 * ReactiveLODStrategy in each quality mode. Both use the one PerformanceMonitor of the process, so
 * its mode, quality and frame rate are set anew before each test.
 */
#include "scene/lod/GlobalReactiveLODStrategy.h"
#include "scene/lod/ReactiveLODStrategy.h"
#include "scene/lod/TestLevels.h"
#include "support/application/PerformanceMonitor.h"

namespace krScene {
namespace {

using namespace test;
using krSupport::LODStrategy;
using krSupport::PerformanceMonitor;

// Ten groups of four levels, each farther away than the one before.
struct LodStrategies : testing::Test {
  void SetUp() override {
    monitor.setQualityMode(PerformanceMonitor::kAutomaticQuality);
    monitor.setQualityLevel(0);
    monitor.setMinFPS(20);
    for (int i = 0; i < 10; ++i) {
      groups.push_back(makeLevels(4, krLinear::AffineMatrix(0.1)));
      groups[i]->updateBoundingBox(false);
      strategies.push_back(new GlobalReactiveLODStrategy);
      strategies[i]->setData(groups[i].get());
    }
    strategies[0]->reset();
  }

  int totalLevels() const {
    int total = 0;
    for (const auto& strategy : strategies) total += strategy->getCurrentLevel();
    return total;
  }

  void draw(int frames, double secondsPerLevel) {
    while (frames--) {
      // The order matters: levels are chosen first, the sample then reflects what they cost, and
      // preCalculate runs once that sample is in.
      for (int i = 0; i < 10; ++i) strategies[i]->updateStatistics(1 + i, {});
      monitor.addSample(0.02 + secondsPerLevel * totalLevels());
      LODStrategy::preCalculate(strategies[0].get());
    }
  }

  PerformanceMonitor& monitor = PerformanceMonitor::instance();
  std::vector<Ref<LodGroup>> groups;
  std::vector<Ref<LODStrategy>> strategies;
};

TEST_F(LodStrategies, TheControllerSpendsTheFrameTimeOnTheNearestGroups) {
  draw(100, 0.002);
  // 15 levels fill the frame: 0.02 + 15 * 0.002 = 0.05 s, which is 20 frames per second. At 0.006
  // s per level there is only room for 5.
  EXPECT_NEAR(totalLevels(), 15, 2);
  EXPECT_TRUE(strategies[0]->isFramerateStable());
  EXPECT_GT(groups[0]->getCurrentLevel(), groups[9]->getCurrentLevel());
  draw(100, 0.006);
  EXPECT_NEAR(totalLevels(), 5, 1);
}

TEST_F(LodStrategies, FixedQualityOverridesTheControllerUntilItIsSwitchedOff) {
  groups[9]->setPriority(LodGroup::kPriority2);
  // It allows 0.01 s per frame, but a frame takes 0.02 s even without a single level.
  monitor.setMinFPS(100);  // out of reach
  draw(30, 0);
  EXPECT_EQ(strategies[9]->getCurrentLevel(), -1);
  monitor.setQualityMode(PerformanceMonitor::kFixedQuality);
  monitor.setQualityLevel(50);
  EXPECT_FALSE(strategies[0]->isFramerateStable());
  draw(1, 0);
  // Quality 50 asks each group of four for level 4 * 50 / 100 = 2, and there are ten of them.
  EXPECT_EQ(totalLevels(), 20);
  // The strategy doesn't hold its group, so it has to get through the next frame without one.
  groups[3].reset();
  monitor.setQualityMode(PerformanceMonitor::kAutomaticQuality);
  draw(1, 0);
  // This is what group 9 at -1 and the others at 0 add up to.
  EXPECT_EQ(totalLevels(), -1);
}

TEST_F(LodStrategies, OneGroupAloneFollowsModeAndFrameTime) {
  const Ref<LODStrategy> strategy = new ReactiveLODStrategy;
  strategy->setData(groups[0].get());
  strategy->reset();
  const auto levelAfter = [&](int mode, double frameTime) {
    monitor.setQualityMode(mode);
    // Three samples, as many as the automatic mode averages, push out those of the call before.
    for (int i = 0; i < 3; ++i) monitor.addSample(frameTime);
    strategy->updateStatistics(1000, {});
    return strategy->getCurrentLevel();
  };
  monitor.setQualityLevel(50);
  EXPECT_EQ(levelAfter(PerformanceMonitor::kFullQuality, 1), 3);
  EXPECT_EQ(levelAfter(PerformanceMonitor::kFixedQuality, 1), 2);
  monitor.setQualityLevel(0);
  // The load is 20 * 0.06 = 1.2, within the steady range, so level 2 stays from the fixed mode.
  // One second gives 20, far outside it.
  EXPECT_EQ(levelAfter(PerformanceMonitor::kAutomaticQuality, 0.06), 2);  // near enough
  EXPECT_EQ(levelAfter(PerformanceMonitor::kAutomaticQuality, 1), 0);
  groups[0].reset();
  // Without a group updateStatistics returns before it looks at the mode, so the 0 from the call
  // before remains instead of 3.
  EXPECT_EQ(levelAfter(PerformanceMonitor::kFullQuality, 1), 0);
}

}  // namespace
}  // namespace krScene
