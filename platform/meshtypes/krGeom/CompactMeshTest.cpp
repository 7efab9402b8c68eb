/*
 * Checks how runs become triangles and lines, what happens to lengths that do not fit the points,
 * and how normals and selection follow the triangle array. The meshes get no vertices; the tests
 * look at indices and at the arrays beside them.
 */
#include <gtest/gtest.h>

#include <initializer_list>
#include <vector>

#include "krGeom/CompactMesh.h"

namespace krGeom {
namespace {

std::vector<int> trianglesOf(const CompactMesh& mesh) {
  return {mesh.getTrianglesRaw(), mesh.getTrianglesRaw() + 3 * mesh.getNumTriangles()};
}

MeshSequence runs(std::initializer_list<kr::vector<int>> runs) { return MeshSequence(runs); }

TEST(CompactMesh, FillsTrianglesAndLinesFromRuns) {
  CompactMesh mesh;
  // The strip {5, 6}, the empty polygon and the line strip {7} are too short to add anything.
  runs({{0, 1, 2, 3, 4}, {5, 6}}).swap(mesh.getTriStrips());
  runs({{7, 8, 9, 10}}).swap(mesh.getTriFans());
  runs({{}, {1, 2, 3}}).swap(mesh.getPolys());
  runs({{4, 5, 6}, {7}, {8, 9}}).swap(mesh.getLineStrips());
  // Without triangles the polygons count, the empty one included.
  EXPECT_EQ(mesh.getNumPrimitives(), 2);
  mesh.fullyPopulateTriangleArray();
  mesh.fullyPopulateLineArray();
  // Three triangles come from the strip, the second with its first two corners exchanged, then two
  // from the fan and one from the polygon.
  const std::vector<int> all = {0, 1, 2, 2, 1, 3, 2, 3, 4, 7, 8, 9, 7, 9, 10, 1, 2, 3};
  EXPECT_EQ(trianglesOf(mesh), all);
  EXPECT_EQ(std::vector<int>(mesh.getLinesRaw(), mesh.getLinesRaw() + 2 * mesh.getNumLines()),
            (std::vector<int>{4, 5, 5, 6, 8, 9}));

  // Filling the array again would now give only four triangles.
  mesh.deleteTriFans();
  mesh.fullyPopulateTriangleArray();
  EXPECT_EQ(trianglesOf(mesh), all) << "an existing list stays";
  EXPECT_EQ(mesh.getNumPrimitives(), 6);
}

TEST(CompactMesh, RunsEndWithTheirPoints) {
  CompactMesh mesh;
  runs({{0, 1, 2}, {3, 4, 5}, {6, 7}}).swap(mesh.getPolys());
  // The eight points are shared out as 0, 8 and 0, so a single polygon gives 8 - 2 = 6 triangles.
  std::ranges::copy(std::initializer_list<int>{-4, 2000000000, 5}, mesh.getPolyLengths());
  mesh.fullyPopulateTriangleArray();
  EXPECT_EQ(mesh.getNumTriangles(), 6);
  EXPECT_EQ(trianglesOf(mesh).back(), 7);
}

TEST(CompactMesh, NormalsAndSelectionFollowTheTriangles) {
  CompactMesh mesh;
  const int corners[] = {0, 1, 2, 3, 4, 5, 6, 7, 8};
  // Asked for before there are triangles, the normals have no memory yet, but copyTriangles()
  // makes room for three.
  mesh.allocTriangleNormalArray();
  EXPECT_FALSE(mesh.getTriangleNormals() || mesh.getTriangles() || mesh.hasSurfaceData());
  mesh.copyTriangles(3, corners);
  mesh.getTriangleNormals()[1].set(0., 1., 0.);
  mesh.getSelectedTriangles().resize(3);
  mesh.getSelectedTriangles().setBit(2);
  // Triangles 1 and 2 move to places 0 and 1. Normals do not move along: the one set at place 1
  // stays there. The selected bit 2 is cut off.
  mesh.copyTriangles(2, mesh.getTriangles() + 1);  // its own
  EXPECT_EQ(trianglesOf(mesh), (std::vector<int>{3, 4, 5, 6, 7, 8}));
  EXPECT_EQ(mesh.getTriangleNormals()[1].y, 1);
  EXPECT_EQ(mesh.getSelectedTriangles().size(), 2);
  EXPECT_EQ(mesh.getSelectedTriangles().numSet(), 0);

  CompactMesh copy, other;
  copy = mesh;
  copy.swap(other);
  EXPECT_EQ(trianglesOf(other), trianglesOf(mesh));
  mesh.deleteTriangles();
  EXPECT_FALSE(mesh.getTriangleNormals());
  // New triangles must not revive the normals that were deleted.
  mesh.resizeTriangleArray(1);
  EXPECT_FALSE(mesh.getTriangleNormals());
  EXPECT_LT(sizeof(CompactMesh), 1000u);
}

}  // namespace
}  // namespace krGeom
