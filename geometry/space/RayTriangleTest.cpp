/*
 * Tests rays and lines against one right triangle in the plane z = 0, with its front towards
 * positive z. Tables list rays or lines with the answer expected from each variant, and the
 * failure messages name the case. The corners are chosen so that u and v are simply the x and y of
 * the hit point.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "geometry/space/RayTriangle.h"

namespace krGeom {
namespace {

using krLinear::PointFlt;
using krLinear::Vector;

const float kA[] = {0, 0, 0}, kB[] = {1, 0, 0}, kC[] = {0, 1, 0};

TEST(RayTriangle, HitsAndMisses) {
  // The last three are the answers of the two-sided test, the front-only one and the one that
  // wants hits beyond the tolerance.
  const struct {
    const char* name;
    float orig[3];
    double dir[3];
    bool any, front, ahead;
  } cases[] = {
      {"onto the front", {.25f, .25f, 1}, {0, 0, -1}, true, true, true},
      {"onto the back", {.25f, .25f, -1}, {0, 0, 1}, true, false, true},
      {"front behind the origin", {.25f, .25f, -1}, {0, 0, -1}, true, true, false},
      {"back behind the origin", {.25f, .25f, 1}, {0, 0, 1}, false, false, false},
      {"through a corner", {0, 0, 1}, {0, 0, -1}, true, true, true},
      {"through an edge", {.5f, .5f, 1}, {0, 0, -1}, true, true, true},
      {"past an edge", {.51f, .5f, 1}, {0, 0, -1}, false, false, false},
      {"in the plane", {-1, .25f, 0}, {1, 0, 0}, false, false, false},
  };
  for (const auto& c : cases) {
    double t, u, v;
    EXPECT_EQ(intersectRayTriangleCull(c.dir, c.orig, kA, kB, kC, t, u, v), c.front) << c.name;
    const bool any = intersectRayTriangle(c.dir, c.orig, kA, kB, kC, t, u, v);
    EXPECT_EQ(any, c.any) << c.name;
    if (any) {
      // Exact comparison works as the coordinates of these hits are binary fractions and the
      // directions have length one. The front behind the origin gives t = -1.
      EXPECT_EQ(t, -c.orig[2] / c.dir[2]) << c.name;
      EXPECT_EQ(u, c.orig[0]) << c.name;
      EXPECT_EQ(v, c.orig[1]) << c.name;
    }
    EXPECT_EQ(intersectRayTriangle(Vector(c.dir), PointFlt(c.orig), PointFlt(kA), PointFlt(kB),
                                   PointFlt(kC)),
              c.ahead)
        << c.name;
  }
}

TEST(RayTriangle, NearBackFacesAreCulled) {
  const double up[] = {0, 0, 1};
  const float below[] = {.25f, .25f, -1};
  double t, u, v;
  // The back face is hit at t = 1, nearer than 2. With the usual distance the same ray hits, as
  // the table above has it.
  setBackfaceCullDistance(2);
  const bool hit = intersectRayTriangle(up, below, kA, kB, kC, t, u, v);
  // The distance is global, so it is put back before anything else is tested.
  setBackfaceCullDistance(1e-6);
  EXPECT_FALSE(hit);
}

// Through the edge one product is zero and the others agree in sign. In the plane all three are
// zero, so only the front test accepts. Beside the triangle one is negative and two are positive.
TEST(RayTriangle, LinesFromBothSides) {
  const struct {
    const char* name;
    double p[3], q[3];
    bool any, front;
  } cases[] = {
      {"from the front", {.2, .2, 1}, {.2, .2, -1}, true, true},
      {"from the back", {.2, .2, -1}, {.2, .2, 1}, true, false},
      {"through an edge", {.5, 0, 1}, {.5, 0, -1}, true, true},
      {"in the plane", {-1, .2, 0}, {1, .2, 0}, false, true},
      {"beside it", {2, 2, 1}, {2, 2, -1}, false, false},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(checkRayTriangle(c.p, c.q, kA, kB, kC), c.any) << c.name;
    EXPECT_EQ(checkRayTriangleFront(c.p, c.q, kA, kB, kC), c.front) << c.name;
  }
}

TEST(RayTriangle, CoordinatesOutside) {
  const double orig[] = {3, -2, 4}, dir[] = {0, 0, -2};
  double t, u, v;
  // The line falls from z = 4 by 2 for each unit of t and so meets the plane at t = 2, at (3, -2),
  // far outside the triangle. The weights are reported all the same.
  rayTriangleCoord(orig, dir, kA, kB, kC, t, u, v);
  EXPECT_EQ(t, 2);
  EXPECT_EQ(u, 3);
  EXPECT_EQ(v, -2);
}

}  // namespace
}  // namespace krGeom
