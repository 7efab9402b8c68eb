/*
 * Checks the point tests for polygons and triangles against answers worked out by hand. The tables
 * favour the borderline cases: points on edges, level with corners or just within a tolerance, and
 * triangles without area.
 */
#include <gtest/gtest.h>

#include "geometry/plane/PointInPolygon.h"
#include "geometry/plane/PointInTriangle.h"

namespace krGeom {
namespace {

using krLinear::Point;
using krLinear::Point2;
using krLinear::Point2Flt;

TEST(PointInPolygon, EvenOdd) {
  const float square[][2] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}, {0, 0}};
  // A ray through a corner must not change the parity wrongly. An end level with p counts as below
  // it, so the ray through the top corner crosses no edge and the one through the bottom corner
  // crosses two.
  const float rhombus[][2] = {{0, -1}, {1, 0}, {0, 1}, {-1, 0}, {0, -1}};
  const struct {
    const char* name;
    const float (*polygon)[2];
    float p[2];
    bool inside;
  } cases[] = {
      {"middle", square, {.5f, .5f}, true},
      {"left edge", square, {0, .5f}, false},
      {"right edge", square, {1, .5f}, true},
      {"lower edge", square, {.5f, 0}, true},
      {"middle, level with corners", rhombus, {0, 0}, true},
      {"left, level with the top corner", rhombus, {-1, 1}, false},
      {"left, level with the bottom corner", rhombus, {-1, -1}, false},
      {"left, level with the side corners", rhombus, {-2, 0}, false},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(pointPolygonIntersect2D(c.p, c.polygon, 4), c.inside) << c.name;
  }
  // The point lies on the first edge, so only the check for fewer than three edges makes this
  // false.
  EXPECT_FALSE(pointPolygonIntersect2D(square[1], square, 2));
}

TEST(PointInPolygon, WithinATolerance) {
  const Polyline2d::vertex corners[] = {{{0, 0}}, {{1, 0}}, {{1, 1}}, {{0, 1}}};
  // The point (0, .25) lies on the edge from (0, 1) to (0, 0), which exists only once the outline
  // is closed.
  const Polyline2d open(4, corners);
  const struct {
    Point2 p;
    pointPolygonRelation relation;
  } cases[] = {
      {{.5, .5}, kInsidePolygon},         {{2, .5}, kOutsidePolygon},
      {{1, .5}, kOnPolygonBoundary},      {{.5, 0}, kOnPolygonBoundary},
      {{0, .25}, kOnPolygonBoundary},     {{1.0005, 1.0005}, kOnPolygonBoundary},
      {{1.002, 1.0005}, kOutsidePolygon},
  };
  for (const auto& c : cases) {
    pointPolygonRelation relation;
    intersectPointWithPolygon(c.p, open, relation, 1e-3);
    EXPECT_EQ(relation, c.relation) << c.p.x << " " << c.p.y;
  }
  EXPECT_TRUE(isPointOnEdge({0, 0}, {2, 0}, {2.0005, 0}, 1e-3));
  EXPECT_TRUE(isPointOnEdge({1, 1}, {1, 1}, {1, 1.0005}, 1e-3));
  EXPECT_FALSE(isPointOnEdge({1, 1}, {1, 1}, {1, 1.002}, 1e-3));
}

TEST(PointInTriangle, Weights) {
  // Twice the area is 8. For (1, 1) the cross products are 2 for b and 4 for c, hence the weights
  // .25 and .5.
  const Point2Flt a(0, 0), b(4, 0), c(0, 2);
  const struct {
    Point2Flt p;
    bool inside;
    float wb, wc;
  } cases[] = {
      {{1, 1}, true, .25f, .5f}, {{2, 0}, true, .5f, 0},     {{0, 2}, true, 0, 1},
      {{2, 1}, true, .5f, .5f},  {{3, 1}, false, .75f, .5f}, {{-1, 0}, false, -.25f, 0},
  };
  for (const auto& t : cases) {
    float wb, wc;
    EXPECT_EQ(isPointInTriangleInclusive(t.p, a, b, c, wc, wb), t.inside);
    EXPECT_EQ(isPointInTriangleDefinitive(t.p, a, b, c, wc, wb), t.inside);
    EXPECT_EQ(wb, t.wb);
    EXPECT_EQ(wc, t.wc);
    // Swapping b and c makes the area negative and so takes the other branch of the sign test.
    EXPECT_EQ(isPointInTriangleDefinitive(t.p, a, c, b, wb, wc), t.inside);  // wound against it
  }
}

TEST(PointInTriangle, SmallAndFlatOnes) {
  float wb, wc;
  const Point2Flt a(0, 0), b(1e-4f, 0), c(0, 1e-4f), inside(2e-5f, 2e-5f);
  EXPECT_TRUE(isPointInTriangleDefinitive(inside, a, b, c, wc, wb));
  EXPECT_FALSE(isPointInTriangleDefinitive(a, a, b, Point2Flt(5e-5f, 0), wc, wb));
  EXPECT_EQ(wb, 1 / 3.f);
  // With a and b equal the roundness is 0 / 0, and NaN fails the comparison with the limit.
  EXPECT_FALSE(isPointInTriangleDefinitive(a, a, a, c, wc, wb));
  EXPECT_EQ(wc, 1 / 3.f);
  EXPECT_FALSE(isPointInTriangleInclusive(a, a, b, b, wc, wb));
}

TEST(PointInTriangle, InSpace) {
  const Point a(0, 0, 1), b(1, 0, 1), c(0, 1, 1);
  EXPECT_TRUE(isPointInTriangleInclusive(Point(.2, .2, 7), a, b, c));
  EXPECT_TRUE(isPointInTriangleInclusive(Point(.5, .5, 1), a, b, c));
  // The side has length 1, so p's share of the area equals its distance from the side: 5e-6 is
  // under the limit of 1e-5, 5e-5 is not.
  EXPECT_TRUE(isPointInTriangleInclusive(Point(.5, -5e-6, 1), a, b, c));
  EXPECT_FALSE(isPointInTriangleInclusive(Point(.5, -5e-5, 1), a, b, c));
  EXPECT_FALSE(isPointInTriangleInclusive(a, a, a, a));
}

}  // namespace
}  // namespace krGeom
