/*
 * Compares project with a dense sampling of random triangles, then checks on a small mesh which
 * corner or edge is named near a point. The last checks make calls that must fail and confirm that
 * the coordinate still evaluates to the same place.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "krGeom/MeshCoord.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

using krLinear::Point;

// Distance from the best of many points of the triangle.
double distanceByTrying(const Point corners[3], const Point& p) {
  // Steps of 1/60 along the sides give 61 * 62 / 2 = 1891 points, corners and edges included.
  constexpr int n = 60;
  double best = HUGE_VAL;
  for (int i = 0; i <= n; ++i) {
    for (int k = 0; i + k <= n; ++k) {
      const double w[] = {double(i) / n, double(k) / n, double(n - i - k) / n};
      best = std::min(best, distance(p, krLinear::combine(3, w, corners)));
    }
  }
  return best;
}

TEST(MeshCoord, ProjectFindsTheClosestPoint) {
  std::mt19937 random(1);
  std::uniform_real_distribution<double> number(-1, 1);
  const auto point = [&] { return Point(number(random), number(random), number(random)); };
  for (int i = 0; i < 300; ++i) {
    const Point t[] = {point(), point(), point()}, p = point();
    MeshCoordBase coord;
    ASSERT_TRUE(coord.project(t[0], t[1], t[2], p));
    EXPECT_DOUBLE_EQ(coord.w[0] + coord.w[1] + coord.w[2], 1);
    for (const double w : coord.w) EXPECT_TRUE(w >= 0 && w <= 1) << w;
    const double d = distance(p, coord.evaluate(t[0], t[1], t[2]));
    const double tried = distanceByTrying(t, p);
    EXPECT_LE(d, tried + 1e-12);
    // Sides are at most 2 * sqrt(3), about 3.46, long, so neighbouring samples are at most 0.058
    // apart and some sample lies within 0.05 of the true closest point.
    EXPECT_NEAR(d, tried, 0.05);
  }
}

TEST(MeshCoord, NamesCornersAndEdgesWithinADistance) {
  const float vertices[] = {0, 0, 0, 4, 0, 0, 0, 4, 0, 8, 0, 0};
  // The second triangle uses the vertices at x = 0, 4 and 8 on one line, so it has no area.
  const int triangles[] = {0, 1, 2, 0, 1, 3};
  MeshCoord coord;
  ASSERT_TRUE(coord.setFromPoint(0, vertices, triangles, {5, -3, 7}));  // not clamped
  EXPECT_EQ(coord.evaluate(vertices, triangles), Point(5, -3, 0));

  // The first point is 0.05 from edge 0 and 0.06 from edge 2. Both are within the tolerance, and
  // the nearer one is expected.
  const struct {
    Point p;
    int vertex, edge;
  } cases[] = {
      {{0.06, 0.05, 0}, 0, 0}, {{2, 0.05, 0}, -1, 0}, {{2, 2, 0}, -1, 1},
      {{0.05, 2, 0}, -1, 2},   {{1, 1, 0}, -1, -1},
  };
  for (const auto& c : cases) {
    ASSERT_TRUE(coord.project(0, vertices, triangles, c.p));
    EXPECT_EQ(coord.onVertex(vertices, triangles, 0.1), c.vertex) << c.p.x << " " << c.p.y;
    EXPECT_EQ(coord.onEdge(vertices, triangles, 0.1), c.edge) << c.p.x << " " << c.p.y;
  }

  const MeshCoord before = coord;
  for (const int t : {-1, 1}) {  // no triangle; one without area
    EXPECT_FALSE(coord.project(t, vertices, triangles, {9, 9, 9}));
    EXPECT_FALSE(coord.setFromPoint(t, vertices, triangles, {9, 9, 9}));
  }
  EXPECT_EQ(coord.evaluate(vertices, triangles), before.evaluate(vertices, triangles));
  EXPECT_FALSE(MeshCoord().valid());
}

}  // namespace
}  // namespace krGeom
