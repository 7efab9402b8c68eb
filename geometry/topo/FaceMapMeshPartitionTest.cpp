#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/topo/FaceMapMeshPartition.h"

namespace krGeom {
namespace {

TEST(FaceMapMeshPartition, OneSubsetForEachFace) {
  const CompactMesh mesh = test::makeSheet(3);  // 8 triangles
  TopoMesh topo;
  TopoMeshVertex v[4];
  for (TopoMeshVertex& i : v) i = topo.allocVertex({});
  const TopoMeshFace a = topo.allocTriangle(v[0], v[1], v[2]);
  const TopoMeshFace b = topo.allocTriangle(v[1], v[2], v[3]);
  const TopoMeshFace c = topo.allocTriangle(v[2], v[3], v[0]);
  kr::unordered_map<int, TopoMeshFace> faceMap;
  faceMap[0] = a;
  faceMap[1] = b;
  faceMap[2] = a;
  faceMap[3] = {};
  faceMap[99] = c;  // no triangle has this number
  Remap numbers(8, 4);
  for (int t = 0; t < 7; ++t) numbers.set(t, t / 2);

  FaceMapMeshPartition partition(mesh, faceMap, numbers);
  kr::unordered_map<TopoMeshFace, kr::Reference<MeshSubset>> subsets;
  EXPECT_EQ(partition.partition(subsets, 0).size(), 3);
  ASSERT_EQ(subsets.size(), 3);
  const auto triangles = [&](TopoMeshFace f) {
    return std::vector<int>(subsets[f]->getTriangles(),
                            subsets[f]->getTriangles() + subsets[f]->getNumTriangles());
  };
  EXPECT_THAT(triangles(a), testing::UnorderedElementsAre(0, 1, 4, 5));
  EXPECT_THAT(triangles(b), testing::ElementsAre(2, 3));
  EXPECT_THAT(triangles(c), testing::ElementsAre());
  EXPECT_EQ(std::vector<int>(subsets[b]->getVertices(), subsets[b]->getVertices() + 4),
            (std::vector<int>{1, 2, 4, 5}));

  EXPECT_TRUE(partition.partition(subsets, 0).isEmpty());
  EXPECT_TRUE(subsets.isEmpty());
}

}  // namespace
}  // namespace krGeom
