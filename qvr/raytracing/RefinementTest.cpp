#include <gtest/gtest.h>

#include "qvr/raytracing/Refinement.h"

namespace krQVR {
namespace {

using namespace std::chrono_literals;

TEST(Refinement, ByLevels) {
  Refinement refinement;
  refinement.method = Refinement::kByLevels;
  EXPECT_EQ(refinement.progress(2), -1);
  EXPECT_FALSE(refinement.targetLevel());
  refinement.levels = 4;
  EXPECT_TRUE(refinement.isBelowLimit(3.9f));
  EXPECT_FALSE(refinement.isBelowLimit(4));
  EXPECT_FLOAT_EQ(refinement.progress(2), 1 / 3.0f);
  EXPECT_EQ(refinement.progress(9), 1);
}

TEST(Refinement, CountsOnlyTheTimeSpentOnThisPicture) {
  Refinement refinement;
  refinement.method = Refinement::kByMinutes;
  EXPECT_EQ(refinement.progress(2), -1);
  refinement.minutes = 2;
  refinement.noteLevel(5);
  for (const auto now : {1000s, 1060s}) refinement.runClock(now);
  EXPECT_EQ(refinement.progress(5), 0.5);
  refinement.stopClock();
  for (const auto now : {5000s, 5059s}) refinement.runClock(now);
  EXPECT_TRUE(refinement.isBelowLimit(5));
  refinement.runClock(5060s);
  EXPECT_FALSE(refinement.isBelowLimit(5));

  refinement.noteLevel(1);
  refinement.runClock(9000s);
  EXPECT_EQ(refinement.seconds(), 0);
}

}  // namespace
}  // namespace krQVR
