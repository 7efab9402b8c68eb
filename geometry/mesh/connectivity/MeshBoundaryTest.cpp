#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <set>
#include <vector>

#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/connectivity/MeshBoundary.h"
#include "geometry/topo/MeshTwin.h"

namespace krGeom {
namespace {

using Loops = std::vector<std::vector<int>>;

// A sheet of n by n squares, two triangles each, without those of the set; vertex (x, y) is number
// x + (n + 1) y.
CompactMesh sheet(int n, const std::set<int>& holes) {
  CompactMesh mesh;
  mesh.resizeVertexArray((n + 1) * (n + 1));
  std::vector<MeshTriangle> triangles;
  for (int i = 0; i < n * n; ++i) {
    const int v = i % n + i / n * (n + 1);
    if (holes.contains(i)) continue;
    triangles.push_back({v, v + 1, v + n + 2});
    triangles.push_back({v, v + n + 2, v + n + 1});
  }
  mesh.copyTriangles(int(triangles.size()), triangles.data());
  return mesh;
}

struct Adjacency {
  MeshAdjTris tris;
  MeshAdjVertices vertices;

  explicit Adjacency(const CompactMesh& mesh) {
    meshAdjTris(mesh, tris);
    meshAdjVertices(mesh, tris, vertices);
  }
};

Loops toLoops(const MeshBoundaries& boundaries) {
  Loops loops;
  for (int i = 0; i < boundaries.size(); ++i) {
    loops.emplace_back(boundaries.getStart(i), boundaries.getEnd(i));
  }
  return loops;
}

Loops boundaryOf(const CompactMesh& mesh) {
  const Adjacency adjacency(mesh);
  MeshBoundaries boundaries;
  meshComputeBoundary(mesh, adjacency.tris, adjacency.vertices, boundaries);
  return toLoops(boundaries);
}

TEST(MeshBoundary, Sheets) {
  EXPECT_EQ(boundaryOf(sheet(1, {})), (Loops{{0, 1, 3, 2}}));
  EXPECT_EQ(boundaryOf(sheet(3, {4})),
            (Loops{{0, 1, 2, 3, 7, 11, 15, 14, 13, 12, 8, 4}, {5, 9, 10, 6}}));
  // Two holes that touch at vertex 12 are two loops, as are two squares that touch.
  const Loops touching = boundaryOf(sheet(4, {5, 10}));
  EXPECT_THAT(touching, testing::Contains(testing::UnorderedElementsAre(6, 7, 12, 11)));
  EXPECT_THAT(touching, testing::Contains(testing::UnorderedElementsAre(12, 13, 18, 17)));
  EXPECT_EQ(touching.size(), 3u);
  EXPECT_TRUE(std::ranges::is_sorted(touching));
  EXPECT_EQ(boundaryOf(sheet(2, {1, 2})), (Loops{{0, 1, 4, 3}, {4, 5, 8, 7}}));
}

TEST(MeshBoundary, LoopsCloseAlongAnEdgeOfThreeTriangles) {
  CompactMesh mesh;
  mesh.resizeVertexArray(5);
  const MeshTriangle triangles[] = {{0, 2, 3}, {2, 0, 4}, {0, 2, 1}};
  mesh.copyTriangles(3, triangles);
  EXPECT_EQ(boundaryOf(mesh), (Loops{{0, 4, 2, 3}, {0, 2, 1}}));
}

TEST(MeshBoundary, ClosedSurface) {
  CompactMesh mesh;
  mesh.resizeVertexArray(4);
  const MeshTriangle triangles[] = {{0, 1, 2}, {0, 2, 3}, {0, 3, 1}, {1, 3, 2}};
  mesh.copyTriangles(4, triangles);
  EXPECT_EQ(boundaryOf(mesh), Loops{});
}

TEST(MeshBoundary, TrianglesWithoutSidesChangeNothing) {
  const MeshTriangle without[] = {{0, 1, 1}, {5, 5, 2}, {4, 8, 4}, {8, 8, 8}};
  CompactMesh mesh = sheet(2, {});
  const Loops expected = boundaryOf(mesh);
  for (const MeshTriangle& triangle : without) {
    mesh.resizeTriangleArray(mesh.getNumTriangles() + 1);
    mesh.getTriangles()[mesh.getNumTriangles() - 1] = triangle;
    EXPECT_EQ(boundaryOf(mesh), expected) << mesh.getNumTriangles();
  }
}

TEST(MeshBoundary, SingleSteps) {
  const CompactMesh mesh = sheet(2, {});
  const Adjacency adjacency(mesh);
  int next;
  EXPECT_TRUE(Boundary::walkBoundary(1, next, mesh, adjacency.tris, adjacency.vertices));
  EXPECT_EQ(next, 2);
  EXPECT_FALSE(Boundary::walkBoundary(4, next, mesh, adjacency.tris, adjacency.vertices));
  EXPECT_TRUE(Boundary::hasEdge(mesh, adjacency.tris, 0, 1));
  EXPECT_FALSE(Boundary::hasEdge(mesh, adjacency.tris, 1, 0));
  EXPECT_EQ(Boundary::findEdge(7, {5, 6, 7}), 5);
  EXPECT_EQ(Boundary::findEdge(8, {5, 6, 7}), -1);
}

TEST(MeshBoundary, Regions) {
  const CompactMesh mesh = sheet(2, {});
  const Adjacency adjacency(mesh);
  Remap regionOfTriangle(8, 2);
  std::vector<int> pairs;  // the lower row of squares is region 0, the upper one 1
  for (int t = 0; t < 8; ++t) regionOfTriangle.set(t, t / 4);
  for (int v = 0; v < 9; ++v) {
    if (v < 6) pairs.insert(pairs.end(), {v, 0});
    if (v > 2) pairs.insert(pairs.end(), {v, 1});
  }
  ArrayOfSets regionsOfVertex;
  regionsOfVertex.assignFromPairs(9, int(pairs.size() / 2), pairs.data());
  const int upper[] = {3, 4, 5, 6, 7, 8};
  MeshBoundaries boundaries;
  meshComputeSubsetBoundary(mesh, MeshSubset(6, upper, 0, upper), 1, adjacency.tris,
                            adjacency.vertices, regionsOfVertex, regionOfTriangle, boundaries);
  EXPECT_EQ(toLoops(boundaries), (Loops{{3, 4, 5, 8, 7, 6}}));
}

TEST(MeshBoundary, HalfEdges) {
  TopoMesh mesh;
  std::vector<TopoMeshVertex> v;
  for (int i = 0; i < 5; ++i) v.push_back(mesh.allocVertex({double(i), 0, 0}));
  mesh.allocTriangle(v[0], v[1], v[2]);
  mesh.allocTriangle(v[0], v[2], v[3]);
  mesh.allocTriangle(v[0], v[4], v[3]);  // wound against the others
  meshTwin(mesh);
  kr::vector<kr::vector<TopoMeshEdge>> loops;
  meshComputeBoundary(mesh, loops);
  ASSERT_EQ(loops.size(), 1);
  EXPECT_EQ(loops[0].size(), 5);
  EXPECT_EQ(loops[0][0], mesh.firstEdge());
}

}  // namespace
}  // namespace krGeom
