/*
 * Checks the convex hull and the smallest rectangle around points. Small sets with known answers
 * pin down the order and the choice of indices, while random sets are tested for the properties
 * that define the result: a hull turns left at its corners and has no point outside, and no turned
 * box is smaller than the rectangle. The hull tests rely on krGeomOrient2d for the side on which a
 * point lies, the rectangle tests go through boundOf and expectCorners.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cfloat>
#include <cmath>
#include <random>

#include "geometry/plane/ConvexHull.h"
#include "geometry/plane/predicates.h"

namespace krGeom {
namespace {

using krLinear::Point2;
using Points = kr::vector<Point2>;

TEST(ConvexHull, SmallSets) {
  const struct {
    const char* name;
    Points points;
    std::vector<int> hull;
  } cases[] = {
      {"nothing", {}, {}},
      {"two", {{1, 1}, {0, 0}}, {0, 1}},
      {"collinear", {{1, 1}, {0, 0}, {3, 3}, {2, 2}}, {1, 2}},
      {"one point thrice", {{1, 1}, {1, 1}, {1, 1}}, {0, 2}},
      {"square with midpoints and doubles",
       {{1, 0}, {2, 0}, {0, 0}, {0, 1}, {0, 2}, {1, 2}, {2, 2}, {2, 1}, {1, 1}, {2, 0}},
       {1, 6, 4, 2}},
  };
  for (const auto& c : cases) {
    kr::vector<int> hull;
    EXPECT_TRUE(convexHull2d(c.points, hull)) << c.name;
    EXPECT_THAT(hull, testing::ElementsAreArray(c.hull)) << c.name;
  }
}

// Nearly collinear points, whose order around the pivot plain doubles cannot tell.
TEST(ConvexHull, HoldsAllPointsAndTurnsLeft) {
  std::mt19937 random(1);
  for (int i = 0; i < 300; ++i) {
    Points points;
    for (int k = 0; k < 60; ++k) {
      // Doubles from 0.5 to 1 are 2^-53 apart, so x takes one of 16 neighbouring values and y lies
      // 0 to 2 such steps above it. Odd rounds use these points, which also repeat; even rounds
      // scatter theirs over a square.
      const double x = 0.5 + double(random() % 16) * 0x1p-53;
      points.append(i % 2 ? Point2(x, x + double(random() % 3) * 0x1p-53)
                          : Point2(std::sin(random()), std::cos(random())));
    }
    Points hull;
    ASSERT_TRUE(convexHull2d(points, hull));
    // A hull of two points has no third corner to turn towards and is passed over.
    for (int k = 0; k < hull.size() && hull.size() > 2; ++k) {
      const Point2 &a = hull[k], &b = hull[(k + 1) % hull.size()];
      // Strictly positive, so a corner in the middle of a straight edge fails, whereas other
      // points may lie on the edge and give 0.
      EXPECT_GT(krGeomOrient2d(&a.x, &b.x, &hull[(k + 2) % hull.size()].x), 0);
      for (const Point2& p : points) EXPECT_GE(krGeomOrient2d(&a.x, &b.x, &p.x), 0);
    }
  }
}

// Puts the points into a single polyline, checks the ratio here and leaves the corners to the
// caller.
Rect2 boundOf(const Points& points, double margin, float expectedRatio) {
  Polyline2d line;
  for (const Point2& p : points) line.appendVertex(p);
  Rect2 rectangle;
  float ratio;
  minAreaBound(kr::vector<const Polyline2d*>{&line}, margin, rectangle, ratio);
  EXPECT_FLOAT_EQ(ratio, expectedRatio);
  return rectangle;
}

void expectCorners(const Rect2& rectangle, const std::vector<Point2>& corners) {
  for (int i = 0; i < 4; ++i) {
    EXPECT_NEAR(rectangle.corners[i].x, corners[i].x, 1e-12) << i;
    EXPECT_NEAR(rectangle.corners[i].y, corners[i].y, 1e-12) << i;
  }
}

TEST(MinAreaBound, Shapes) {
  expectCorners(boundOf({{0, 0}, {2, 0}, {2, 1}, {0, 1}}, 0, 1), {{0, 0}, {2, 0}, {0, 1}, {2, 1}});
  // A single point has no extent, so the margin alone makes a square of side 2 around it.
  expectCorners(boundOf({{3, 4}}, 1, 1), {{2, 3}, {4, 3}, {2, 5}, {4, 5}});
  // Corners 0 and 1 follow the segment: its length of 4 grows to 6 and its width of 0 to 2. The
  // smallest area before growing is 0, hence the largest float as ratio.
  expectCorners(boundOf({{0, 0}, {0, 4}}, 1, FLT_MAX), {{1, -1}, {1, 5}, {-1, -1}, {-1, 5}});
  // A square turned by 45 degrees is set upright; a rectangle stays as it lies.
  const double r = std::sqrt(0.5);
  expectCorners(boundOf({{1, 0}, {0, 1}, {-1, 0}, {0, -1}}, 0, 1),
                {{-r, -r}, {r, -r}, {-r, r}, {r, r}});
  // The margin of sqrt(0.5) moves a corner by half a unit in x and y for each of the two side
  // directions: (0, 0) goes by (-0.5, -0.5) and (0.5, -0.5) to (0, -1).
  expectCorners(boundOf({{0, 0}, {3, 3}, {2, 4}, {-1, 1}}, r, 1),
                {{0, -1}, {4, 3}, {-2, 1}, {2, 5}});
  Rect2 untouched{{{7, 7}, {7, 7}, {7, 7}, {7, 7}}};
  float ratio;
  minAreaBound(kr::vector<const Polyline*>(), 1, untouched, ratio);
  EXPECT_EQ(ratio, 0);
  EXPECT_EQ(untouched.corners[0], Point2(7, 7));
}

// No direction gives a smaller one than that found.
TEST(MinAreaBound, IsSmallest) {
  std::mt19937 random(1);
  std::uniform_real_distribution<double> number(-1, 1);
  for (int i = 0; i < 100; ++i) {
    kr::vector<Polyline::vertex> vertices(12);
    // The random z must have no influence, as the boxes below are made from x and y alone.
    for (auto& v : vertices) v.point = {number(random) * 2, number(random), number(random)};
    const Polyline line(vertices.size(), vertices.data());
    Rect2 rectangle;
    float ratio;
    minAreaBound(kr::vector<const Polyline*>{&line}, 0, rectangle, ratio);
    const auto& [a, b, c, d] = rectangle.corners;
    // Corners 1 and 2 are both neighbours of corner 0, so the cross product of these two sides is
    // the area, positive for counterclockwise corners.
    const double area = cross(b - a, c - a);
    EXPECT_GE(ratio, 1);
    // A quarter turn only swaps the sides of a box, so 90 steps of one degree cover the
    // directions.
    for (int degrees = 0; degrees < 90; ++degrees) {
      const double s = std::sin(degrees * 0.0174533), t = std::cos(degrees * 0.0174533);
      krLinear::Range2d box;
      for (const auto& v : vertices) {
        const Point2 turned(t * v.point.x + s * v.point.y, t * v.point.y - s * v.point.x);
        if (box.isUnbounded()) box.set(turned);
        box.include(turned);
      }
      EXPECT_GE(box.area(), area * (1 - 1e-9));
    }
  }
}

}  // namespace
}  // namespace krGeom
