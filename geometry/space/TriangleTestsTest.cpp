/*
 * Checks sphere against triangle and triangle against triangle, using a right triangle in the
 * plane z = 0. Each test runs a table of cases and prints the name of one that fails. Triangle
 * pairs are tried in several argument orders, which must not change the answer.
 */
#include <gtest/gtest.h>

#include "geometry/space/TriangleTests.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

using krLinear::Point;

// Being near the sides' lines is not enough: from (-1, -1, 0) two of them are 1 away, within the
// radius 1.2, but the corner is 1.41 away.
TEST(TriangleTests, Spheres) {
  const Point a(0, 0, 0), b(4, 0, 0), c(0, 4, 0);
  const struct {
    const char* name;
    Point centre;
    double radius;
    bool meets;
  } cases[] = {
      {"above the middle, touching", {1, 1, 2}, 2, true},
      {"a little higher", {1, 1, 2.001}, 2, false},
      {"at a corner", {-1, 0, 0}, 1.1, true},
      {"at an edge", {2, -1, 0}, 1.1, true},
      {"far off, in line with an edge", {50, .5, 0}, 1, false},
      {"beside a corner, near two edges' lines", {-1, -1, 0}, 1.2, false},
      {"large, high above the middle", {1, 1, 9}, 9.1, true},
  };
  for (const auto& t : cases) {
    EXPECT_EQ(sphereTriIntersect(Sphere(t.centre, t.radius), a, b, c), t.meets) << t.name;
  }
  // Repeated corners leave a segment, 1 away and so within 1.1, or a point, 2.24 away.
  EXPECT_TRUE(sphereTriIntersect(Sphere(Point(2, 1, 0), 1.1), a, b, b));
  EXPECT_FALSE(sphereTriIntersect(Sphere(Point(2, 1, 0), 1.1), a, a, a));
}

// Contact at a single point or within a common plane is no crossing. In the first case the second
// triangle meets z = 0 along y = 1 from x = 1 to 9, and the side x + y = 4 ends the shared part at
// x = 3.
TEST(TriangleTests, Triangles) {
  const Point a(0, 0, 0), b(4, 0, 0), c(0, 4, 0);
  const struct {
    const char* name;
    Point p[3];
    bool cross;
    Point start, end;
  } cases[] = {
      {"like links", {{1, 1, -1}, {1, 1, 1}, {9, 1, 0}}, true, {1, 1, 0}, {3, 1, 0}},
      {"a corner in the other's plane",
       {{1, 1, 0}, {2, 1, 1}, {2, 1, -1}},
       true,
       {1, 1, 0},
       {2, 1, 0}},
      {"an edge in the other's plane",
       {{1, 1, 0}, {2, 1, 0}, {2, 1, -1}},
       true,
       {1, 1, 0},
       {2, 1, 0}},
      {"touching with a corner", {{1, 1, 0}, {2, 1, 1}, {2, 2, 1}}, false, {}, {}},
      {"parallel", {{0, 0, 1}, {4, 0, 1}, {0, 4, 1}}, false, {}, {}},
      {"facing away", {{0, 0, 0}, {0, 4, 0}, {4, 0, 0}}, false, {}, {}},
      {"planes cross elsewhere", {{9, 9, -1}, {9, 9, 1}, {12, 9, 0}}, false, {}, {}},
      {"without area", {{1, 1, -1}, {1, 1, 0}, {1, 1, 1}}, false, {}, {}},
  };
  for (const auto& t : cases) {
    Point start, end;
    const auto& [p, q, r] = t.p;
    // Corners turn cyclically, so the winding stays; turns 2 and 3 also exchange the triangles.
    for (int turn = 0; turn < 4; ++turn) {
      const bool cross = turn == 0   ? intersect(a, b, c, p, q, r, start, end)
                         : turn == 1 ? intersect(b, c, a, r, p, q, start, end)
                         : turn == 2 ? intersect(p, q, r, a, b, c, start, end)
                                     : intersect(q, r, p, c, a, b, start, end);
      EXPECT_EQ(cross, t.cross) << t.name;
      if (!cross) continue;
      // The ends may come in either order, while the table has the smaller x first.
      if (start.x > end.x) std::swap(start, end);
      EXPECT_TRUE(equivalent(start, t.start, 1e-9)) << t.name;
      EXPECT_TRUE(equivalent(end, t.end, 1e-9)) << t.name;
    }
  }
}

}  // namespace
}  // namespace krGeom
