/*
 * Checks the adjacency tables on small meshes with known answers and on a random one against a
 * slow search over all pairs of triangles. The small meshes hold awkward cases on purpose: an edge
 * with three triangles, a triangle that names a vertex twice, a vertex without triangles, and no
 * triangles at all. The last test is for VisitMarks alone.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>
#include <set>
#include <vector>

#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/elements/VisitMarks.h"

namespace krGeom {
namespace {

using testing::ElementsAre;
using Sets = std::vector<std::vector<int>>;

// Only the number of vertices matters here; no positions are set, as the tests look at indices
// alone.
CompactMesh makeMesh(int numVertices, const std::vector<MeshTriangle>& triangles) {
  CompactMesh mesh;
  mesh.resizeVertexArray(numVertices);
  mesh.copyTriangles(int(triangles.size()), triangles.data());
  return mesh;
}

template <class Adjacency>
Sets triangleSets(const Adjacency& adjacency, int n) {
  Sets sets;
  for (int i = 0; i < n; ++i) {
    const int* tris = adjacency.triIndices(i);
    sets.emplace_back(tris, tris + adjacency.numTris(i));
  }
  return sets;
}

TEST(MeshAdjacency, SmallMeshes) {
  // Three triangles on the edge 0-1, one that names a vertex twice, and a lonely vertex.
  const CompactMesh mesh = makeMesh(6, {{0, 1, 2}, {1, 0, 3}, {4, 0, 1}, {2, 3, 2}});
  MeshAdjTris tris;
  meshAdjTris(mesh, tris);
  // Vertex 2 has triangle 3 twice, once for each corner that names it.
  EXPECT_EQ(triangleSets(tris, 6), (Sets{{0, 1, 2}, {0, 1, 2}, {0, 3, 3}, {1, 3}, {2}, {}}));

  MeshAdjVertices vertices;
  meshAdjVertices(mesh, tris, vertices);
  // Vertex 0 meets 1 and 2 in triangle 0, then 3 in triangle 1 and 4 in triangle 2.
  EXPECT_EQ(vertices.maxValence(), 4);
  EXPECT_EQ(std::vector(vertices.vertexIndices(0), vertices.vertexIndices(0) + 4),
            (std::vector{1, 2, 3, 4}));
  EXPECT_EQ(vertices.numVertices(5), 0);

  MeshTriAdjTris triangles;
  meshTriAdjTris(mesh, triangles);
  // The edges 2-3 and 3-2 of triangle 3 are the same edge, but both its own, so its set is empty.
  EXPECT_EQ(triangleSets(triangles, 4), (Sets{{1, 2}, {0, 2}, {0, 1}, {}}));

  const CompactMesh empty = makeMesh(2, {});
  // The outputs still hold the first mesh's tables, so this also shows that old contents are
  // replaced.
  meshAdjTris(empty, tris);
  meshAdjVertices(empty, tris, vertices);
  meshTriAdjTris(empty, triangles);
  EXPECT_EQ(tris.numTris(1), 0);
  EXPECT_EQ(vertices.maxValence(), 0);
}

// With only 20 vertices for 300 triangles, edges are shared by several triangles, and about one
// triangle in seven names a vertex twice. The fixed seed gives the same mesh in every run.
TEST(MeshAdjacency, TrianglesAcrossEdgesAgreeWithTryingAllPairs) {
  std::mt19937 random(1);
  std::vector<MeshTriangle> triangles(300);
  for (MeshTriangle& t : triangles) {
    for (int& v : t.vertices) v = int(random() % 20);
  }
  Sets expected(300);
  for (int t = 0; t < 300; ++t) {
    for (int i = 0; i < 3; ++i) {
      // A set forgets the direction of the edge, and shrinks to one element where both ends are
      // the same vertex.
      const std::set<int> edge{triangles[t][i], triangles[t][(i + 1) % 3]};
      for (int other = 0; other < 300; ++other) {
        for (int k = 0; k < 3 && other != t; ++k) {
          if (std::set{triangles[other][k], triangles[other][(k + 1) % 3]} == edge) {
            expected[t].push_back(other);
          }
        }
      }
    }
  }
  MeshTriAdjTris adjacency;
  meshTriAdjTris(makeMesh(20, triangles), adjacency);
  EXPECT_EQ(triangleSets(adjacency, 300), expected);
}

TEST(MeshAdjacency, EdgesAndFans) {
  // Four triangles around vertex 0, then the same without the last.
  std::vector<MeshTriangle> triangles{{0, 1, 2}, {4, 0, 3}, {3, 0, 2}, {0, 4, 1}};
  CompactMesh mesh = makeMesh(5, triangles);
  MeshAdjTris adjacency;
  meshAdjTris(mesh, adjacency);
  int tri = -5, corner;
  // Edge 2 of triangle 0 runs from 2 to 0. Triangle 2, {3, 0, 2}, holds both, with vertex 0 at
  // corner 1.
  EXPECT_TRUE(getSharedEdgeAdjacentTriangle(0, 2, mesh.getTriangles(), adjacency, tri, corner));
  EXPECT_EQ(tri, 2);
  EXPECT_EQ(corner, 1);
  tri = -5;
  EXPECT_FALSE(getSharedEdgeAdjacentTriangle(0, 1, mesh.getTriangles(), adjacency, tri, corner));
  EXPECT_EQ(tri, -5);
  EXPECT_EQ(corner, -1);

  kr::vector<int> fan;
  sortAdjTris(0, 4, adjacency.triIndices(0), mesh.getTriangles(), fan);
  // In triangle 0 the vertex before 0 is 2, and triangle 2 has the edge from 0 to 2; there 3 comes
  // before 0, which leads to triangle 1, and from there 4 leads to triangle 3.
  EXPECT_THAT(fan, ElementsAre(0, 2, 1, 3));
}

TEST(VisitMarks, SurviveTheEndOfTheirNumbers) {
  // The starting number is three below 2 to the power of 32, so few rounds are enough to reach the
  // end of 32 bits.
  VisitMarks marks(2, 0xfffffffd);
  for (int i = 0; i < 4; ++i, marks.clear()) {
    EXPECT_FALSE(marks.isMarked(0));
    EXPECT_TRUE(marks.mark(0));
    EXPECT_FALSE(marks.mark(0));
    EXPECT_FALSE(marks.isMarked(1));
  }
}

}  // namespace
}  // namespace krGeom
