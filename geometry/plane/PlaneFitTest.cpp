/*
 * Fits planes to hand-made shapes with known answers and to random clouds, and checks the reported
 * spread, the normal and the distances that remain. Points come both as lists in double and as
 * meshes, whose float coordinates add rounding of their own. The tests share no state, and the
 * random one starts from a fixed seed.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "geometry/plane/PlaneFit.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

using krLinear::Normal;
using krLinear::Plane;
using krLinear::Point;
using krLinear::Vector;

// With a rank below 2 the points leave the plane open, so these normals pin down which one fit()
// picks: a line along x gets (0, 1, 1), at right angles to it. Even an empty list must give a
// valid plane.
TEST(PlaneFit, SpreadAndNormal) {
  const struct {
    const char* name;
    kr::vector<Point> points;
    int rank;
    Vector normal;
  } cases[] = {
      {"square", {{0, 0, 2}, {1, 0, 2}, {1, 1, 2}, {0, 1, 2}}, 2, {0, 0, 1}},
      {"upright", {{3, 0, 0}, {3, 5, 0}, {3, 5, 5}, {3, 0, 4}}, 2, {1, 0, 0}},
      {"tilted", {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {1, 1, -1}}, 2, {1, 1, 1}},
      {"along x", {{0, 0, 0}, {1, 0, 0}, {2, 0, 0}}, 1, {0, 1, 1}},
      {"along y", {{0, 0, 0}, {0, 1, 0}, {0, 2, 0}}, 1, {1, 0, 1}},
      {"along z", {{0, 0, 0}, {0, 0, 1}, {0, 0, 2}}, 1, {1, 1, 0}},
      {"one place", {{1, 2, 3}, {1, 2, 3}}, 0, {0, 0, 1}},
      {"nothing", {}, 0, {0, 0, 1}},
      // A slab, thin in x, whose points do not lie on a plane.
      {"slab", {{0, 0, 0}, {.02, 1, 0}, {0, 1, 1}, {.02, 0, 1}, {0, .5, 1}, {.02, .5, 0}}, 2, {}},
  };
  for (const auto& c : cases) {
    Plane plane;
    EXPECT_EQ(fit(c.points.size(), c.points.data(), plane), c.rank) << c.name;
    ASSERT_TRUE(plane.isValid()) << c.name;
    // A zero normal marks the slab, which is .02 deep in x but 1 wide in y and z: the normal must
    // be close to x, without an exact value to compare.
    if (c.normal == Vector::zero)
      EXPECT_GT(plane.normal.x, 0.99) << c.name;
    else
      EXPECT_TRUE(equivalent(plane.normal, Normal(c.normal), 1e-9)) << c.name;
  }
}

// Rounding must not make a plane of a line.
TEST(PlaneFit, LinesAtEveryScale) {
  for (const double scale : {1e-3, 1.0, 1e5}) {
    kr::vector<Point> points;
    kr::vector<MeshVertex> vertices;
    for (int i = 0; i < 10; ++i) {
      const double t = scale * (3 + std::sin(i));
      points.append({t * .3, t * -.7, t * .55});
      vertices.append({float(t * .3), float(t * -.7), float(t * .55)});
    }
    Plane plane;
    EXPECT_EQ(fit(10, points.data(), plane), 1) << scale;
    // At scale 1e5 some coordinates are near 280000, where floats are 1/32 apart. Rounding then
    // moves points off the line by up to 1/64, which must not count as a second direction.
    EXPECT_EQ(fit(PointMesh(10, vertices.data(), nullptr, nullptr, nullptr), plane), 1) << scale;
    // This point is about .008 times the scale away from the line, so at the smallest scale a mere
    // 8e-6 must still raise the rank to 2.
    points.append({0, 0, scale * .01});
    EXPECT_EQ(fit(11, points.data(), plane), 2) << scale;
  }
}

TEST(PlaneFit, IsNearest) {
  std::mt19937 random(1);
  std::uniform_real_distribution<double> number(-1, 1);
  const auto error = [](const kr::vector<Point>& points, const Plane& plane) {
    double sum = 0;
    for (const Point& p : points) sum += distance2(p, plane);
    return sum;
  };
  for (int i = 0; i < 50; ++i) {
    kr::vector<Point> points(20);
    for (Point& p : points) p = {number(random) * 3, number(random), number(random) * .5};
    Plane plane;
    fit(points.size(), points.data(), plane);
    const double best = error(points, plane);
    for (int k = 0; k < 50; ++k) {
      // The rival planes keep the fitted point and differ in direction only. The factor below
      // leaves room for rounding when one comes very close to the best.
      const Vector other(number(random), number(random), number(random));
      EXPECT_GE(error(points, Plane(plane.point, Normal(other))), best * (1 - 1e-9));
    }
  }
}

TEST(PlaneFit, RecognizesPlanes) {
  // The last vertex is 1 above the plane of the others. A tilted plane can share that out as about
  // a quarter for each vertex, so .3 is enough and .1 is not.
  const MeshVertex vertices[] = {{0, 0, 0}, {2, 0, 0}, {0, 2, 0}, {2, 2, 1}};
  Plane plane;
  EXPECT_TRUE(recognizePlane(PointMesh(3, vertices, nullptr, nullptr, nullptr), plane, 0));
  EXPECT_FALSE(recognizePlane(PointMesh(2, vertices, nullptr, nullptr, nullptr), plane, 1));
  EXPECT_TRUE(recognizePlane(PointMesh(4, vertices, nullptr, nullptr, nullptr), plane, .3));
  EXPECT_FALSE(recognizePlane(PointMesh(4, vertices, nullptr, nullptr, nullptr), plane, .1));
  // Off the plane lies only the first point.
  const kr::vector<Point> points{{0, 0, 1}, {1, 0, 0}, {0, 1, 0}, {1, 1, 0}, {2, 3, 0}, {4, 0, 0}};
  EXPECT_FALSE(recognizePlane(points, plane, .1));
}

TEST(PlaneFit, HoldsTheEnds) {
  const Point points[] = {{0, 0, 0}, {1, 1, 0}, {2, 3, .1}, {2, 0, 0}};
  Plane plane;
  fitWithEndsOnPlane(4, points, plane);
  EXPECT_NEAR(plane.eval(points[3]), 0, 1e-12);
  // The plane contains the x axis and may turn about it only. The points between the ends rise by
  // .1 at most, so it stays almost level; its normal may point up or down.
  EXPECT_GT(std::abs(plane.normal.z), 0.99);
  // The plane still holds a valid result here, which the call has to replace with an invalid one.
  fitWithEndsOnPlane(2, points, plane);
  EXPECT_FALSE(plane.isValid());
  const Point closed[] = {{0, 0, 0}, {1, 1, 0}, {0, 0, 0}};
  fitWithEndsOnPlane(3, closed, plane);
  EXPECT_FALSE(plane.isValid());
}

}  // namespace
}  // namespace krGeom
