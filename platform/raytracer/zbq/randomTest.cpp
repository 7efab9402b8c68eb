/*
 * Checks the random numbers for even filling and independence, and the noise functions for
 * smoothness, range and behaviour at extreme input. The inputs are fixed, so a run gives the same
 * result each time.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <set>

#include "zbq/noise.h"
#include "zbq/random.h"

namespace zbq {
namespace {

// However a square is cut into 64 equal rectangles along powers of two, the first 64 passes put
// one point into each.
TEST(Random, EachDrawFillsTheSquareEvenly) {
  for (int draw = 0; draw < 5; ++draw)
    for (int columns = 1; columns <= 64; columns *= 2) {
      // 64 points make 64 different cells only if no two share one. With 4 columns there are 16
      // rows.
      std::set<std::pair<int, int>> cells;
      for (int pass = 0; pass < 64; ++pass) {
        Random random(3, 7, pass);
        // next() uses up a whole draw, so the point below is number `draw`, counted from 0.
        for (int i = 0; i < draw; ++i) random.next();
        const Vec2f p = random.next2D();
        ASSERT_TRUE(p.x >= 0 && p.x < 1 && p.y >= 0 && p.y < 1);
        cells.insert({int(p.x * columns), int(p.y * (64 / columns))});
      }
      EXPECT_EQ(cells.size(), 64) << "draw " << draw << ", " << columns << " columns";
    }
}

TEST(Random, NeighboursAndDrawsAreUnrelated) {
  // Unrelated numbers centred on 0 have products that average near 0. The limit below is almost
  // five standard errors of 0.00083.
  double pixels = 0, draws = 0;
  constexpr int kCount = 10000;
  for (int i = 0; i < kCount; ++i) {
    Random a(i, 5, 0), b(i + 1, 5, 0);
    const float x = a.next() - 0.5f;
    pixels += x * (b.next() - 0.5f);
    draws += x * (a.next() - 0.5f);
  }
  // The standard error is 1 / 12 / sqrt(10000).
  EXPECT_LT(std::abs(pixels / kCount), 0.004);
  EXPECT_LT(std::abs(draws / kCount), 0.004);
}

template <class Noise>
void checkNoise(const Noise& noise, float low, float high) {
  float least = high, most = low, last = noise(0);
  for (int i = 1; i < 20000; ++i) {
    const float value = noise(i * 0.01f);
    // A limit of 0.06 for a step of 0.01 allows a slope of 6.
    ASSERT_LT(std::abs(value - last), 0.06f) << i;  // smooth
    last = value;
    least = min(least, value);
    most = max(most, value);
  }
  EXPECT_GE(least, low);
  EXPECT_LE(most, high);
  // A function that stays nearly constant would pass the checks above.
  EXPECT_GT(most - least, 0.5f * (high - low));
  // With 3e38 the sum of the coordinates overflows in some of these functions, which then give 0.
  for (float x : {3e38f, 1e9f, std::numeric_limits<float>::infinity()})
    EXPECT_TRUE(noise(x) >= low && noise(x) <= high);
}

TEST(Noise, SmoothAndWithinItsRange) {
  checkNoise([](float x) { return gradientNoise(Vec2f(x, 0.3f * x)); }, -1, 1);
  checkNoise([](float x) { return gradientNoise(Vec3f(x, 0.3f * x, 0.7f)); }, -1, 1);
  checkNoise([](float x) { return gradientNoise(Vec4f(x, 0.3f * x, 0.7f, 0.2f * x)); }, -1, 1);
  checkNoise([](float x) { return valueNoise(x); }, 0, 1);
  checkNoise([](float x) { return valueNoise(Vec2f(0.5f * x, x)); }, 0, 1);
}

TEST(Noise, CellsHaveTheirOwnValues) {
  std::set<float> values;
  for (int x = -5; x < 5; ++x)
    for (int y = -5; y < 5; ++y) values.insert(cellValue(Vec3f(x, y, 0)));
  // Leaves room for one chance coincidence among the 100 cells.
  EXPECT_GT(values.size(), 98);
  EXPECT_EQ(cellValue({-0.f, 1, 0}), cellValue({0, 1, -0.f}));
  const Vec3f v = cellVector({1, 2, 3});
  EXPECT_TRUE(v.x != v.y && v.y != v.z && maxComponent(abs(v)) <= 1);
}

}  // namespace
}  // namespace zbq
