/*
 * Builds strips on small meshes with known results and on a sheet with random changes, where the
 * strips are turned back into triangles and compared with the originals.
 */
#include <gtest/gtest.h>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/connectivity/MeshTriStrip.h"

namespace krGeom {
namespace {

using Triangles = std::vector<std::vector<int>>;

// The mesh has 12 vertices whatever is listed, so corners must be from 0 to 11.
CompactMesh makeMesh(const std::vector<int>& corners) {
  CompactMesh mesh;
  mesh.resizeVertexArray(12);
  mesh.copyTriangles(int(corners.size() / 3), corners.data());
  return mesh;
}

void makeStrips(CompactMesh& mesh, int maxPoints, bool join) {
  MeshAdjTris adjacency;
  meshAdjTris(mesh, adjacency);
  MeshTriStrip(mesh, adjacency).computeStrips(maxPoints, join);
}

// Each from its smallest corner on, without those that have no area.
Triangles sorted(const CompactMesh& mesh) {
  Triangles result;
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    MeshTriangle corners = mesh.getTriangles()[t];
    if (corners[0] == corners[1] || corners[1] == corners[2] || corners[2] == corners[0]) continue;
    // Turning keeps the winding: 2, 0, 1 and 0, 1, 2 become the same, while 0, 2, 1 stays
    // different. So a strip may list a triangle from another corner on, but not wound the other
    // way.
    std::rotate(corners.vertices, std::min_element(corners.vertices, corners.vertices + 3),
                corners.vertices + 3);
    result.emplace_back(corners.vertices, corners.vertices + 3);
  }
  std::ranges::sort(result);
  return result;
}

TEST(MeshTriStrip, SmallMeshes) {
  // A lone triangle 4, 5, 6 is expected as 6, 4, 5, since a strip over its first edge begins with
  // the corner before that edge.
  const struct {
    const char* name;
    std::vector<int> triangles;
    int maxPoints;
    bool join;
    std::vector<int> lengths, points;
  } cases[] = {
      {"none", {}, 9, true, {}, {}},
      {"one", {0, 1, 2}, 9, false, {3}, {2, 0, 1}},
      {"neighbours", {0, 1, 2, 2, 1, 3}, 9, false, {4}, {0, 1, 2, 3}},
      {"wound differently", {0, 1, 2, 1, 2, 3}, 9, false, {3, 3}, {2, 0, 1, 3, 1, 2}},
      {"short", {0, 1, 2, 2, 1, 3}, 3, false, {3, 3}, {2, 0, 1, 3, 2, 1}},
      {"joined at an odd place", {0, 1, 2, 4, 5, 6}, 9, true, {9}, {2, 0, 1, 1, 6, 6, 6, 4, 5}},
      {"joined", {0, 1, 2, 2, 1, 3, 4, 5, 6}, 9, true, {9}, {0, 1, 2, 3, 3, 6, 6, 4, 5}},
  };
  for (const auto& c : cases) {
    CompactMesh mesh = makeMesh(c.triangles);
    const test::MeshListener listener(mesh);
    // The second round must give the same, which shows that old strips are replaced and not added
    // to.
    for (int round = 0; round < 2; ++round) makeStrips(mesh, c.maxPoints, c.join);
    const int* lengths = mesh.getTriStripLengths();
    const int* points = mesh.getTriStripPoints();
    EXPECT_EQ(std::vector<int>(lengths, lengths + mesh.getNumTriStrips()), c.lengths) << c.name;
    EXPECT_EQ(std::vector<int>(points, points + mesh.getNumTriStripPoints()), c.points) << c.name;
    EXPECT_EQ(listener.type, MeshModification::kAttributesChanged);
  }
}

TEST(MeshTriStrip, HoldsEveryTriangleOnce) {
  CompactMesh mesh = test::makeSheet(20);
  std::mt19937 random(3);
  for (int i = 0; i < 60; ++i) {  // edges of many triangles
    // Numbers below 400 stay within the 20 by 20 vertices. Some triangles may lose their area,
    // which sorted leaves out on both sides.
    mesh.getTriangles()[random() % mesh.getNumTriangles()][random() % 3] = random() % 400;
  }
  for (const int maxPoints : {4, 16, 256}) {
    for (const bool join : {false, true}) {
      makeStrips(mesh, maxPoints, join);
      CompactMesh strips = mesh;
      // With its own triangles gone, the copy gets them back from the strips alone.
      strips.deleteTriangles();
      strips.fullyPopulateTriangleArray();
      EXPECT_EQ(sorted(strips), sorted(mesh));
    }
  }
}

}  // namespace
}  // namespace krGeom
