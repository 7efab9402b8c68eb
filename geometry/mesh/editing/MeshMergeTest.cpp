#include <gtest/gtest.h>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/editing/MeshMerge.h"
#include "geometry/mesh/measuring/MeshMass.h"
#include "geometry/mesh/repair/MeshConvexBoundary.h"
#include "geometry/mesh/repair/MeshOrient.h"
#include "krUtil/Progress.h"

namespace krGeom {
namespace {

TEST(MeshMerge, SheetsJoinAtTheirEdges) {
  CompactMesh sheet = test::makeSheet(11), result = sheet;
  result.getSelectedVertices().resize(121);
  result.getSelectedVertices().setBit(120);
  result.getLineStrips() = MeshSequence({{0, 120}});
  krLinear::AffineMatrixFlt beside;
  beside.translate(10.001f, 0, 0);
  krUtil::Progress progress;
  const kr::list<MeshPlacement> sources = {{beside, &sheet}, {{}, nullptr}, {{}, &sheet}};
  MeshMerge(result, sources, 0.01f).merge(progress);
  EXPECT_EQ(result.getNumVertices(), 121 + 110);
  EXPECT_EQ(result.getNumTriangles(), 600);
  EXPECT_EQ(progress.get(), 1);
  for (int t = 0; t < 200; ++t) {  // the last sheet lies on the first
    for (int i = 0; i < 3; ++i) {
      EXPECT_EQ(result.getTriangles()[t][i], result.getTriangles()[t + 400][i]);
      EXPECT_EQ(result.getVertices()[result.getTriangles()[t][i]],
                sheet.getVertices()[sheet.getTriangles()[t][i]]);
    }
  }
  EXPECT_EQ(result.getNormals()[230].z, 1);
  const int corner = result.getLineStripPoints()[1];
  EXPECT_EQ(result.getVertices()[corner], sheet.getVertices()[120]);
  EXPECT_TRUE(result.getSelectedVertices().isBitSet(corner));

  CompactMesh fresh;
  MeshMerge(fresh, sources, 0.01f).merge(progress);
  EXPECT_EQ(fresh.getNumVertices(), 231);
  EXPECT_TRUE(fresh.getNormals());
  MeshMerge(fresh, {}, 0).merge(progress);
  EXPECT_EQ(fresh.getNumVertices(), 231);
}

TEST(MeshMerge, MirrorImagesFaceTheSameWay) {
  CompactMesh half = test::makeSheet(4);
  krLinear::AffineMatrixFlt mirror;
  mirror.scale(-1, 1, 1);
  krUtil::Progress progress;
  CompactMesh whole;
  MeshMerge(whole, {{{}, &half}, {mirror, &half}}, 0).merge(progress);
  EXPECT_EQ(whole.getNumVertices(), 28);
  MeshAdjTris adjacency;
  meshAdjTris(whole, adjacency);
  EXPECT_TRUE(meshOriented(whole, adjacency));
  for (int v = 0; v < whole.getNumVertices(); ++v) EXPECT_EQ(whole.getNormals()[v].z, 1);
}

TEST(MeshConvexBoundary, FillsNotches) {
  // A square with a deep notch from above, triangulated around its lowest point.
  const MeshVertex vertices[] = {{0, 0, 0}, {4, 0, 0},    {4, 4, 0}, {2.5f, 2, 0},
                                 {2, 1, 0}, {1.5f, 2, 0}, {0, 4, 0}};
  const MeshTriangle triangles[] = {
      {{0, 1, 4}}, {{1, 3, 4}}, {{1, 2, 3}}, {{0, 4, 5}}, {{0, 5, 6}}};
  CompactMesh mesh(7, vertices, nullptr, nullptr, nullptr);
  mesh.copyTriangles(5, triangles);
  mesh.allocTriangleNormalArray();
  mesh.getPolys() = MeshSequence({{0, 1, 2, 3, 4, 5, 6}});
  kr::vector<int> loop;
  ASSERT_EQ(meshBoundaryMakeConvex(mesh, loop), 0);
  EXPECT_EQ(loop, (kr::vector<int>{0, 1, 2, 6}));
  ASSERT_EQ(mesh.getNumTriangles(), 8);
  EXPECT_EQ(mesh.getTriangleNormals()[7].z, 1);
  EXPECT_EQ(mesh.getNumPolys(), 0);  // they don't show the new triangles
  double area = 0;
  for (int t = 0; t < 8; ++t) {
    const auto [a, b, c] = mesh.getTriangles()[t].vertices;
    const krLinear::Vector u = vertices[b].asPoint() - vertices[a].asPoint();
    const krLinear::Vector v = vertices[c].asPoint() - vertices[a].asPoint();
    EXPECT_GE(cross(u, v).z, 0);
    area += cross(u, v).z / 2;
  }
  EXPECT_NEAR(area, 16, 1e-9);
  EXPECT_EQ(meshBoundaryMakeConvex(mesh, loop), 0);
  EXPECT_EQ(mesh.getNumTriangles(), 8);

  CompactMesh empty;
  EXPECT_EQ(meshBoundaryMakeConvex(empty, loop), -1);
}

kr::Reference<CompactMesh> makeBox() {
  kr::Reference<CompactMesh> box(new CompactMesh);
  box->resizeVertexArray(8);
  for (int v = 0; v < 8; ++v) {
    box->getVertices()[v] = {v & 1 ? 3.f : 1.f, v & 2 ? 3.f : 2.f, v & 4 ? 4.f : 3.f};
  }
  const int corners[] = {0, 2, 1, 1, 2, 3, 4, 5, 6, 5, 7, 6, 0, 1, 4, 1, 5, 4,
                         2, 6, 3, 3, 6, 7, 0, 4, 2, 2, 4, 6, 1, 3, 5, 3, 7, 5};
  box->copyTriangles(12, corners);
  return box;
}

TEST(MeshMass, OfABox) {
  const MeshMassCalculator mass({makeBox()});
  EXPECT_NEAR(mass.calculateArea(), 10, 1e-6);
  EXPECT_NEAR(mass.calculateVolume(), 2, 1e-12);
  double x, y, z;
  for (const auto axis : {MeshMassCalculator::kX, MeshMassCalculator::kY, MeshMassCalculator::kZ}) {
    mass.calculateFirstMom(x, y, z, axis);
    EXPECT_NEAR(x, 4, 1e-12);
    EXPECT_NEAR(y, 5, 1e-12);
    EXPECT_NEAR(z, 7, 1e-12);
    mass.calculateSecondMom(x, y, z, axis);
    EXPECT_NEAR(x, 26 / 3.0, 1e-12);
    EXPECT_NEAR(y, 38 / 3.0, 1e-12);
    EXPECT_NEAR(z, 74 / 3.0, 1e-12);
  }

  const kr::Reference<CompactMesh> far = makeBox();
  for (int v = 0; v < 8; ++v) far->getVertices()[v].x += 65536;
  const MeshMassCalculator farMass({far});
  double x2, y2, z2;
  farMass.calculateFirstMom(x, y, z, MeshMassCalculator::kX);
  farMass.calculateSecondMom(x2, y2, z2, MeshMassCalculator::kX);
  EXPECT_NEAR(x2 - x * x / 2, 2 / 3.0, 1e-5);  // around its centre

  MeshMassCalculator({makeBox(), new CompactMesh}).calculateCentroid(x, y, z);
  EXPECT_NEAR(x, 2, 1e-12);
  MeshMassCalculator(kr::list<kr::Reference<CompactMesh>>()).calculateCentroid(x, y, z);
  EXPECT_EQ(x, 0);
}

}  // namespace
}  // namespace krGeom
