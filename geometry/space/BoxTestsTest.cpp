/*
 * Checks how boxes lie to triangles, segments, planes, spheres, points and frustums, mostly
 * against one unit box. Cases worked out by hand sit right at the limits, where touching still has
 * to count. Random triangles are compared with a slow search over points of their own, which needs
 * no separating axes. A last group covers coordinates so large that floats become coarse, and
 * frustums built by a small local function.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "geometry/space/BoxTests.h"

namespace krGeom {
namespace {

using krLinear::Normal;
using krLinear::Plane;
using krLinear::Point;
using krLinear::PointFlt;

const BoundingBox kUnit(Point(0, 0, 0), Point(1, 1, 1));

TEST(BoxTests, TrianglesAndSegmentsThatJustTouchOrMiss) {
  // The numbers leave one kind of axis to decide. In the second case the long edge lies on x + y =
  // 3 while the box reaches only 2, yet their extents overlap on all axes. In the fourth the
  // triangle lies on x + y + z = 4 and the box reaches 3.
  const struct {
    const char* name;
    PointFlt a, b, c;
    bool triangle, segment;  // a to b
  } cases[] = {
      {"touches a face", {1, 0, 0}, {1, 1, 0}, {2, 0, 1}, true, true},
      {"only a product of edges separates", {3, 0, .5f}, {0, 3, .5f}, {3, 3, .5f}, false, false},
      {"around the box, without an edge in it",
       {-9, -9, .5f},
       {9, -9, .5f},
       {0, 9, .5f},
       true,
       false},
      {"only the normal separates",
       {2.2f, .9f, .9f},
       {.9f, 2.2f, .9f},
       {.9f, .9f, 2.2f},
       false,
       false},
      {"inside", {.1f, .1f, .1f}, {.2f, .1f, .1f}, {.1f, .2f, .3f}, true, true},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(intersects(kUnit, &c.a.x, &c.b.x, &c.c.x), c.triangle) << c.name;
    EXPECT_EQ(intersects(kUnit, &c.a.x, &c.b.x), c.segment) << c.name;
  }
}

// A triangle that holds a point of the box meets it, and one that keeps away from it by a margin
// does not, whatever the rounding.
TEST(BoxTests, RandomTrianglesAgainstTheirOwnPoints) {
  std::mt19937 random(1);
  std::uniform_real_distribution<float> number(-2, 3);
  int met = 0, missed = 0;
  for (int i = 0; i < 3000; ++i) {
    PointFlt p[3];
    for (PointFlt& q : p) q = {number(random), number(random), number(random)};
    double nearest = HUGE_VAL;
    // Steps of a fortieth along two edges. No edge is longer than 5 * sqrt(3), about 8.66, so
    // neighbouring samples are at most .22 apart.
    for (int a = 0; a <= 40; ++a) {
      for (int b = 0; a + b <= 40; ++b) {
        const PointFlt q = p[0] + (p[1] - p[0]) * (a / 40.f) + (p[2] - p[0]) * (b / 40.f);
        nearest = std::min(nearest, kUnit.distance(q));
      }
    }
    // A sample in the box demands a hit and a nearest distance of .25 or more demands a miss. In
    // between, either answer passes, as the triangle may enter the box between samples.
    const bool result = intersects(kUnit, &p[0].x, &p[1].x, &p[2].x);
    // The samples lie less than this apart.
    EXPECT_TRUE(nearest == 0 ? result : nearest < .25 || !result) << i;
    (result ? met : missed) += 1;
  }
  // Both answers must be frequent, or the loop would have tested little.
  EXPECT_GT(met, 500);
  EXPECT_GT(missed, 500);
}

TEST(BoxTests, Planes) {
  // Along x + y the box covers 0 to 2, so planes at -.1 and 2.1 miss it and the one at 2 touches.
  const Normal n(1, 1, 0);
  EXPECT_EQ(intersects(kUnit, Plane(Point(.5, .5, .5), n)), 0);
  EXPECT_EQ(intersects(kUnit, Plane(Point(-.1, 0, 0), n)), 1);
  EXPECT_EQ(intersects(kUnit, Plane(Point(1.1, 1, 0), n)), -1);
  EXPECT_EQ(intersects(kUnit, Plane(Point(1, 1, 0), n)), 0);
}

TEST(BoxTests, SpheresAndPoints) {
  EXPECT_TRUE(intersects(kUnit, Sphere(Point(3, .5, .5), 2)));
  // The corner is sqrt(2), about 1.414, away, although the sphere's extents overlap the box on
  // each axis.
  EXPECT_FALSE(intersects(kUnit, Sphere(Point(2, 2, .5), 1.4)));
  EXPECT_TRUE(contains(kUnit, PointFlt(1, .5f, 0)));
  EXPECT_FALSE(contains(kUnit, PointFlt(1.01f, .5f, 0)));
}

// Floats lie 0.008 apart there. Only the box may be as rough as that.
TEST(BoxTests, FarFromTheOrigin) {
  // Rounded to float, the sphere centres .0045 and .0035 past the box would move to .0078 and 0,
  // and both answers would flip.
  const float x = 100000, next = std::nextafter(x, HUGE_VALF);
  const BoundingBox box(Point(x, 0, 0), Point(next, 1, 1));
  EXPECT_TRUE(intersects(box, Sphere(Point(next + .0045, .5, .5), .005)));
  EXPECT_FALSE(intersects(box, Sphere(Point(next + .0035, .5, .5), .003)));
  EXPECT_EQ(intersects(box, Plane(Point(x + .007, 0, 0), Normal::xAxis)), 0);
  EXPECT_EQ(intersects(box, Plane(Point(x + .009, 0, 0), Normal::xAxis)), -1);
}

TEST(BoxTests, Frustums) {
  // The corners run around the near end at z = -5 and then the far end at 5, which is twice as
  // wide. For x = 2.8 and size 2 the left side goes from 1.8 to .8 and is still at 1.2 where z =
  // 1.
  const auto frustum = [](double x, double size) {
    Point corners[8];
    for (int i = 0; i < 8; ++i) {
      const double half = i < 4 ? size / 2 : size;
      corners[i] = {x + ((i + 1) & 2 ? half : -half), i & 2 ? half : -half, i < 4 ? -5. : 5.};
    }
    return Frustum(corners);
  };
  EXPECT_TRUE(intersects(kUnit, frustum(0, 1)));
  EXPECT_TRUE(intersects(BoundingBox(PointFlt(), 100), frustum(0, 1)));
  EXPECT_TRUE(intersects(kUnit, frustum(0, 100)));
  EXPECT_FALSE(intersects(kUnit, frustum(3, 1)));
  // Corners on both sides of x = 1, but a side plane between.
  EXPECT_FALSE(intersects(kUnit, frustum(2.8, 2)));
  EXPECT_TRUE(contains(frustum(0, 1), Point(0, 0, 5)));
  // At z = 0 the half width is .75, so .9 is outside, though the far end reaches 1.
  EXPECT_FALSE(contains(frustum(0, 1), Point(.9, 0, 0)));
}

}  // namespace
}  // namespace krGeom
