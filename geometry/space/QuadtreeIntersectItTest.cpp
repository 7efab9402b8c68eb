/*
 * Walks the leaves of a quadtree over a regular grid of points and checks that a box finds its
 * points without visiting much of the tree.
 */
#include <gtest/gtest.h>

#include <vector>

#include "geometry/space/QuadtreeIntersectIt.h"

namespace krGeom {
namespace {

using krLinear::Point;

TEST(QuadtreeIntersectIt, FindsThePointsOfABox) {
  std::vector<float> grid;
  for (int i = 0; i < 1600; ++i) grid.insert(grid.end(), {i % 40 + 0.5f, i / 40 + 0.5f});
  const Quadtree tree(1600, grid.data(), BoundingBox(Point(0, 0, 0), Point(40, 40, 1)));
  // The box is far above the tree in z, which must not matter. It holds x from 3.5 to 8.5 at y =
  // 7.5, six points.
  const BoundingBox box(Point(3, 7, 50), Point(9, 8, 60)),
      outside(Point(41, 0, 0), Point(50, 9, 0));
  int inside = 0, voxel = -1, points = 0;
  for (QuadtreeIntersectIt it(tree, box); it.valid(); it.next()) {
    // Rising numbers also show that no leaf comes twice.
    EXPECT_GT(it.get().voxel(), voxel);
    voxel = it.get().voxel();
    points += it.get().numPoints();
    for (int k = 0; k < it.get().numPoints(); ++k) {
      const float* p = &grid[2 * tree.pointIndices()[it.get().firstPoint() + k]];
      inside += 3 < p[0] && p[0] < 9 && 7 < p[1] && p[1] < 8;
    }
  }
  EXPECT_EQ(inside, 6);
  EXPECT_LT(points, 100);
  EXPECT_FALSE(QuadtreeIntersectIt(tree, outside).valid());
  EXPECT_FALSE(QuadtreeIntersectIt().valid());
}

}  // namespace
}  // namespace krGeom
