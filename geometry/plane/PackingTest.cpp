/*
 * Checks both forms of packing: the one that keeps sizes and reports failure, and the one that
 * scales until everything fits. Exact places are compared for a few simple items; larger sets are
 * checked by expectApart for overlap and for staying inside the square, and by their total area
 * for how well it is filled.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "geometry/plane/Packing.h"

namespace krGeom {
namespace {

using krLinear::Point2;
using krLinear::Range2d;
using Items = kr::vector<Range2d>;

// Starts at (5, 5), outside the unit square, so an item that was not moved can be told from a
// placed one.
Range2d item(double w, double h) { return {Point2(5, 5), Point2(5 + w, 5 + h)}; }

void expectApart(const Items& items) {
  for (int i = 0; i < items.size(); ++i) {
    EXPECT_TRUE(Range2d::unitSquare.contains(items[i], 1e-9));
    for (int k = 0; k < i; ++k) {
      const Range2d &a = items[i], &b = items[k];
      // Two boxes are apart if they are separated along at least one axis; touching is allowed.
      EXPECT_TRUE(a.max.x <= b.min.x + 1e-9 || b.max.x <= a.min.x + 1e-9 ||
                  a.max.y <= b.min.y + 1e-9 || b.max.y <= a.min.y + 1e-9);
    }
  }
}

TEST(Packing, AtTheirSize) {
  Items halves{item(.5, 1), item(.5, 1)};
  EXPECT_TRUE(pack(halves));
  EXPECT_EQ(halves[1], Range2d(Point2(.5, 0), Point2(1, 1)));
  Items tooLong{item(.1, .1), item(.1, 1.5)}, tooMany{item(.6, .6), item(.6, .6)};
  EXPECT_FALSE(pack(tooLong));
  // The last item is too long, which is noticed before the first is placed.
  EXPECT_EQ(tooLong[0], item(.1, .1));
  EXPECT_FALSE(pack(tooMany));
  EXPECT_EQ(tooMany[0].min, Point2(0, 0));
  Items inverted{item(-INFINITY, .1)};
  EXPECT_FALSE(pack(inverted));
}

TEST(Packing, ShrinksUntilAllFit) {
  Items squares(4, item(1, 1));
  pack(squares, 1);
  // One step brings the sides to 0.499, and two of them reach 0.998. Scaling by 1.002 is below the
  // threshold of 1.01 and is left out.
  EXPECT_NEAR(squares[0].size().x, 0.499, 1e-6);
  expectApart(squares);

  std::mt19937 random(1);
  std::uniform_real_distribution<double> side(0.1, 3);
  Items many;
  for (int i = 0; i < 300; ++i) many.append(item(side(random), side(random)));
  const Items before = many;
  pack(many, 20);
  expectApart(many);
  double covered = 0;
  // The factor of the first width must hold for the other items' heights too.
  const double scale = many[0].size().x / before[0].size().x;
  for (int i = 0; i < 300; ++i) {
    EXPECT_NEAR(many[i].size().y, before[i].size().y * scale, 1e-9);
    covered += many[i].area();
  }
  EXPECT_GT(covered, 0.7);
}

// Also those of a product in metres.
TEST(Packing, SmallItemsFillTheSquare) {
  for (const double size : {0.01, 1e-6}) {
    Items squares(100, item(size, size));
    pack(squares, 20);
    expectApart(squares);
    EXPECT_GT(100 * squares[0].area(), 0.9);
  }
}

TEST(Packing, ItemsWithoutSize) {
  Items odd{item(1, 1), item(INFINITY, 1), Range2d(), item(0, 0), item(1, NAN), item(.5, .5)};
  // The cap on the factor keeps this from standing still: sides 1 and 0.5 need to shrink to two
  // thirds, about 4,000 attempts.
  pack(odd, 2000000000);
  EXPECT_TRUE(std::isinf(odd[1].max.x));
  EXPECT_TRUE(odd[2].isUnbounded());
  EXPECT_TRUE(std::isnan(odd[4].max.y));
  expectApart({odd[0], odd[3], odd[5]});
  Items points(3, item(0, 0)), same(2, item(1, 1)), none;
  pack(points, 1);
  EXPECT_EQ(points[2], item(0, 0));
  pack(same, 0);
  pack(same, -1);
  EXPECT_EQ(same[1], item(1, 1));
  pack(none, 1);
  EXPECT_TRUE(pack(none));
}

}  // namespace
}  // namespace krGeom
