/*
 * Runs two triangulators, Tess2dTriangulate and TessGreedyTriangulate, over the same polygons and
 * checks the index lists they return. Random stars are judged by triangle count and direction,
 * since many answers are right there, while squares are compared with exact lists. The greedy one
 * also takes points in space, which inSpace makes from the plane ones.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>

#include "tessellation/plane/Predicates.h"
#include "tessellation/plane/Tess2dTriangulate.h"
#include "tessellation/plane/TessGreedyTriangulate.h"

namespace krTess {
namespace {

using Polygon = kr::vector<krLinear::Point2>;
using Indices = kr::vector<int>;

kr::vector<krLinear::Point> inSpace(const Polygon& polygon) {
  kr::vector<krLinear::Point> points;
  for (const krLinear::Point2& p : polygon) points.append({p.x, p.y, 0});
  return points;
}

void expectCover(const Polygon& polygon, const Indices& triangles) {
  // ASSERT_EQ leaves only this helper, so after a wrong count the loop is skipped and the calling
  // test goes on.
  ASSERT_EQ(triangles.size(), 3 * (polygon.size() - 2));
  for (int i = 0; i < triangles.size(); i += 3) {
    const Polygon triangle{polygon[triangles[i]], polygon[triangles[i + 1]],
                           polygon[triangles[i + 2]]};
    // The quotient is positive when triangle and polygon turn the same way, so one check serves
    // both directions.
    EXPECT_GT(polygonArea(triangle) / polygonArea(polygon), 0);
  }
}

TEST(PolygonTriangulators, CoverStarsInBothDirections) {
  std::mt19937 random(1);
  Tess2dTriangulate ears;
  TessGreedyTriangulate greedy;
  Indices triangles;
  for (int n = 3; n < 30; ++n) {
    Polygon star;
    // The angle grows by at most a third of a turn, so the star runs counter-clockwise around the
    // origin without crossing itself, whatever the radii from 1 to 10.99.
    for (int i = 0; i < n; ++i) {
      const double radius = 1 + random() % 1000 / 100.0, angle = 2 * M_PI * i / n;
      star.append({radius * std::cos(angle), radius * std::sin(angle)});
    }
    const bool counterClockwise = n % 2;
    if (!counterClockwise) std::ranges::reverse(star);
    ears.triangulate(star, counterClockwise, false, triangles);
    expectCover(star, triangles);
    EXPECT_TRUE(greedy.triangulate(inSpace(star), star, triangles));
    expectCover(star, triangles);
  }
}

TEST(PolygonTriangulators, SquaresAndWhatIsLess) {
  const Polygon square{{0, 0}, {1, 0}, {1, 1}, {0, 1}}, line{{0, 0}, {1, 0}};
  Tess2dTriangulate ears;
  TessGreedyTriangulate greedy;
  Indices triangles;
  for (const bool counterClockwise : {true, false}) {  // the wrong flag finds no ear
    ears.triangulate(square, counterClockwise, false, triangles);
    EXPECT_EQ(triangles, (Indices{0, 1, 2, 0, 2, 3}));
  }
  EXPECT_TRUE(greedy.triangulate(inSpace(square), square, triangles));
  EXPECT_EQ(triangles, (Indices{0, 1, 2, 2, 3, 0}));

  auto bent = inSpace(square);
  // Diagonal 0-2 now measures sqrt(3) in space, and 1-3 still sqrt(2).
  bent[0].z = 1;  // the other diagonal is now shorter
  greedy.triangulate(bent, square, triangles);
  EXPECT_EQ(triangles, (Indices{1, 2, 3, 3, 0, 1}));
  EXPECT_FALSE(greedy.triangulate({bent[0], bent[1], bent[0], bent[1]}, square, triangles));

  EXPECT_FALSE(greedy.triangulate(inSpace(line), line, triangles));
  ears.triangulate(line, true, false, triangles);
  EXPECT_TRUE(triangles.isEmpty());
}

}  // namespace
}  // namespace krTess
