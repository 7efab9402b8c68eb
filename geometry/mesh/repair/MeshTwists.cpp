/*
 * Fills the slits where a piece of the mesh meets itself along open sides, by adding thin fans of
 * triangles over them. The open sides are gathered first, chained into closed loops of vertices,
 * and each loop gets a fan only if it is narrow and has a usable root. Triangles are collected
 * while the mesh is still unchanged, then appended together and the mesh is oriented anew. With
 * nothing to add, the mesh is left as it was.
 */
#include "geometry/mesh/repair/MeshTwists.h"

#include <algorithm>
#include <span>
#include <utility>
#include <vector>

#include "geometry/mesh/elements/MeshCache.h"
#include "geometry/mesh/elements/MeshChannels.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "geometry/mesh/repair/FloatLengths.h"
#include "geometry/mesh/repair/MeshOrient.h"
#include "geometry/mesh/repair/MeshPieces.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

using Loop = std::vector<int>;  // of vertices

// The open sides at edges where their piece has another one.
std::vector<int> findTwistedSides(const MeshPieces& pieces) {
  std::vector<int> twisted;
  for (int edge = 0; edge < pieces.numEdges(); ++edge) {
    const std::span<const int> sides = pieces.sidesAt(edge);
    for (const int side : sides) {
      const auto isOtherBank = [&](int other) {
        // A side is three times its triangle plus its corner, so side 7 is corner 1 of triangle 2.
        return other != side && pieces.isOpen(other) && pieces(other / 3) == pieces(side / 3);
      };
      if (pieces.isOpen(side) && std::ranges::any_of(sides, isOtherBank)) twisted.push_back(side);
    }
  }
  return twisted;
}

// All around the cuts, as if each piece were wound like its first triangle. A cut that ends on a
// border has none.
std::vector<Loop> findLoops(const CompactMesh& mesh, const MeshPieces& pieces,
                            const std::vector<int>& sides) {
  std::vector<int> firstOf(pieces.size(), -1), next(mesh.getNumVertices(), -1);
  for (const int side : sides) {
    const int t = side / 3;
    int& first = firstOf[pieces(t)];
    if (first < 0) first = t;
    int from = mesh.getTriangles()[t][side % 3], to = mesh.getTriangles()[t][nextCorner(side % 3)];
    if (!pieces.areWoundAlike(t, first)) std::swap(from, to);
    // Keeps one successor per vertex, so two banks running the same way give a single step, while
    // a different later one replaces the earlier.
    next[from] = to;
  }
  std::vector<Loop> loops;
  for (int first = 0; first < int(next.size()); ++first) {
    Loop loop;
    int v = first;
    while (next[v] >= 0) {
      loop.push_back(v);
      // Clearing each step as it is taken ends the walk even where a chain runs into its own
      // middle, and stops later starts from repeating a loop.
      v = std::exchange(next[v], -1);
    }
    if (v == first && loop.size() > 2) loops.push_back(std::move(loop));
  }
  return loops;
}

// Whether it encloses nothing but what rounding does.
bool isNarrow(const CompactMesh& mesh, const Loop& loop) {
  const krLinear::Point first = mesh.getVertices()[loop[0]].asPoint();
  double area = 0, length = 0, reach = 0;
  for (std::size_t i = 0; i < loop.size(); ++i) {
    const krLinear::Point a = mesh.getVertices()[loop[i]].asPoint();
    const krLinear::Point b = mesh.getVertices()[loop[(i + 1) % loop.size()]].asPoint();
    // Adds twice the area of each fan triangle, unsigned so that folds can't cancel out. A loop
    // with sides 3, 4 and 5 gives area 12 and length 12.
    area += cross(a - first, b - first).length();
    length += distance(a, b);
    reach = std::max(reach, reachOf(a));
  }
  return area <= lengths::kThinRest * reach * length;
}

// Makes it begin at a vertex from which new edges can go to all others. False if there is none.
bool findRoot(const CompactMesh& mesh, const MeshAdjTris& adjacency, Loop& loop) {
  const auto isEdge = [&](int v) {
    const std::span tris(adjacency.triIndices(v), adjacency.numTris(v));
    return std::ranges::any_of(
        tris, [&](int t) { return findEdge(mesh.getTriangles()[t], loop[0], v) >= 0; });
  };
  for (std::size_t i = 0; i < loop.size(); ++i) {
    // Skips both neighbours of the root, which are joined to it already. A loop of three therefore
    // passes at once.
    if (std::none_of(loop.begin() + 2, loop.end() - 1, isEdge)) return true;
    std::ranges::rotate(loop, loop.begin() + 1);
  }
  return false;
}

}  // namespace

void meshCloseTwists(CompactMesh& mesh, const MeshPieces& pieces) {
  const std::vector<int> sides = findTwistedSides(pieces);
  if (sides.empty()) return;
  const kr::Reference<MeshAdjTris> adjacency = SimpleMeshCache().getAdjTris(mesh);
  std::vector<MeshTriangle> added;
  for (Loop& loop : findLoops(mesh, pieces, sides)) {
    if (!isNarrow(mesh, loop) || !findRoot(mesh, *adjacency, loop)) continue;
    for (std::size_t i = 2; i < loop.size(); ++i)
      added.push_back({{loop[0], loop[i], loop[i - 1]}});
  }
  if (added.empty()) return;
  appendTriangles(mesh, int(added.size()), added.data());
  // Adjacency is fetched again because the earlier one lacks the added triangles.
  MeshOrient(mesh, *SimpleMeshCache().getAdjTris(mesh)).orientByArea();
}

}  // namespace krGeom
