/*
 * Checks animated values, chains and boxes, and interval timers. Where elapsed time matters to a
 * value, a TestClock is moved by hand with Advance, so the expected numbers can be exact. The
 * interval timers run on real time instead, and their test runs the thread's timers itself until
 * the callbacks have come.
 */
#include <gtest/gtest.h>

#include <thread>

#include "krWindow/Window.h"
#include "viewing/orbitor/camera/ApplicationParameters.h"
#include "viewing/orbitor/testing/TestClock.h"
#include "viewing/orbitor/timing/ChangingInTimeBox2.h"
#include "viewing/orbitor/timing/IntervalTimer.h"

namespace Orbitor {
namespace {

constexpr auto kLinear = ChangingInTimeValue::Linear;

TEST(ChangingInTimeValue, FollowsTheClock) {
  TestClock clock;
  ChangingInTimeValue eased(0, 10, 2, ChangingInTimeValue::Ease);
  EXPECT_EQ(eased.GetValue(), 10);
  eased.Start();
  ApplicationParameters parameters;
  parameters.ChangeFlyMoveMultiplierInTime(1, 3, 2);
  clock.Advance(0.5);
  // A quarter of the way, easing gives 10 * (1 - cos(pi / 4)) / 2 = 1.4645, and the linear
  // multiplier 1 + 2 * 0.25 = 1.5.
  EXPECT_NEAR(eased.GetValue(), 1.4645, 1e-4);
  EXPECT_EQ(parameters.GetFlyMoveMultiplier(), 1.5);
  ChangingInTimeValue shifted = eased * 2 + 3;
  clock.Advance(0.5);
  EXPECT_EQ(shifted.GetValue(), 13);
  EXPECT_TRUE(eased > 4.9 && eased <= 5);
  clock.Advance(1.5);
  // The duration is over, but the value counts as changing until a read has delivered its end.
  EXPECT_TRUE(eased.IsChangingInTime());
  EXPECT_EQ(eased.GetValue(), 10);
  EXPECT_FALSE(eased.IsChangingInTime());
}

TEST(ChangingInTimeValueChain, EachSegmentStartsWithTheReadThatReachesIt) {
  TestClock clock;
  ChangingInTimeValueChain chain;
  chain.Add({0, 1, 1, kLinear});
  chain.Add({1, 0, 1, kLinear});
  chain.Start();
  // The first read starts segment one at 0; the next gives 0.75 and the third, 1.5 s in, its end
  // 1. The fourth starts segment two at 1, which then gives 0.25 and 0.
  for (double expected : {0.0, 0.75, 1.0, 1.0, 0.25, 0.0}) {
    EXPECT_TRUE(chain.IsChangingInTime());
    clock.Advance(0.75);
    EXPECT_EQ(chain.GetValue(), expected);
  }
  EXPECT_FALSE(chain.IsChangingInTime());
}

TEST(ChangingInTimeValueChain, AConstantDoesNotPlayAPendingStart) {
  ChangingInTimeValueChain chain;
  chain.Add({0, 1, 100, kLinear});
  chain.Start();
  chain = 5;
  EXPECT_EQ(chain.GetValue(), 5);
  EXPECT_FALSE(chain.IsChangingInTime());
}

TEST(ChangingInTimeBox2, Grows) {
  TestClock clock;
  ChangingInTimeBox2 box;
  box.center = {10, 20};
  box.halfSize.x.Add({0, 4, 1, kLinear});
  box.halfSize.x.Start();
  box.halfSize.y = 1;
  // This read starts the pending animation, so x is 2 half a second later and the box ends at 12,
  // which counts as outside.
  EXPECT_EQ(Box2(box).halfSize, Vector2(0, 1));
  clock.Advance(0.5);
  EXPECT_EQ(Vector2(box.Min()), Vector2(8, 19));
  EXPECT_TRUE(box.IsPointInside({11.5, 20}));
  EXPECT_FALSE(box.IsPointInside({12, 20}));
}

struct CountingTimer : IntervalTimer {
  void OnTimer() override {
    ++calls;
    ranInside = IsRunning();
  }
  int calls = 0;
  bool ranInside = false;
};

TEST(IntervalTimer, FiresFromTheTimersOfItsThread) {
  CountingTimer once, repeating;
  ASSERT_TRUE(once.Start(1000, true));
  ASSERT_TRUE(once.Start(0.01, false));
  ASSERT_TRUE(repeating.Start(0.01, true));
  // The temporary is destroyed with this statement, before the loop runs any timer.
  CountingTimer().Start(0, true);
  while (repeating.calls < 3 || once.calls == 0)
    if (!krWindow::runTimer()) std::this_thread::sleep_for(std::chrono::milliseconds(2));
  EXPECT_EQ(once.calls, 1);
  EXPECT_FALSE(once.ranInside);
  EXPECT_TRUE(repeating.ranInside);
  repeating.Stop();
  EXPECT_LT(krWindow::untilTimer(), 0);
}

}  // namespace
}  // namespace Orbitor
