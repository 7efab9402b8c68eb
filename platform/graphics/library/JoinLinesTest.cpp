#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <random>

#include "platform/graphics/library/JoinLines.h"

namespace QVR::Graphics {
namespace {

// Spokes of a wheel in any order. If each looked at all others, this would take minutes.
TEST(JoinLines, GoStraightOnWhereVeryManyMeet) {
  constexpr int kSpokes = 200000;
  std::vector<vec2<float>> rim;
  for (int i = 0; i < kSpokes / 2; ++i) {
    const double angle = 2 * std::numbers::pi * i / kSpokes;
    rim.push_back({float(100 * std::cos(angle)), float(100 * std::sin(angle))});
    rim.push_back(rim.back() * -1.0f);
  }
  std::ranges::shuffle(rim, std::mt19937(1));
  std::vector<vec2<float>> ends;
  for (const vec2<float>& end : rim) {
    ends.insert(ends.end(), {end, {}});
    if (end.x > 0) std::swap(ends.back(), ends.end()[-2]);
  }

  const std::vector<Polyline> strokes = joinLines(ends);
  EXPECT_EQ(strokes.size(), kSpokes / 2);
  for (const Polyline& stroke : strokes) {
    ASSERT_EQ(stroke.size(), 3);
    EXPECT_EQ(stroke.front(), stroke.back() * -1.0f);
  }
}

}  // namespace
}  // namespace QVR::Graphics
