/*
 * Checks the deviation's sign, scale, selection and cancelling, then two neighbouring queries: the
 * closest point on a line of mesh edges and the boxes around each vertex's triangles. The meshes
 * are small grids with a spacing of 1, so expected values can be worked out by hand. For a
 * deviation the octree comes first, then its triangles, and both must stay alive as long as the
 * object that refers to them.
 */
#include <gtest/gtest.h>

#include <cfloat>
#include <cmath>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/measuring/MeshDeviation.h"
#include "geometry/mesh/queries/MeshClosestPtOnLine.h"
#include "geometry/mesh/queries/MeshNeighbourBoxes.h"
#include "geometry/mesh/queries/OctreePartition.h"
#include "krLinear/operations.h"
#include "krUtil/Progress.h"

namespace krGeom {
namespace {

TEST(MeshDeviation, SideAndScale) {
  const CompactMesh sheet = test::makeSheet(4);
  const Octree octree = test::makeOctree(sheet);
  OctreeTris tris;
  computeOctreeTris(sheet, octree, tris);
  const MeshVertex vertices[] = {{1, 1, 1}, {2, 2, -3}, {1.5f, 0, 0}};
  const MeshNormal normals[] = {{0, 0, 1}, {0, 0, 1}, {0, 0, 1}};
  CompactMesh target(3, vertices, normals, nullptr, nullptr);
  // Scales both meshes by 2. The vertices lie 1 above, 3 below and on the sheet, so the distances
  // are 2, 6 and 0. The second normal points up to the sheet, which makes its value negative.
  krLinear::AffineMatrix matrix(2);
  MeshDeviation deviation(sheet, matrix, octree, tris, nullptr);
  float out[3];
  deviation.calculate(&target, matrix, out, true, false);  // nothing was ever selected
  EXPECT_FLOAT_EQ(out[0], 2);
  EXPECT_FLOAT_EQ(out[1], -6);
  EXPECT_EQ(out[2], 0);
  deviation.calculate(&target, matrix, out, false, true);
  EXPECT_FLOAT_EQ(out[0], -2);
  EXPECT_FLOAT_EQ(out[1], 6);

  krLinear::AffineMatrix mirror;
  mirror.scale(-1, 1, 1);
  // Both meshes are mirrored alike, so the sides stay as they were, and without the scale the
  // values are 1 and -3.
  MeshDeviation(sheet, mirror, octree, tris, nullptr).calculate(&target, mirror, out, false, false);
  EXPECT_FLOAT_EQ(out[0], 1);
  EXPECT_FLOAT_EQ(out[1], -3);

  target.getSelectedVertices().resize(3);
  target.getSelectedVertices().setBit(1);
  target.deleteNormals();
  deviation.calculate(&target, matrix, out, true, false);
  // Vertex 0 is not selected and gets the largest float. Vertex 1 is measured, but without normals
  // its 6 has no sign.
  EXPECT_EQ(out[0], FLT_MAX);
  EXPECT_FLOAT_EQ(out[1], 6);

  krUtil::Progress progress;
  progress.cancel();
  // A marker that must survive, as the calculation was cancelled before it began.
  out[1] = 7;
  MeshDeviation(sheet, matrix, octree, tris, &progress)
      .calculate(&target, matrix, out, false, false);
  EXPECT_EQ(out[1], 7);
}

// What is nearest to a place on the unstretched ramp lies farther up.
TEST(MeshDeviation, RampsThatAreStretchedUnevenly) {
  CompactMesh ramp = test::makeSheet(5);
  for (int v = 0; v < ramp.getNumVertices(); ++v) ramp.getVertices()[v].z = ramp.getVertices()[v].x;
  const Octree octree = test::makeOctree(ramp);
  OctreeTris tris;
  computeOctreeTris(ramp, octree, tris);
  const MeshVertex vertices[] = {{1, 1, 0}, {0, 2, 9}};
  const MeshNormal normals[] = {{1, 0, 0}, {1, 0, 0}};
  const CompactMesh target(2, vertices, normals, nullptr, nullptr);
  krLinear::AffineMatrix turned;
  // Floats near 1e5 are 1/128 apart, so a copy of the ramp placed there could not meet the
  // tolerance of 1e-5.
  turned.translate(7, -30, 1e5).rotateX(1).rotateZ(2);
  for (krLinear::AffineMatrix place : {krLinear::AffineMatrix(), turned}) {
    krLinear::AffineMatrix stretched = place;
    // Stretches along the ramp's own z, before the placing, so both placements expect the same
    // values.
    stretched.scale(1, 1, 4);
    float out[2];
    MeshDeviation(ramp, stretched, octree, tris, nullptr)
        .calculate(&target, place, out, false, false);
    // The stretched ramp is the plane z = 4x. From (1, 1, 0) it is |4 - 0| / √17 away, from (0, 2,
    // 9) it is |0 - 9| / √17, and there the normal along x points towards it.
    EXPECT_NEAR(out[0], 4 / std::sqrt(17), 1e-5);
    EXPECT_NEAR(out[1], -9 / std::sqrt(17), 1e-5);
  }
}

TEST(MeshClosestPtOnLine, NearestEdge) {
  const CompactMesh mesh = test::makeSheet(5);
  MeshAdjTris adjacency;
  meshAdjTris(mesh, adjacency);
  // Along the lowest row, up a column, and elsewhere a gap: 20 and 24 have no edge in common.
  const MeshClosestPtOnLine closest(mesh, adjacency, MeshSequence({{0, 1, 2, 7, 12}, {20, 24}}));
  const struct {
    krLinear::Point p, expected;
  } cases[] = {{{0.3, -1, 5}, {0.3, 0, 0}},  {{1, 0, 0}, {1, 0, 0}}, {{-3, 1, 0}, {0, 0, 0}},
               {{2.5, 1.2, 0}, {2, 1.2, 0}}, {{2, 4, 0}, {2, 2, 0}}, {{1.2, 0, 0}, {1.2, 0, 0}}};
  for (const auto& c : cases) {
    const MeshCoord coord = closest(c.p);
    ASSERT_TRUE(coord.valid());
    const krLinear::Point p = coord.evaluate(mesh.getVertices(), mesh.getTriangles());
    EXPECT_LT(distance(p, c.expected), 1e-6) << c.p.x << " " << c.p.y;
  }
  EXPECT_FALSE(MeshClosestPtOnLine(mesh, adjacency, MeshSequence())({0, 0, 0}).valid());
  // A single vertex and a repeated one make no edge, so there is nothing to be close to.
  EXPECT_FALSE(MeshClosestPtOnLine(mesh, adjacency, MeshSequence({{3}, {4, 4}}))({}).valid());
}

TEST(MeshNeighbourBoxes, HoldTheTrianglesAround) {
  CompactMesh mesh = test::makeSheet(3);
  // Adds a tenth vertex that no triangle uses.
  mesh.resizeVertexArray(10);
  MeshAdjTris adjacency;
  meshAdjTris(mesh, adjacency);
  float boxes[60];
  meshComputeNeighbourBBoxes(mesh, adjacency, boxes);
  const float corner[] = {0, 0, 0, 1, 1, 0}, middle[] = {0, 0, 0, 2, 2, 0};
  EXPECT_TRUE(std::equal(corner, corner + 6, boxes));
  // Six floats for each vertex, the minimum before the maximum: vertex 4 starts at 24 and vertex 9
  // at 54. The unused vertex keeps an inverted box, which any point would extend correctly.
  EXPECT_TRUE(std::equal(middle, middle + 6, boxes + 24));
  EXPECT_EQ(boxes[54], FLT_MAX);
  EXPECT_EQ(boxes[59], -FLT_MAX);
}

}  // namespace
}  // namespace krGeom
