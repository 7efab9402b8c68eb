/*
 * Checks the triangulations in the plane and in space on loops whose area is known beforehand.
 * areaOf adds up signed areas and fails on a triangle that is flat or turned against the others,
 * so these cannot cancel out in the sum. hasEdge looks for a single edge, about which the area
 * says nothing.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>

#include "tessellation/TestOutput.h"
#include "tessellation/plane/Predicates.h"
#include "tessellation/plane/Tess2dConstrainedTriangulate.h"

namespace krTess {
namespace {

using krLinear::Point2;
using Ints = kr::vector<int>;
using Points = kr::vector<Point2>;

// Signed; all triangles must run the same way.
double areaOf(const Points& points, const Ints& corners) {
  double sum = 0;
  for (int i = 0; i < corners.size(); i += 3) {
    const double area = area2d(points[corners[i]], points[corners[i + 1]], points[corners[i + 2]]);
    EXPECT_TRUE(area != 0 && area * sum >= 0);
    sum += area;
  }
  return sum;
}

// Looks for the edge in the direction from a to b. The next corner wraps round within its
// triangle: after i = 5 comes 5 - 2 + 0 = 3.
bool hasEdge(const Ints& corners, int a, int b) {
  for (int i = 0; i < corners.size(); ++i)
    if (corners[i] == a && corners[i - i % 3 + (i + 1) % 3] == b) return true;
  return false;
}

TEST(Tess2dConstrainedTriangulate, KeepsWhatTheLoopsEnclose) {
  // A square, then points for holes: inside, on a side, on a corner, and outside.
  const Points points = {{0, 0}, {8, 0}, {8, 8}, {0, 8}, {2, 4},
                         {4, 6}, {6, 4}, {4, 0}, {0, 0}, {4, -1}};
  // Without an outline the hull counts, and (4, -1) is on it: 64 + 8 * 1 / 2 = 68, or 64 once the
  // hole of area 4 is cut out.
  const struct {
    const char* name;
    Ints indices, sizes;
    bool counterClockwise;
    double area;  // 0: fails
  } cases[] = {
      {"no loops", {}, {}, true, 68},
      {"outline", {0, 1, 2, 3, 0}, {5}, true, 64},
      {"hole", {0, 1, 2, 3, 0, 4, 5, 6, 4}, {5, 4}, true, 60},
      {"clockwise", {0, 3, 2, 1, 0, 4, 6, 5, 4}, {5, 4}, false, -60},
      {"hole alone", {4, 5, 6, 4}, {4}, true, 64},
      {"hole touches a side", {0, 1, 2, 3, 0, 4, 6, 7, 4}, {5, 4}, true, 56},
      {"hole touches a corner", {0, 1, 2, 3, 0, 4, 6, 8, 4}, {5, 4}, true, 56},
      {"hole crosses", {0, 1, 2, 3, 0, 4, 6, 9, 4}, {5, 4}, true, 0},
      {"index out of range", {0, 1, 12, 0}, {4}, true, 0},
  };
  Tess2dConstrainedTriangulate triangulator;
  for (const auto& c : cases) {
    Ints corners;
    EXPECT_EQ(triangulator.triangulate(points, 4, c.indices, c.sizes, c.counterClockwise, corners),
              c.area != 0)
        << c.name;
    // A failed call must leave no triangles, as only an empty list sums up to 0 here.
    EXPECT_EQ(areaOf(points, corners), c.area) << c.name;
  }
}

TEST(Tess2dConstrainedTriangulate, BridgesGiveWayToLoops) {
  const Points points = {{0, 0}, {8, 0}, {8, 8}, {0, 8}, {4, 1}, {4, 7}, {3, 4}, {5, 4}, {9, 5}};
  const test::CapturedOutput output(2);
  Ints corners;
  // 7-8 leaves the square and must be dropped, though it is listed before the outline. 4-5 crosses
  // 6-7 at (4, 4) and, listed later, has to win.
  ASSERT_TRUE(Tess2dConstrainedTriangulate().triangulate(
      points, 4, {7, 8, 0, 1, 2, 3, 0, 6, 7, 4, 5}, {2, 5, 2, 2}, true, corners));
  EXPECT_EQ(areaOf(points, corners), 64);
  EXPECT_TRUE(hasEdge(corners, 4, 5));
  EXPECT_THAT(output.text(), testing::HasSubstr("edge: (5.000000 4.000000) (9.000000 5.000000)\n"));
}

TEST(Tess2dConstrainedTriangulate, RandomStarsWithAHoleInSpace) {
  std::mt19937 random(1);
  for (int n = 8; n < 100; ++n) {
    Points outline, hole;
    for (int i = 0; i < n; ++i) {
      const double angle = (n % 2 ? 6.28 : -6.28) * i / n;
      // Hole corners stay within 1.09 of the origin and outline corners at least 2 away, so the
      // loops never meet.
      const double outer = 2 + random() % 100 / 10.0, inner = 0.1 + random() % 100 / 100.0;
      outline.append({outer * std::cos(angle), outer * std::sin(angle)});
      hole.append({inner * std::cos(angle), -inner * std::sin(angle)});
    }
    Points flat = outline;
    flat.append(hole);
    kr::vector<krLinear::Point> points;
    for (const Point2& p : flat) points.append({p.x, 2 * p.x - p.y, p.y});
    Ints indices, corners;
    for (int first : {0, n})
      for (int i = 0; i <= n; ++i) indices.append(first + i % n);
    ASSERT_TRUE(triangulate(points, indices, {n + 1, n + 1}, corners));
    // V corners with one hole give V + 2 - 2 triangles, and here V is 2n.
    EXPECT_EQ(corners.size(), 3 * 2 * n);
    EXPECT_NEAR(areaOf(flat, corners), polygonArea(outline) + polygonArea(hole), 1e-9);
  }
}

}  // namespace
}  // namespace krTess
