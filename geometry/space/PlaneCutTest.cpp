/*
 * Checks the cuts of triangles and circles with planes, and the tests of segments and points
 * against a frustum. Triangles and segments come from tables whose names are printed on failure.
 * The expected values are simple enough to be worked out by hand, and for triangles they are
 * compared exactly, including the order of the two cut points.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "geometry/space/FrustumTests.h"
#include "geometry/space/PlaneCut.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

using krLinear::Normal;
using krLinear::Plane;
using krLinear::Point;
using krLinear::PointFlt;
using testing::ElementsAre;

TEST(PlaneCut, Triangles) {
  const struct {
    const char* name;
    double z[3];  // heights of the corners (0, 0), (1, 0) and (0, 1) over the plane
    int result;
    Point p0, p1;
    int e0[2], e1[2];
    double t0, t1;
    double tol = 0;
  } cases[] = {
      {"first alone", {-1, 1, 3}, 2, {0, .25, 0}, {.5, 0, 0}, {0, 2}, {1, 0}, .75, .5},
      {"second alone", {1, -1, 1}, 2, {.5, 0, 0}, {.5, .5, 0}, {1, 0}, {2, 1}, .5, .5},
      {"last alone", {-1, -1, 1}, 2, {.5, .5, 0}, {0, .5, 0}, {2, 1}, {0, 2}, .5, .5},
      {"through a corner", {1, 0, -1}, 2, {1, 0, 0}, {0, .5, 0}, {1, 1}, {0, 2}, 1, .5},
      {"an edge in it", {0, 2, 0}, 2, {0, 0, 0}, {0, 1, 0}, {0, 0}, {2, 2}, 1, 1},
      {"a corner on it", {1, 2, 0}, 1, {0, 1, 0}, {}, {2, 2}, {}, 1, 0},
      {"above", {1, 2, 1}, 0, {}, {}, {}, {}, 0, 0},
      {"in it", {0, 1e-9, 0}, 3, {}, {}, {}, {}, 0, 0, 1e-6},
      {"exactly in it", {0, 0, 0}, 3, {}, {}, {}, {}, 0, 0},
  };
  // The plane z = 0 with a normal of length 1, so that the z of a corner is its height.
  const double plane[] = {0, 0, 1, 0};
  for (const auto& c : cases) {
    Point p0, p1;
    double t0 = 0, t1 = 0;
    int e0[2] = {}, e1[2] = {};
    EXPECT_EQ(intersect(plane, {0, 0, c.z[0]}, {1, 0, c.z[1]}, {0, 1, c.z[2]}, c.tol, p0, t0, e0,
                        p1, t1, e1),
              c.result)
        << c.name;
    // Results that are not written must keep the zeros set above, which is what the empty entries
    // of the table stand for.
    EXPECT_EQ(p0, c.p0) << c.name;
    EXPECT_EQ(p1, c.p1) << c.name;
    EXPECT_EQ(t0, c.t0) << c.name;
    EXPECT_EQ(t1, c.t1) << c.name;
    EXPECT_THAT(e0, ElementsAre(c.e0[0], c.e0[1])) << c.name;
    EXPECT_THAT(e1, ElementsAre(c.e1[0], c.e1[1])) << c.name;
  }
}

TEST(PlaneCut, Circles) {
  const Plane circle(Point(0, 0, 0), Normal::zAxis);
  // Cuts the circle by the plane at this x and checks that each point found is at the radius from
  // the centre.
  const auto count = [&](double x, double radius) {
    Point points[2];
    const int n =
        circlePlaneIntersect(circle, radius, Plane(Point(x, 0, 0), Normal::xAxis), points);
    for (int i = 0; i < n; ++i)
      EXPECT_TRUE(std::abs(distance(points[i], Point()) - radius) < 1e-12);
    return n;
  };
  // At distance 1 the plane touches the circle, and both points coincide.
  EXPECT_EQ(count(1, 1), 1);
  EXPECT_EQ(count(.5, 1), 2);
  EXPECT_EQ(count(2, 1), 0);
  Point points[2];
  // A parallel plane has no line in common with that of the circle.
  EXPECT_EQ(circlePlaneIntersect(circle, 1, Plane(Point(0, 0, 1), Normal::zAxis), points), 0);
}

// The frustum is here a plain box, from -1 to 1 in x and y and from 0 to 4 in z. A segment that
// starts inside is expected to hit at its own start.
TEST(FrustumTests, SegmentsAndPoints) {
  Point corners[8];
  // The corners go round the lower face, (-1, -1), (1, -1), (1, 1), (-1, 1), and then likewise
  // round the upper one.
  for (int i = 0; i < 8; ++i)
    corners[i] = {(i + 1) & 2 ? 1. : -1., i & 2 ? 1. : -1., i < 4 ? 0. : 4.};
  const Frustum box(corners);
  const struct {
    const char* name;
    PointFlt p0, p1;
    bool meets;
    PointFlt hit;
  } cases[] = {
      {"from inside", {0, 0, 1}, {5, 0, 1}, true, {0, 0, 1}},
      {"from outside to inside", {3, 0, 1}, {0, 0, 1}, true, {1, 0, 1}},
      {"through", {0, 5, 2}, {0, -5, 2}, true, {0, 1, 2}},
      {"past a corner", {1.5f, 0, 1}, {0, 1.6f, 1}, true, {1, 0.53333336f, 1}},
      {"past it, farther off", {2.5f, 0, 1}, {0, 2.5f, 1}, false, {}},
      {"beyond one side", {2, 0, 1}, {3, 9, 1}, false, {}},
  };
  // The line past a corner reaches x = 1 after a third of its way, at y = 1.6 / 3. The one farther
  // off keeps x + y = 2.5, while the box ends at a sum of 2.
  for (const auto& c : cases) {
    PointFlt hit;
    EXPECT_EQ(lineFrustumIntersect(c.p0, c.p1, box, hit), c.meets) << c.name;
    EXPECT_EQ(lineFrustumIntersect(c.p0, c.p1, box), c.meets) << c.name;
    EXPECT_TRUE(!c.meets || equivalent(hit, c.hit, 1e-6)) << c.name;
  }
  EXPECT_TRUE(pointFrustumIntersect(Point(.9, 0, 3), box));
  // A point on a side face does not count as inside.
  EXPECT_FALSE(pointFrustumIntersect(Point(1, 0, 3), box));
}

}  // namespace
}  // namespace krGeom
