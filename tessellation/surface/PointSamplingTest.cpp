/*
 * Checks the sampling of a plate with a hole, of its untrimmed surface and of a small mesh with
 * two overlapping triangles, each with a mask. The expected values can be worked out by hand.
 */
#include <gtest/gtest.h>

#include "tessellation/TestShells.h"
#include "tessellation/surface/PointSampling.h"

namespace krTess {
namespace {

using krLinear::Point;

TEST(PointSampling, FacesAndSurfacesAtGivenParameters) {
  const test::Shell plate = test::drilledPlate(0.25, 0.3);
  const krGeom::MeshUV uvs[] = {{0.125, 0.25}, {0.5, 0.5}, {2, 0.5}};  // on, in the hole, beyond
  krGeom::PointMesh target(3, nullptr, nullptr, uvs, nullptr);
  krGeom::BitVector mask;

  EXPECT_EQ(sampleFace(plate->face, target, target.UVsName, true, false, &mask), 1);
  EXPECT_TRUE(mask.isBitSet(0) && mask.numSet() == 1);
  EXPECT_EQ(target.getVertices()[0].asPoint(), Point(0.125, 0.25, 0.25));
  EXPECT_EQ(target.getVertices()[1].asPoint(), Point::origin);
  EXPECT_EQ(target.getNormals()[0].z, 1);
  EXPECT_EQ(target.getNormals()[1].z, -1);
  EXPECT_EQ(sampleFace(plate->face, target, target.UVsName, false, false, nullptr), 3);
  EXPECT_EQ(sampleFace(plate->face, target, "absent", false, false, nullptr), 0);

  // The surface knows nothing of the hole, so the second vertex counts as well. The third, at u =
  // 2, is off the domain and gets the point at its end, u = 1.
  sampleSurface(plate->face->srf, target, target.UVsName, true, true, &mask);
  EXPECT_TRUE(!mask.isBitSet(2) && mask.numSet() == 2);
  EXPECT_EQ(target.getVertices()[2].asPoint(), Point(1, 0.5, 0.25));
  EXPECT_EQ(target.getNormals()[0].z, -1);
}

TEST(PointSampling, TheLargerTriangleOfAMeshWins) {
  const krGeom::MeshVertex vertices[] = {{0, 0, 5}, {3, 0, 5}, {0, 3, 5},
                                         {0, 0, 1}, {4, 0, 1}, {0, 4, 1}};
  const krGeom::MeshUV uvs[] = {{0, 0}, {6, 0}, {0, 6}, {0, 0}, {8, 0}, {0, 8}};
  const int corners[] = {0, 1, 2, 3, 4, 5};
  krGeom::CompactMesh source(6, vertices, nullptr, uvs, nullptr);
  source.copyTriangles(2, corners);
  krGeom::GridMesh grid(4, 2);
  krGeom::BitVector mask;
  // The centres lie at u = 1, 3, 5, 7 and v = 2, 6. The larger triangle covers those with u + v up
  // to 8: three in the first row and one in the second. Vertex 1, at (3, 2), lies in both
  // triangles; z = 1 instead of 5 shows which one won.
  EXPECT_EQ(sampleMesh(&source, grid, "", true, false, &mask), 4);
  EXPECT_TRUE(mask.isBitSet(4) && !mask.isBitSet(5));
  EXPECT_EQ(grid.getVertices()[1].asPoint(), Point(1.5, 1, 1));
}

}  // namespace
}  // namespace krTess
