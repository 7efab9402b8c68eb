/*
 * Checks that boxes hold what they are made from, also after a transform, that invalid boxes stay
 * empty and touching ones meet, and that a frustum's planes face outwards. The first test draws
 * random points from a fixed seed; the others use small numbers that can be worked out by hand.
 */
#include <gtest/gtest.h>

#include <cfloat>
#include <random>

#include "krGeom/BoundingBox.h"

namespace krGeom {
namespace {

using krLinear::Point;
using krLinear::PointFlt;

TEST(BoundingBox, HoldsWhatItIsMadeFrom) {
  std::mt19937 random(1);
  std::uniform_real_distribution<double> number(-1000, 1000);
  const auto point = [&] { return Point(number(random), number(random), number(random)); };
  for (int i = 0; i < 1000; ++i) {
    // One side is ordinary, one is far smaller than the gap between floats near 1000, and one is
    // flat.
    const Point p = point(), size = Point(0.1, 1e-9, 0);
    const BoundingBox box(p, p + size.asVector());
    krLinear::AffineMatrix m;
    m.rotate(number(random), krLinear::Normal(1, 2, 3)).translate(point().asVector());
    BoundingBox moved = box;
    moved.transform(m);
    for (int axis = 0; axis < 3; ++axis) {
      ASSERT_LE(box.min[axis], p[axis]);
      ASSERT_GE(box.max[axis], p[axis] + size[axis]);
    }
    for (int corner = 0; corner < 8; ++corner) {
      const Point q = Point(box.getPoint(corner)) * m;
      for (int axis = 0; axis < 3; ++axis) {
        // Clamping leaves a point inside the box unchanged, so the difference is how far it sticks
        // out; the tolerance is for rounding in doubles.
        ASSERT_NEAR(std::clamp<double>(q[axis], moved.min[axis], moved.max[axis]), q[axis], 1e-12);
      }
    }
  }
}

TEST(BoundingBox, AnInvalidBoxHoldsNothing) {
  BoundingBox empty, unit(PointFlt(0, 0, 0), 1);
  empty.transform(krLinear::AffineMatrix(2));
  empty.scale(2);
  empty.extendToCube();
  empty.extend(5.f);
  EXPECT_EQ(empty.min[0], FLT_MAX);
  EXPECT_FALSE(BoundingBox(krLinear::Range3d()).isValid());
  EXPECT_FALSE(empty.intersects(unit) || unit.intersects(empty) || unit.contains(empty));
  unit.extend(empty);
  EXPECT_TRUE(equivalent(unit, BoundingBox(PointFlt(0, 0, 0), 1), 1e-6f));
  empty.extend(PointFlt(3, 3, 3));
  // The first point alone sets the bounds; nothing of the invalid state remains.
  EXPECT_EQ(empty.max[2], 3);
}

TEST(BoundingBox, TouchingCounts) {
  const BoundingBox box(Point(0, 0, 0), Point(2, 4, 6));
  EXPECT_TRUE(box.intersects(BoundingBox(Point(2, 4, 6), Point(9, 9, 9))));
  // The gap is in z only, so the flat test that follows still finds them touching.
  EXPECT_FALSE(box.intersects(BoundingBox(Point(2, 4, 6.1), Point(9, 9, 9))));
  EXPECT_TRUE(box.intersects2D(BoundingBox(Point(2, 4, 6.1), Point(9, 9, 9))));
  EXPECT_TRUE(box.contains(box));
  // The point is 1 beyond in x, within in y and 2 beyond in z: 1 + 0 + 4.
  EXPECT_EQ(box.distance2({3, 2, 8}), 5);
  BoundingBox cube = box;
  cube.extendToCube();
  EXPECT_TRUE(equivalent(cube, BoundingBox(PointFlt(1, 2, 3), 3), 1e-6f));
}

TEST(Frustum, PlanesFaceOutwardsAlsoWithAPointedEnd) {
  for (const double end : {0.0, 0.5}) {
    // Mirroring reverses the order of the corners, and with it the raw normals, which must still
    // end up facing outwards.
    for (const double mirror : {1, -1}) {
      Point corners[8];
      for (int i = 0; i < 8; ++i) {
        // Four corners a quarter turn apart form a square; a size of 0 puts all four at one point.
        const double size = i < 4 ? end : 2, angle = (i % 4) * M_PI / 2 * mirror;
        corners[i].set(size * std::cos(angle), size * std::sin(angle), i < 4 ? 0 : 10);
      }
      const Frustum frustum(corners);
      // Not strictly less, because a pointed end has no area and its plane gives 0 everywhere.
      for (int i = 0; i < 6; ++i) EXPECT_LE(frustum.plane(i).eval({0, 0, 5}), 0);
      for (int i = 2; i < 6; ++i) EXPECT_LT(frustum.plane(i).eval({0, 0, 5}), -0.1);
      // The far end lies at z = 10, so this point is 2 outside it.
      EXPECT_NEAR(frustum.plane(1).eval({0, 0, 12}), 2, 1e-12);
      // The ends are 10 apart, so 1 shows that the direction has unit length.
      EXPECT_NEAR(frustum.getVector().z, 1, 1e-12);
    }
  }
}

}  // namespace
}  // namespace krGeom
