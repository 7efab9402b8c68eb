/*
 * Walks octrees and a quadtree with their iterators and checks what the leaves hold. collectLeaves
 * visits the cells depth first and records each leaf with its point indices; the tests then count
 * points, add up volumes and compare depths. Besides random points there are sets that strain the
 * splitting: empty, coincident, flat, outside the box or not numbers.
 */
#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "krGeom/Octree.h"

namespace krGeom {
namespace {

struct Leaf {
  OctreeIterator cell;
  std::vector<int> points;
};

void collectLeaves(const Octree& tree, const OctreeIterator& cell, std::vector<Leaf>& leaves) {
  if (cell.isLeaf()) {
    const int* first = tree.pointIndices() + cell.firstPoint();
    // The builder numbers leaves in the same child order as this walk, so the next number equals
    // the count so far.
    EXPECT_EQ(cell.voxel(), int(leaves.size()));
    leaves.push_back({cell, {first, first + cell.numPoints()}});
  }
  for (int child = 0; child < 8; ++child) {
    // descend moves the iterator, so each child starts from a fresh copy. In a leaf all eight
    // attempts fail and the recursion ends.
    OctreeIterator part = cell;
    if (part.descend(child)) collectLeaves(tree, part, leaves);
  }
}

double volume(const BoundingBox& box) {
  double volume = 1;
  for (int i = 0; i < 3; ++i) volume *= double(box.max[i]) - box.min[i];
  return volume;
}

TEST(Octree, LeavesTileTheBoxAndHoldEachPointOnce) {
  std::mt19937 random(1);
  std::uniform_real_distribution<float> number(-5, 10);
  std::vector<float> points(3 * 3000);
  for (float& x : points) x = number(random);
  // Reaches from -5 to 10 on each axis, the range of the random numbers.
  const BoundingBox box(krLinear::PointFlt(2.5, 2.5, 2.5), 7.5);
  const Octree tree(3000, points.data(), box, true, 10);

  std::vector<Leaf> leaves;
  collectLeaves(tree, tree.getRoot(), leaves);
  EXPECT_EQ(int(leaves.size()), tree.numVoxels());
  std::vector<int> found(3000);
  double sum = 0;
  for (const Leaf& leaf : leaves) {
    EXPECT_LE(leaf.points.size(), 10u);
    sum += volume(leaf.cell);
    for (const int p : leaf.points) {
      ++found[p];
      EXPECT_EQ(leaf.cell.distance2(krLinear::PointFlt(&points[3 * p])), 0);
    }
  }
  // Neighbouring cells share their cut planes, so the volumes add up to 15 * 15 * 15 = 3375 but
  // for rounding.
  EXPECT_NEAR(sum, volume(box), 1e-3);
  EXPECT_EQ(found, std::vector<int>(3000, 1));
}

TEST(Octree, OddSets) {
  std::vector<float> grid;
  for (int i = 0; i < 400; ++i) grid.insert(grid.end(), {float(i % 20), float(i / 20), 3});
  const std::vector<float> same(300, 1.f), broken(300, NAN);
  // Coincident points stay in the root although 100 exceed the capacity of 8. NAN points do not
  // compare equal and sink into child 0 level by level, as do the points below the box in the
  // outside case.
  const struct {
    const char* name;
    const std::vector<float>& points;
    BoundingBox box;
    bool splits;
  } cases[] = {
      {"no points", {}, BoundingBox(krLinear::PointFlt(0, 0, 0), 1), false},
      {"coincident points", same, BoundingBox(krLinear::PointFlt(0, 0, 0), 1), false},
      {"not numbers", broken, BoundingBox(krLinear::PointFlt(0, 0, 0), 1), true},
      {"a flat set", grid, BoundingBox(krLinear::Point(0, 0, 3), krLinear::Point(19, 19, 3)), true},
      {"all outside", grid, BoundingBox(krLinear::PointFlt(99, 99, 99), 1), true},
      {"an invalid box", grid, BoundingBox(), false},
  };
  for (const auto& c : cases) {
    const int n = int(c.points.size()) / 3;
    const Octree tree(n, c.points.data(), c.box, true, 8);
    std::vector<Leaf> leaves;
    collectLeaves(tree, tree.getRoot(), leaves);
    std::size_t found = 0;
    for (const Leaf& leaf : leaves) found += leaf.points.size();
    EXPECT_EQ(int(found), n) << c.name;
    EXPECT_EQ(tree.numLevels() > 1, c.splits) << c.name;
    EXPECT_LE(tree.numLevels(), 21) << c.name;
  }
  const Octree flat(400, grid.data(), cases[3].box, true, 8);
  EXPECT_TRUE(flat.getRoot().descend(3));
  // Bit 2 asks for the upper half in z, but this box begins and ends at z = 3.
  EXPECT_FALSE(flat.getRoot().descend(4)) << "would repeat child 0";
}

TEST(Octree, OrdersChildrenAlongADirection) {
  const Octree tree(0, nullptr, BoundingBox(krLinear::PointFlt(0, 0, 0), 1), true, 8);
  int order[8];
  // Only y is negative, so bit 1 is flipped in each number; a zero component counts as positive.
  tree.getNodeOrdering({1, -1, 0}, order);
  const int expected[] = {2, 3, 0, 1, 6, 7, 4, 5};
  for (int i = 0; i < 8; ++i) EXPECT_EQ(order[i], expected[i]);
}

TEST(Quadtree, SortsByXAndY) {
  std::vector<float> coords;
  for (int i = 0; i < 1000; ++i) coords.insert(coords.end(), {float(i % 40), float(i / 40)});
  const Quadtree tree(1000, coords.data(), BoundingBox(krLinear::Point(0, 0, 5), {39, 24, 6}));
  QuadtreeIterator cell = tree.getRoot();
  // Follows the upper child on both axes down to the leaf at the far corner. Point 999 at (39, 24)
  // lies there, last because a leaf's indices ascend.
  while (cell.descend(3)) {
  }
  EXPECT_EQ(tree.pointIndices()[cell.firstPoint() + cell.numPoints() - 1], 999);
  // A quadtree cuts x and y alone, so z keeps the root's range.
  EXPECT_EQ(cell.min[2], 5);
  EXPECT_LE(cell.numPoints(), 16);
  EXPECT_FALSE(QuadtreeIterator(cell).descend(0));
}

}  // namespace
}  // namespace krGeom
