/*
 * Checks single rays and packets of four against boxes and triangles. Box tests are compared with
 * a plain clipping in doubles; triangle tests use one large triangle at chosen heights, mostly
 * with rays from the origin, so that parameters can be read off the heights. The last test changes
 * a distance shared by all packets and has to put it back.
 */
#include <gtest/gtest.h>

#include <random>

#include "geometry/space/Ray.h"

namespace krGeom {
namespace {

using krLinear::Point;
using krLinear::PointFlt;
using krLinear::Vector;
using krLinear::VectorFlt;

const MeshTriangle kTriangle{0, 1, 2};

// In the plane at this height, its front up or down.
std::vector<MeshVertex> triangleAt(float z, bool up) {
  // Swapping the first two corners turns the front round. A ray that goes up meets the back of a
  // triangle whose front is up.
  if (up) return {{-9, -9, z}, {9, -9, z}, {0, 9, z}};
  return {{9, -9, z}, {-9, -9, z}, {0, 9, z}};
}

// Packs the answers into one number, ray i as bit i, to compare them at once.
int crossing(const QuadRay& rays, const BoundingBox& box) {
  krUtil::BitField32 bits;
  rays.intersect(box, bits);
  return bits.testBit(0) + 2 * bits.testBit(1) + 4 * bits.testBit(2) + 8 * bits.testBit(3);
}

TEST(Ray, BoxesAndLimits) {
  const BoundingBox box(Point(1, -1, -1), Point(3, 1, 1));
  const Ray ray(PointFlt(), Vector(1, 0, 0));
  EXPECT_TRUE(ray.intersects(box, 0, 100));
  // The box spans the parameters 1 to 3, so a range that ends at 1 or begins at 3 only touches it.
  EXPECT_FALSE(ray.intersects(box, 0, 1));  // the limits are excluded
  EXPECT_FALSE(ray.intersects(box, 3, 100));
  EXPECT_TRUE(ray.intersects(box, 2, 2.5f));
  EXPECT_FALSE(Ray(PointFlt(), Vector(-1, 0, 0)).intersects(box, 0, 100));
}

// Both kinds agree with clipping the ray in doubles, also where it runs along faces.
TEST(Ray, BoxesAgreeWithClipping) {
  std::mt19937 random(1);
  for (int i = 0; i < 20000; ++i) {
    // Small whole numbers make origins fall on the planes of a box often, and directions run along
    // its faces. Sizes of 0 give flat boxes.
    const auto number = [&] { return float(int(random() % 7) - 3); };
    const PointFlt low(number(), number(), number());
    const VectorFlt size(float(random() % 3), float(random() % 3), float(random() % 3));
    const BoundingBox box{Point(low), Point(low + size)};
    const PointFlt origin(number(), number(), number());
    VectorFlt d[4];
    int expected = 0;
    for (int k = 0; k < 4; ++k) {
      d[k] = {number(), number(), number()};
      // A direction without any extent would be no ray.
      if (d[k] == VectorFlt::zero) d[k].y = 1;
      double near = -HUGE_VAL, far = HUGE_VAL;
      for (int axis = 0; axis < 3; ++axis) {
        const double a = double(box.min[axis]) - origin[axis];
        const double b = double(box.max[axis]) - origin[axis], e = d[k][axis];
        // Without extent on this axis, the ray is either between the planes for its whole length,
        // faces included, or never, which the infinite near below expresses.
        if (e == 0 && a <= 0 && 0 <= b) continue;
        near = std::max(near, e == 0 ? HUGE_VAL : std::min(a / e, b / e));
        far = std::min(far, std::max(a / e, b / e));
      }
      // A box that ends at the origin or behind it does not count.
      const bool crosses = near <= far && far > 0;
      expected |= crosses << k;
      EXPECT_EQ(Ray(origin, Vector(d[k])).intersects(box, 0, FLT_MAX), crosses) << i;
    }
    EXPECT_EQ(crossing(QuadRay(origin, d[0], d[1], d[2], d[3], true), box), expected) << i;
  }
}

// The direction has length 2, so the triangle at height 4 is hit at parameter 2. The one at 8 is
// also a hit but must not replace it; those at the origin and behind are none.
TEST(Ray, KeepsTheNearestHit) {
  const Ray ray(PointFlt(0, 0, 0), Vector(0, 0, 2));
  EXPECT_TRUE(ray.intersects(kTriangle, triangleAt(4, true).data()));
  EXPECT_TRUE(ray.intersects(kTriangle, triangleAt(8, true).data()));
  EXPECT_FALSE(ray.intersects(kTriangle, triangleAt(0, true).data()));
  EXPECT_FALSE(ray.intersects(kTriangle, triangleAt(-1, false).data()));
  EXPECT_EQ(ray.triIntersectionRayParam(), 2);
}

TEST(Ray, HitsTrianglesOfAnySizeUnlessEdgeOn) {
  // The determinant shrinks with the square of the size, to about 1e-10 for the smallest, so a
  // fixed limit would lose such triangles.
  for (const float size : {1e-5f, 9e-4f, 1.f}) {
    for (const float side : {-1.f, 1.f}) {
      const MeshVertex corners[] = {{0, 0, 0}, {size, 0, 0}, {0, size, 0}};
      const PointFlt origin(size / 4, size / 4, side);
      // One ray goes straight onto the triangle, the others run parallel to its plane and must
      // miss.
      const VectorFlt onto(0, 0, -side), along(1, 0, 0);
      EXPECT_TRUE(Ray(origin, Vector(onto)).intersects(kTriangle, corners)) << size;
      QuadRay rays(origin, onto, along, along, along, true);
      rays.intersect(kTriangle, corners);
      EXPECT_TRUE(rays.triHit(0) && !rays.triHit(1)) << size;
    }
  }
}

TEST(QuadRay, NearestAndFirstHits) {
  // The first two rays hit at each of the heights below. The third is already at x = 27 at height
  // 3, outside the triangle, and the last goes away from it.
  const VectorFlt up(0, 0, 1), steep(0, .5f, 1), flat(9, 0, 1), down(0, 0, -1);
  for (const bool nearest : {false, true}) {
    QuadRay rays(PointFlt(), up, steep, flat, down, nearest);
    for (const float z : {5, 3, 4}) rays.intersect(kTriangle, triangleAt(z, z == 3).data());
    EXPECT_TRUE(rays.triHit(0) && rays.triHit(1));
    EXPECT_FALSE(rays.triHit(2) || rays.triHit(3));
    EXPECT_EQ(rays.triIntersectionRayParam(0), 3);
    EXPECT_EQ(rays.triIntersectionRayParam(3), FLT_MAX);
    EXPECT_FALSE(rays.allRaysTerminated());
    const BoundingBox near(Point(-9, -9, 1), Point(9, 9, 2)),
        far(Point(-99, -9, 4), Point(99, 9, 6));
    // The third ray just touches this box, at x = 9 and height 1. Looking for the nearest hit, the
    // first three cross, 1 + 2 + 4 = 7; otherwise the first two are done after their hits and only
    // 4 remains.
    EXPECT_EQ(crossing(rays, near), nearest ? 7 : 4);
    EXPECT_EQ(crossing(rays, far), 4);  // behind the hits of the first two
  }
  QuadRay rays(PointFlt(), up, up, up, up, false);
  rays.intersect(kTriangle, triangleAt(1, true).data());
  EXPECT_TRUE(rays.allRaysTerminated());
}

TEST(QuadRay, TheBackCountsWhereFacesTouch) {
  const VectorFlt up(0, 0, 1);
  for (const bool isBackFirst : {true, false})
    for (const float next : {4.9999f, 5.f, 5.0001f}) {
      QuadRay rays(PointFlt(), up, up, up, up, true);
      rays.intersect(kTriangle, triangleAt(5, isBackFirst).data());
      rays.intersect(kTriangle, triangleAt(next, !isBackFirst).data());
      EXPECT_TRUE(rays.hitsBack(1)) << next;
      // A front that is clearly nearer takes over from the back.
      rays.intersect(kTriangle, triangleAt(4, false).data());
      EXPECT_FALSE(rays.hitsBack(1)) << next;
    }
}

TEST(QuadRay, NearBackFacesAreCulled) {
  const VectorFlt up(0, 0, 1);
  const auto hits = [&](float z, bool faceUp) {
    QuadRay rays(PointFlt(), up, up, up, up, true);
    rays.intersect(kTriangle, triangleAt(z, faceUp).data());
    return rays.triHit(2);
  };
  EXPECT_TRUE(hits(.5f, true));
  // From here on backs nearer than 1 are passed over, while a front at .5 and a back at 2 still
  // count.
  QuadRay::setBackfaceCullDistance(1);
  EXPECT_FALSE(hits(.5f, true));
  EXPECT_TRUE(hits(.5f, false));
  EXPECT_TRUE(hits(2, true));
  // The distance is static, so without this later tests would run with 1.
  QuadRay::setBackfaceCullDistance(krLinear::epsilonTolFlt);
}

}  // namespace
}  // namespace krGeom
