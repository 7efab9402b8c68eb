/*
 * Compares the octree walks with plain enumeration, on a tree of random points that the fixed seed
 * makes the same for each test. A full walk by OctreeLeafIterator serves as the reference for the
 * shape walks, once it has been checked itself to give every voxel exactly once. Order is tested
 * separately, by distance for the closest walk and along the ray for the ray walk.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

#include "geometry/space/OctreeIterators.h"

namespace krGeom {
namespace {

using krLinear::Point;
using krLinear::PointFlt;
using krLinear::Vector;

class OctreeIterators : public testing::Test {
 protected:
  static Octree makeTree(int n) {
    std::mt19937 random(1);
    std::uniform_real_distribution<float> number(-1, 1);
    std::vector<float> points(3 * n);
    // The product of two numbers crowds the points toward zero on each axis, so the tree is not
    // evenly filled.
    for (float& x : points) x = number(random) * std::abs(number(random));
    return {n, points.data(), BoundingBox(PointFlt(), 1), true, 8};
  }
  template <class Iterator>
  static std::vector<int> collect(Iterator& it) {
    std::vector<int> voxels;
    for (; it.valid(); it.next()) voxels.push_back(it.get().voxel());
    return voxels;
  }
  // The same leaves as by testing every one.
  template <class Shape>
  void expectLeavesThatMeet(const Shape& shape) {
    std::vector<int> expected;
    for (OctreeLeafIterator it(m_tree); it.valid(); it.next()) {
      // Uses the same test as the walk, so what is checked is that no branch is lost, not the
      // geometry of the test.
      if (OctreeShape<Shape>::meets(it.get(), shape)) expected.push_back(it.get().voxel());
    }
    std::sort(expected.begin(), expected.end());
    OctreeShapeIterator<Shape> it(m_tree);
    EXPECT_FALSE(it.valid());
    it.reset(shape);
    std::vector<int> found = collect(it);
    std::sort(found.begin(), found.end());
    EXPECT_EQ(found, expected);
    // Keeps the comparison from being empty of meaning: the shape must meet several leaves, but
    // not the whole tree.
    EXPECT_GT(found.size(), 1u);
    EXPECT_LT(int(found.size()), m_tree.numVoxels());
  }

  const Octree m_tree = makeTree(3000);
};

TEST_F(OctreeIterators, EveryLeafOnce) {
  OctreeLeafIterator leaves(m_tree);
  OctreeClosestIt closest(m_tree, Point(.1, .2, .3));
  std::vector<int> all(m_tree.numVoxels());
  for (int i = 0; i < m_tree.numVoxels(); ++i) all[i] = i;
  EXPECT_THAT(collect(leaves), testing::UnorderedElementsAreArray(all));
  EXPECT_THAT(collect(closest), testing::UnorderedElementsAreArray(all));
}

TEST_F(OctreeIterators, NearestFirst) {
  OctreeClosestIt it;
  for (const Point p : {Point(0, 0, 0), Point(3, .5, -2)}) {
    it.reset(m_tree, p);
    // The leaves fill the root's box, so the nearest leaf is exactly as near as that box. From (3,
    // .5, -2) the gaps are 2 and 1, which makes 5.
    EXPECT_EQ(it.getDistance2(), BoundingBox(PointFlt(), 1).distance2(p));
    for (double last = 0; it.valid(); it.next()) {
      EXPECT_EQ(it.getDistance2(), it.get().distance2(p));
      EXPECT_GE(it.getDistance2(), last);
      last = it.getDistance2();
    }
  }
}

TEST_F(OctreeIterators, LeavesThatMeetAShape) {
  expectLeavesThatMeet(BoundingBox(Point(-.2, 0, .1), Point(.1, .4, .2)));
  expectLeavesThatMeet(Sphere(Point(.5, .5, 0), .4));
  expectLeavesThatMeet(Ray(PointFlt(.1f, -2, .3f), Vector(-.1, 1, -.2)));
  Point corners[8];
  // Four corners at x = -2, then four at x = 2. Within each four, y and z run around the
  // rectangle: (0, 0), (.2, 0), (.2, .3), (0, .3).
  for (int i = 0; i < 8; ++i) corners[i] = {i < 4 ? -2. : 2., (i + 1) & 2 ? .2 : 0, i & 2 ? .3 : 0};
  expectLeavesThatMeet(Frustum(corners));
}

// From front to back: what a ray meets in one cell lies before what it meets in a later one.
TEST_F(OctreeIterators, RaysVisitCellsInOrder) {
  const Ray ray(PointFlt(.9f, .8f, 1.5f), Vector(-1, -.9, -1.2));
  float last = 0;
  for (OctreeRayIntersectIt it(m_tree, ray); it.valid(); it.next()) {
    // By now last has been moved in small steps almost to where the ray leaves the earlier cells,
    // so this cell must still be met beyond it. The first cell has nothing before it.
    EXPECT_TRUE(ray.intersects(it.get(), last, FLT_MAX) || last == 0);
    while (ray.intersects(it.get(), last + 1e-4f, FLT_MAX)) last += 1e-4f;
  }
  EXPECT_GT(last, 1);
}

TEST_F(OctreeIterators, ARootThatIsALeaf) {
  const Octree tree = makeTree(3);
  // Named objects, because the iterator keeps a pointer to its ray and refuses temporaries.
  const Ray hit(PointFlt(0, 0, 5), Vector(0, 0, -1)), miss(PointFlt(0, 0, 5), Vector(0, 0, 1));
  OctreeClosestIt closest(tree, Point(5, 5, 5));
  OctreeLeafIterator leaves(tree);
  OctreeRayIntersectIt rays(tree, hit);
  EXPECT_EQ(collect(closest), std::vector{0});
  EXPECT_EQ(collect(leaves), std::vector{0});
  EXPECT_EQ(collect(rays), std::vector{0});
  rays.reset(miss);
  // The root itself fails the test and is not pushed, so the walk ends before it begins.
  EXPECT_FALSE(rays.valid());
}

}  // namespace
}  // namespace krGeom
