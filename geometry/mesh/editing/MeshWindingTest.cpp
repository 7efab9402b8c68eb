#include <gtest/gtest.h>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/editing/MeshWinding.h"

namespace krGeom {
namespace {

// The triangles of everything but the triangle list, each from its smallest corner on.
std::vector<std::vector<int>> runTriangles(CompactMesh mesh) {
  mesh.deleteTriangles();
  mesh.fullyPopulateTriangleArray();
  std::vector<std::vector<int>> result;
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    auto& corners = mesh.getTriangles()[t].vertices;
    std::rotate(corners, std::min_element(corners, corners + 3), corners + 3);
    result.emplace_back(corners, corners + 3);
  }
  std::ranges::sort(result);
  return result;
}

TEST(MeshWinding, TurnsEverything) {
  CompactMesh mesh = test::makeSheet(4);
  mesh.allocTriangleNormalArray();
  mesh.getTriangleNormals()[0] = {0, 0, 1};
  mesh.getTriStrips() = MeshSequence({{0, 4, 1, 5, 2, 6}, {4, 8, 5, 9}, {8, 12, 9}, {3, 2}, {}});
  mesh.getTriFans() = MeshSequence({{15, 10, 11, 14}});
  mesh.getPolys() = MeshSequence({{5, 6, 10, 9}});
  const auto before = runTriangles(mesh);
  const test::MeshListener listener(mesh);
  meshReverseWinding(mesh, false);
  EXPECT_EQ(listener.type, MeshModification::kContentChanged);
  EXPECT_EQ(mesh.getTriangles()[0][0], 1);
  EXPECT_EQ(mesh.getNormals()[0].z, 1);
  EXPECT_EQ(mesh.getTriangleNormals()[0].z, -1);
  EXPECT_EQ(mesh.getNumTriStrips(), 6);  // that of six vertices was cut
  auto expected = before;
  for (auto& corners : expected) std::swap(corners[1], corners[2]);
  std::ranges::sort(expected);
  EXPECT_EQ(runTriangles(mesh), expected);
  meshReverseWinding(mesh, true);
  EXPECT_EQ(mesh.getNormals()[0].z, -1);
  EXPECT_EQ(runTriangles(mesh), before);
}

TEST(MeshWinding, TurnsOnePiece) {
  CompactMesh mesh = test::makeSheet(3);
  const MeshTriangle apart[] = {{{0, 1, 4}}, {{0, 4, 3}}, {{5, 8, 7}}};
  mesh.copyTriangles(3, apart);
  MeshAdjTris adjacency;
  meshAdjTris(mesh, adjacency);
  meshReverseWinding(mesh, adjacency, 1);
  EXPECT_EQ(mesh.getTriangles()[0][0], 1);
  EXPECT_EQ(mesh.getTriangles()[2][0], 5);
  EXPECT_EQ(mesh.getNormals()[4].z, -1);  // once, though two triangles meet there
  EXPECT_EQ(mesh.getNormals()[5].z, 1);
}

}  // namespace
}  // namespace krGeom
