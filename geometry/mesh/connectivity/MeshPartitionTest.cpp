/*
 * Tests how meshes are divided into pieces, on small flat sheets. Partitions are compared by their
 * triangle numbers, sorted where the order within a piece does not matter. Further tests cover the
 * copying of pieces into meshes of their own, the lookup from triangles and vertices to subsets,
 * and the notifications when two meshes are swapped.
 */
#include <gtest/gtest.h>

#include <memory>
#include <numeric>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/connectivity/MeshPartition.h"
#include "geometry/mesh/editing/MeshSplit.h"
#include "geometry/mesh/elements/MeshTriangles.h"

namespace krGeom {
namespace {

std::vector<int> trianglesOf(const MeshSubset& piece) {
  return {piece.getTriangles(), piece.getTriangles() + piece.getNumTriangles()};
}

TEST(MeshPartition, BoundsThePieces) {
  const CompactMesh mesh = test::makeSheet(20);
  MeshAdjTris adjacency;
  meshAdjTris(mesh, adjacency);
  // 3 allows no piece, and 4 ends each piece after one triangle. 403 lets a piece grow while it
  // has fewer than 400 vertices, enough to take in the whole sheet.
  for (const int maxVertices : {3, 4, 50, 403}) {
    MeshPartition partition(mesh, adjacency, maxVertices);
    // The copy shares its state with the original. The piece it takes must be absent from what
    // partition returns, and both together must cover the mesh.
    MeshPartition copy = partition;
    MeshSubsets pieces;
    if (const auto first = copy.nextSubMesh()) pieces.append(first);
    for (const auto& piece : partition.partition()) pieces.append(piece);
    std::vector<int> all;
    for (const auto& piece : pieces) {
      EXPECT_LT(piece->getNumVertices(), maxVertices);
      const std::vector<int> triangles = trianglesOf(*piece);
      all.insert(all.end(), triangles.begin(), triangles.end());
    }
    std::ranges::sort(all);
    // Compared with 0, 1, 2 and so on, the sorted list shows up a missing triangle as well as a
    // repeated one.
    std::vector<int> expected(maxVertices == 3 ? 0 : mesh.getNumTriangles());
    std::iota(expected.begin(), expected.end(), 0);
    EXPECT_EQ(all, expected) << maxVertices;
    if (maxVertices >= 403) {
      EXPECT_EQ(pieces.size(), 1);
    }
  }
}

TEST(MeshPartition, KeepsPolygonsWhole) {
  CompactMesh mesh = test::makeSheet(4);
  mesh.deleteTriangles();
  // Three quads in a row. Triangulated, they give triangles 0 and 1, 2 and 3, 4 and 5, of which
  // neighbouring pairs have an edge in common.
  mesh.getPolys() = MeshSequence({{0, 1, 5, 4}, {1, 2, 6, 5}, {2, 3, 7, 6}});
  Remap polygonOf;
  meshTriangulate(mesh, polygonOf);
  MeshTriAdjTris adjacency;
  meshTriAdjTris(mesh, adjacency);
  const auto partition = [&](std::initializer_list<std::vector<int>> triangles) {
    MeshSubsets pieces;
    for (const auto& list : triangles) {
      pieces.append(new MeshSubset(1, list.data(), int(list.size()), list.data()));
    }
    std::vector<std::vector<int>> result;
    for (const auto& piece : polygonalPartition(mesh, polygonOf, adjacency, pieces)) {
      result.push_back(trianglesOf(*piece));
      std::ranges::sort(result.back());
    }
    return result;
  };
  using Pieces = std::vector<std::vector<int>>;
  EXPECT_EQ(partition({{0, 1}, {2, 3, 4, 5}}), Pieces({{0, 1}, {2, 3, 4, 5}}));
  // The middle quad is spread over both pieces, and triangle 3 moves to the first.
  EXPECT_EQ(partition({{0, 1, 2}, {3, 4, 5}}), Pieces({{0, 1, 2, 3}, {4, 5}}));
  // Triangles 3 and 5 both move, which leaves the second list empty and without a piece.
  EXPECT_EQ(partition({{0, 1, 4, 2}, {3, 5}}), Pieces({{0, 1, 2, 3, 4, 5}}));
  // The first list gathers both outer quads. The middle one, which connects them, is in the other
  // list, so they come out as two pieces.
  EXPECT_EQ(partition({{0, 4}, {1, 5, 2, 3}}), Pieces({{0, 1}, {4, 5}, {2, 3}}));  // apart now
}

TEST(MeshSplit, CopiesThePieces) {
  const CompactMesh mesh = test::makeSheet(10);
  kr::vector<CompactMesh*> pieces;
  meshSplit(mesh, 1000, pieces);
  EXPECT_TRUE(pieces.isEmpty());
  meshSplit(mesh, 30, pieces);
  int numTriangles = 0;
  for (CompactMesh* piece : pieces) {
    // The caller owns the pieces and has to delete them.
    const std::unique_ptr<CompactMesh> owner(piece);
    numTriangles += piece->getNumTriangles();
    EXPECT_EQ(piece->getNormals()[0].z, 1);
  }
  EXPECT_EQ(numTriangles, mesh.getNumTriangles());
}

TEST(MeshSplit, Membership) {
  const CompactMesh mesh = test::makeSheet(2);
  // Three vertices followed by one triangle, in a single array. Vertices 0 and 3 are in both
  // subsets, 2 only in the left one and 1 only in the right one.
  const int left[] = {0, 3, 2, 1}, right[] = {0, 1, 3, 0};
  MeshSubsets subsets;
  subsets.append(new MeshSubset(3, left, 1, left + 3));
  subsets.append(new MeshSubset(3, right, 1, right + 3));
  Remap pieceOf;
  meshTriSubsetMembership(mesh, subsets, pieceOf);
  EXPECT_TRUE(pieceOf(0) == 1 && pieceOf(1) == 0);
  ArrayOfSets piecesOf;
  meshVertSubsetMembership(mesh, subsets, piecesOf);
  EXPECT_EQ(piecesOf.getSetSize(0), 2);
  EXPECT_EQ(piecesOf.getSet(0)[1], 1);
  EXPECT_EQ(piecesOf.getSetSize(1), 1);
  EXPECT_EQ(piecesOf.getSet(2)[0], 0);
}

TEST(MeshSplit, SwapTellsBoth) {
  CompactMesh a = test::makeSheet(2), b;
  const test::MeshListener atA(a), atB(b);
  meshSwap(a, b);
  EXPECT_EQ(b.getNumTriangles(), 2);
  EXPECT_TRUE(atA.count == 1 && atB.count == 1);
}

}  // namespace
}  // namespace krGeom
