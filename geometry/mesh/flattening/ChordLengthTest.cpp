/*
 * Compares both chord length mappings with values worked out by hand on a small uneven grid, then
 * on a cone whose first row has no length. The longest lines are measured on the same small grid
 * and on a single sample. The last test covers meshInterpolate, on a mesh's texture coordinates
 * and directly on a channel.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "geometry/mesh/elements/MeshInterpolate.h"
#include "geometry/mesh/flattening/ChordLength.h"

namespace krGeom {
namespace {

// Three columns at x = 0, 1 and 4, two rows 2 apart.
GridMesh makeGrid() {
  GridMesh grid(3, 2);
  const float x[] = {0, 1, 4};
  for (int i = 0; i < 6; ++i) grid.getVertices()[i] = {x[i % 3], float(i / 3 * 2), 0};
  return grid;
}

TEST(ChordLength, BothWays) {
  ChordLengthParameterization chords;
  chords.measureChordLengths(makeGrid(), {krLinear::Point2(0, 0), krLinear::Point2(2, 10)});

  PointMesh points;
  points.resizeVertexArray(4);
  MeshAttributes &uvs = *points.allocAttributes("from", 2), &out = *points.allocAttributes("to", 2);
  // The middle column has parameter 1 but chord 1 / 4, as the row is 4 long. The last pair lies
  // outside the range and comes back as its fractions, 4 / 2 and 5 / 10.
  const MeshUV from[] = {{1, 5}, {2, 10}, {0.5f, 0}, {4, 5}};
  const MeshUV to[] = {{0.25f, 0.5f}, {1, 1}, {0.125f, 0}, {2, 0.5f}};
  std::copy_n(from, 4, uvs.asMeshUV());
  chords.createChordLengthMapping(uvs, out);
  for (int i = 0; i < 4; ++i) {
    EXPECT_FLOAT_EQ(out.asMeshUV()[i].u, to[i].u);
    EXPECT_FLOAT_EQ(out.asMeshUV()[i].v, to[i].v);
  }

  PointMesh texels;
  texels.resizeVertexArray(5 * 3);
  MeshAttributes& parameters = *texels.allocAttributes("uv", 2);
  chords.invertChordLengthMapping(5, 3, 0, parameters);
  // The texels stand at chords 0, 0.25, 0.5, 0.75 and 1. Chord 0.5 is a third of the way from 0.25
  // to 1, hence a third of the way from parameter 1 to 2.
  const float u[] = {0, 1, 4 / 3.f, 5 / 3.f, 2};
  for (int i = 0; i < 15; ++i) {
    EXPECT_NEAR(parameters.asMeshUV()[i].u, u[i % 5], 1e-5);
    // Integer division comes first: the three rows expect 0, 5 and 10.
    EXPECT_NEAR(parameters.asMeshUV()[i].v, float(i / 5 * 5), 1e-5);
  }
  chords.invertChordLengthMapping(6, 3, 0, parameters);  // has no room for that
}

// The lower row is the tip of a cone. Every texel has its place all the same.
TEST(ChordLength, RowsThatShrinkToAPoint) {
  constexpr int kSize = 9;
  GridMesh cone(kSize, 4);
  for (int i = 0; i < 4 * kSize; ++i) {
    // Height is also the radius, so all samples of row 0 coincide. Elsewhere the steps along a row
    // are equal, as are those along a column, so chord lengths equal parameters and each texel
    // expects its own position.
    const float angle = 0.7f * float(i % kSize), height = float(i / kSize);
    cone.getVertices()[i] = {height * std::cos(angle), height * std::sin(angle), height};
  }
  ChordLengthParameterization chords;
  chords.measureChordLengths(cone, {krLinear::Point2(0, 0), krLinear::Point2(1, 1)});
  PointMesh texels;
  texels.resizeVertexArray(50 * 50);
  const MeshUV* uvs = texels.allocAttributes("uv", 2)->asMeshUV();
  chords.invertChordLengthMapping(50, 50, 0, *texels.getAttributes("uv"));
  for (int i = 0; i < 50 * 50; ++i) {
    ASSERT_NEAR(uvs[i].u, (i % 50) / 49.0, 1e-5) << i;
    ASSERT_NEAR(uvs[i].v, (i / 50) / 49.0, 1e-5) << i;
  }
}

TEST(ChordLength, LongestLines) {
  float row, column;
  measureMaximumChordLengths(makeGrid(), row, column);
  EXPECT_EQ(row, 4);
  EXPECT_EQ(column, 2);
  // One sample has no edges, so both lengths must be set to 0.
  measureMaximumChordLengths(GridMesh(1, 1), row, column);
  EXPECT_EQ(row + column, 0);
}

TEST(MeshInterpolate, WeightsCorners) {
  CompactMesh mesh;
  mesh.resizeVertexArray(4);
  const MeshTriangle triangle{{3, 1, 2}};
  mesh.copyTriangles(1, &triangle);
  MeshUV uv;
  // Without texture coordinates the result is expected to be 0.
  meshInterpolate(mesh, 0, 0.25f, 0.5f, uv);
  EXPECT_EQ(uv.u, 0);
  mesh.allocUVArray();
  for (int v = 0; v < 4; ++v) mesh.getUVs()[v] = {float(v), float(v * v)};
  // The corners 3, 1, 2 weigh 0.25, 0.25 and 0.5: u = 0.75 + 0.25 + 1 = 2 and v = 2.25 + 0.25 + 2
  // = 4.5.
  meshInterpolate(mesh, 0, 0.25f, 0.5f, uv);
  EXPECT_EQ(uv.u, 2);
  EXPECT_EQ(uv.v, 4.5f);
  MeshAttributes& uvs = *mesh.getAttributes("uvs");
  // Source and target are the same channel here; element 0 is none of the three corners read.
  meshInterpolate(uvs, 3, 1, 2, 0.25f, 0.5f, uvs, 0);
  EXPECT_EQ(mesh.getUVs()[0].v, 4.5f);
}

}  // namespace
}  // namespace krGeom
