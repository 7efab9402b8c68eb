/*
 * Checks the spread of grid points by the first and last one, which hold the extremes of both
 * axes, and the projection of a small moved sheet to x and y.
 */
#include <gtest/gtest.h>

#include <memory>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/mesh/flattening/GridParameterization.h"
#include "geometry/mesh/queries/MeshOrthoProj.h"

namespace krGeom {
namespace {

TEST(GridParameterization, SpreadsPoints) {
  // For 3 by 2 points with inset 0.5, v has 1 + 1 = 2 cells, so it starts at half a cell, 0.25.
  const struct {
    int width, height;
    double inset;
    MeshUV first, last;
  } cases[] = {
      {3, 2, 0, {0, 0}, {1, 1}},
      {3, 2, 0.5, {1 / 6.f, 0.25f}, {5 / 6.f, 0.75f}},
      {1, 2, 0, {0.5f, 0}, {0.5f, 1}},
      {1, 1, 0.5, {0.5f, 0.5f}, {0.5f, 0.5f}},
  };
  for (const auto& c : cases) {
    GridMesh grid(c.width, c.height);
    createUniformParameterization(grid, PointMesh::UVsName, {{0, 0}, {1, 1}}, c.inset);
    const MeshUV *first = grid.getUVs(), *last = first + c.width * c.height - 1;
    EXPECT_NEAR(first->u, c.first.u, 1e-6);
    EXPECT_NEAR(first->v, c.first.v, 1e-6);
    EXPECT_NEAR(last->u, c.last.u, 1e-6);
    EXPECT_NEAR(last->v, c.last.v, 1e-6);
  }
  GridMesh grid(2, 2), empty(0, 5);
  // As floats 0.7 falls below and 0.3 rises above its double, so these bounds fail without the
  // step inwards; hence no tolerance below.
  createUniformParameterization(grid, PointMesh::UVsName, {{0.1, 0.7}, {0.3, 0.9}}, 0);
  EXPECT_TRUE(grid.getUVs()[0].u >= 0.1 && grid.getUVs()[3].u <= 0.3);
  EXPECT_TRUE(grid.getUVs()[0].v >= 0.7 && grid.getUVs()[3].v <= 0.9);
  // Width 0 leaves nothing to write.
  createUniformParameterization(empty, PointMesh::UVsName, {{0, 0}, {1, 1}}, 0);
}

TEST(MeshOrthoProj, KeepsTwoCoordinates) {
  krLinear::AffineMatrixFlt matrix;
  matrix.translate(5, 6, 7);
  const std::unique_ptr<float[]> points(meshOrthoProj(test::makeSheet(2), matrix));
  // Four points give eight floats; the shift of 7 in z leaves no trace.
  EXPECT_EQ(std::vector<float>(points.get(), points.get() + 8),
            std::vector<float>({5, 6, 6, 6, 5, 7, 6, 7}));
}

}  // namespace
}  // namespace krGeom
