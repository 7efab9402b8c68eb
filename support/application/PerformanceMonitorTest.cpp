#include <gtest/gtest.h>

#include "support/application/PerformanceMonitor.h"

namespace krSupport {
namespace {

TEST(PerformanceMonitor, AveragesTheNewestFrames) {
  PerformanceMonitor monitor(3);
  EXPECT_EQ(monitor.getLastFrameTime(), 0);
  for (const double seconds : {100, 6, 2, 1}) monitor.addSample(seconds);
  EXPECT_EQ(monitor.getLastFrameTime(), 1);
  EXPECT_EQ(monitor.getAverageFrameTime(1000), 3);
  EXPECT_EQ(monitor.getAverageFrameTime(-1), 0);
}

TEST(PerformanceMonitor, AnnouncesOnlyRealChangesOfQuality) {
  static std::vector<int> modes;
  modes.clear();
  krRTB::SignalClient client;
  PerformanceMonitor::sigQualityModeChanged.addCallback(
      new krRTB::FunctionArgGlobal<int>([](int mode) { modes.push_back(mode); }), client);
  PerformanceMonitor monitor;
  monitor.setQualityMode(0);
  monitor.setQualityLevel(-5);
  monitor.setMinFPS(250);
  monitor.setMinFPS(100);
  monitor.setQualityMode(2);
  monitor.setQualityLevel(7);
  EXPECT_EQ(modes, (std::vector{0, 2, 2}));
}

}  // namespace
}  // namespace krSupport
