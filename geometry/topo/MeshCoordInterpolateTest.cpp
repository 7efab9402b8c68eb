/*
 * Takes the midpoint of two coordinates that share a triangle, an edge or just a corner, and
 * checks the triangle chosen and the position. Pairs without a common triangle, or with a
 * coordinate that is not valid, must give triangle -1.
 */
#include <gtest/gtest.h>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/topo/MeshCoordInterpolate.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

TEST(MeshCoordInterpolate, FindsTheCommonTriangle) {
  const CompactMesh sheet = test::makeSheet(4);
  MeshAdjTris adjacency;
  meshAdjTris(sheet, adjacency);
  const auto at = [&](int triangle, double x, double y) {
    MeshCoord coord;
    coord.setFromPoint(triangle, sheet.getVerticesRaw(), sheet.getTrianglesRaw(), {x, y, 0});
    return coord;
  };
  // Each square has a triangle below its diagonal from (0, 0) to (1, 1), then one above it.
  const struct {
    const char* name;
    MeshCoord a, b;
    int triangle;
  } cases[] = {
      {"same", at(0, 0.5, 0.25), at(0, 0.75, 0.25), 0},
      {"on the edge between them", at(0, 1, 0.5), at(3, 1.25, 0.75), 3},
      {"on a corner", at(0, 1, 1), at(8, 1.5, 1.25), 8},
      {"apart", at(0, 0.5, 0.25), at(2, 1.5, 0.25), -1},
      {"not valid", at(0, 0.5, 0.25), MeshCoord(), -1},
  };
  for (const auto& c : cases) {
    const MeshCoord middle = meshCoordInterpolate(sheet, adjacency, 0.5, c.a, 0.5, c.b, 1e-6);
    EXPECT_EQ(middle.triangle, c.triangle) << c.name;
    // Without a triangle there is no position to evaluate.
    if (c.triangle < 0) continue;
    const krLinear::Point p = middle.evaluate(sheet.getVertices(), sheet.getTriangles());
    const krLinear::Point a = c.a.evaluate(sheet.getVertices(), sheet.getTriangles());
    const krLinear::Point b = c.b.evaluate(sheet.getVertices(), sheet.getTriangles());
    EXPECT_TRUE(krLinear::equivalent(p, krLinear::combine(a, b), 1e-12)) << c.name;
  }
}

}  // namespace
}  // namespace krGeom
