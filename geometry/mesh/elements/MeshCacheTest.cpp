#include <gtest/gtest.h>

#include <algorithm>
#include <memory>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/mesh/elements/MeshCache.h"
#include "geometry/mesh/queries/OctreePartition.h"
#include "krThread/Pool.h"

namespace krGeom {
namespace {

void sendModified(CompactMesh& mesh) {
  MeshModification modification(&mesh, MeshModification::kAttributesChanged, nullptr);
  mesh.modified(modification);
}

TEST(MeshCache, KeepsUntilTheMeshChanges) {
  CompactMesh mesh = test::makeTriangleSoup(50, 0.1f);
  const CompactMesh copy = mesh;
  SimpleMeshCache cache;
  const auto tris = cache.getAdjTris(mesh);
  const auto octreeTris = cache.getOctreeTris(mesh);
  EXPECT_EQ(cache.getAdjTris(mesh).get(), tris.get());
  EXPECT_EQ(cache.getOctreeTris(mesh).get(), octreeTris.get());
  EXPECT_EQ(cache.getOctree(mesh, 99)->numVoxels(), octreeTris->numVoxels());
  EXPECT_EQ(cache.getBoundaries(mesh)->size(), 50);
  EXPECT_NE(cache.getAdjTris(copy).get(), tris.get());
  const auto ofCopy = cache.getAdjTris(copy);

  for (int i = 0; i < 3; ++i) {
    sendModified(mesh);
    EXPECT_NE(cache.getAdjTris(mesh).get(), tris.get());
  }
  EXPECT_EQ(mesh.getModifiedSignal().numConnections(), 1);
  EXPECT_EQ(tris->numTris(0), 1);  // still ours
  EXPECT_EQ(cache.getAdjTris(copy).get(), ofCopy.get());
  cache.clear();
  EXPECT_NE(cache.getAdjTris(copy).get(), ofCopy.get());
}

TEST(MeshCache, EitherMayDieFirst) {
  auto cache = std::make_unique<SimpleMeshCache>();
  auto mesh = std::make_unique<CompactMesh>();
  CompactMesh other;
  cache->getOctreeLines(*mesh);
  cache->getBoundaries(other);
  mesh.reset();
  cache.reset();
  EXPECT_EQ(other.getModifiedSignal().numConnections(), 0);
  sendModified(other);
}

// Every triangle is listed in each leaf that it enters, on any number of threads.
TEST(OctreePartition, AgreesWithTestingAllLeaves) {
  CompactMesh mesh = test::makeTriangleSoup(2000, 0.2f);
  mesh.resizeLineArray(mesh.getNumTriangles());
  for (int i = 0; i < mesh.getNumLines(); ++i) mesh.getLines()[i] = {{3 * i, 3 * i + 1}};
  const Octree octree = test::makeOctree(mesh);
  const OctreeTris expected = test::findOctreeTris(mesh, octree);
  krThread::Pool pool(4);
  for (krUtil::ThreadPool* installed : {(krUtil::ThreadPool*)nullptr, (krUtil::ThreadPool*)&pool}) {
    krUtil::ThreadPool::install(installed);
    OctreeTris tris;
    OctreeLines lines;
    computeOctreeTris(mesh, octree, tris);
    meshOctreeLines(mesh, octree, lines);
    for (int leaf = 0; leaf < octree.numVoxels(); ++leaf) {
      const int *first = tris.firstTri(leaf), *last = first + tris.numTris(leaf);
      const int* slow = expected.firstTri(leaf);
      ASSERT_TRUE(std::equal(first, last, slow, slow + expected.numTris(leaf)));
      const int* line = lines.firstLine(leaf);
      ASSERT_TRUE(std::includes(first, last, line, line + lines.numLines(leaf)));
    }
  }
  krUtil::ThreadPool::install(nullptr);
}

}  // namespace
}  // namespace krGeom
