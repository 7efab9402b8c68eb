/*
 * Checks distances and paths on a small sheet against a formula, with an extra vertex that no edge
 * reaches and with vertex numbers out of range.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cfloat>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/connectivity/MeshShortestPath.h"

namespace krGeom {
namespace {

TEST(MeshShortestPath, Sheet) {
  CompactMesh mesh = test::makeSheet(6);
  mesh.resizeVertexArray(37);  // one without triangles
  MeshAdjTris adjacency;
  MeshAdjVertices neighbours;
  meshAdjTris(mesh, adjacency);
  meshAdjVertices(mesh, adjacency, neighbours);

  Array<double> distances;
  Array<int> previous;
  meshSingleSourceShortestPath(mesh, neighbours, 7, distances, previous);
  for (int v = 0; v < 36; ++v) {
    // Steps from vertex 7, which is in column 1 of row 1. Vertex 21 is in column 3 of row 3, so x
    // and y are 2, the way takes two diagonals, and 4 - 2 * (2 - sqrt(2)) gives 2 * sqrt(2).
    const int x = v % 6 - 1, y = v / 6 - 1;  // only one of the diagonals has edges
    const int diagonal = x * y > 0 ? std::min(std::abs(x), std::abs(y)) : 0;
    const double expected = std::abs(x) + std::abs(y) - diagonal * (2 - std::sqrt(2));
    EXPECT_NEAR(distances[v], expected, 1e-12) << v;
    // The distance must get strictly smaller with each step back; the source alone leads to
    // itself.
    EXPECT_EQ(distances[previous[v]] < distances[v], v != 7);
  }
  EXPECT_EQ(previous[7], 7);
  EXPECT_EQ(distances[36], DBL_MAX);
  EXPECT_EQ(previous[36], -1);

  const struct {
    int source, target;
    std::vector<int> path;
  } cases[] = {{0, 21, {0, 7, 14, 21}},
               {2, 2, {2, 2}},
               {1, 2, {1, 2}},
               {0, 36, {}},
               {0, -1, {}},
               {0, 99, {}},
               {-1, 0, {}}};
  for (const auto& c : cases) {
    Array<int> path;
    meshShortestPathBetweenVertices(mesh, neighbours, c.source, c.target, path);
    EXPECT_EQ(std::vector<int>(path.begin(), path.end()), c.path) << c.source << " " << c.target;
  }
}

}  // namespace
}  // namespace krGeom
