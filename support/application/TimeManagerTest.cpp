/*
 * Checks both time modes, and the advance of objects that are copied or destroy one another. The
 * distributor outlives each test with its last time, so the TimeDriven tests begin with a forced
 * advance.
 */
#include <gtest/gtest.h>

#include "support/application/TimeDriven.h"
#include "support/application/TimeManager.h"

namespace krSupport {
namespace {

TEST(TimeManager, FollowsTheClockOrFixedSteps) {
  TimeManager::destruct();
  TimeManager& time = TimeManager::instance();
  // Has no effect in real time.
  time.start(10, 0.5);
  time.setFrameTime(1.5);
  time.setFrameTime(2.25);
  EXPECT_EQ(time.getFrameStep(), 0.75);
  time.setAdjustment(1e6);
  EXPECT_GE(time.getCurrentTime(), 1e6);

  time.setTimeMode(TimeManager::kFixedStep);
  EXPECT_EQ(time.getAdjustment() + time.getCurrentTime(), 0);
  time.start(10, 0.5);
  for (int frame = 0; frame < 3; ++frame) time.setFrameTime(99);
  EXPECT_EQ(time.getFrameTime(), 11.5);
  EXPECT_EQ(time.getCurrentTime(), 11.5);
  EXPECT_EQ(time.getFrameStep(), 0.5);
  TimeManager::destruct();
}

struct Mover : TimeDriven {
  // Leaves before `times` is destroyed, so no advance can reach a half-destroyed object.
  ~Mover() override { leaveDistributor(); }
  void advanceToTime(double time) override {
    times.push_back(time);
    if (victim) victim->reset();
  }
  std::vector<double> times;
  std::unique_ptr<Mover>* victim = nullptr;
};

TEST(TimeDriven, GoesBackOnlyByForce) {
  Mover first;
  TimeDriven::advanceAllToTime(5, true);
  Mover copy = first;
  TimeDriven::advanceAllToTime(5, false);
  TimeDriven::advanceAllToTime(4, true);
  TimeDriven::advanceAllToTime(4.5, false);
  EXPECT_EQ(first.times, (std::vector<double>{5, 4, 4.5}));
  // The copy took over the 5 along with the vector, and got the later times itself.
  EXPECT_EQ(copy.times, first.times);
  TimeDriven::advanceAllToTime(0, true);
}

TEST(TimeDriven, ObjectsMayDestroyEachOtherMeanwhile) {
  auto a = std::make_unique<Mover>(), b = std::make_unique<Mover>();
  a->victim = &b;
  b->victim = &a;
  TimeDriven::advanceAllToTime(0, true);
  // Whichever is advanced first destroys the other, which must then be skipped. The set's order is
  // open, so either may remain.
  EXPECT_NE(bool(a), bool(b));
}

}  // namespace
}  // namespace krSupport
