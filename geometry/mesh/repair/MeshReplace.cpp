#include "geometry/mesh/repair/MeshReplace.h"

#include <algorithm>
#include <array>
#include <utility>
#include <vector>

#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/connectivity/MeshPlaces.h"
#include "geometry/mesh/editing/MeshDelete.h"
#include "geometry/mesh/elements/MeshCache.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "geometry/topo/MeshHoleFill.h"
#include "krUtil/Progress.h"

namespace krGeom {
namespace {

// Edges by their places, since vertices get new numbers.
using Place = std::array<float, 3>;
using Edge = std::pair<Place, Place>;

Edge edgeOf(const CompactMesh& mesh, int a, int b) {
  const MeshVertex &p = mesh.getVertices()[a], &q = mesh.getVertices()[b];
  return std::minmax(Place{p.x, p.y, p.z}, Place{q.x, q.y, q.z});
}

// In ascending order.
std::vector<Edge> findBorder(const CompactMesh& surface) {
  MeshTriAdjTris neighbours;
  meshTriAdjTris(surface, neighbours);
  const BitVector isBorder = meshBorderEdges(surface, neighbours);
  std::vector<Edge> border;
  for (int e = 0; e < isBorder.size(); ++e) {
    const MeshTriangle& triangle = surface.getTriangles()[e / 3];
    if (isBorder.isBitSet(e))
      border.push_back(edgeOf(surface, triangle[e % 3], triangle[nextCorner(e % 3)]));
  }
  std::ranges::sort(border);
  return border;
}

bool fillHoles(CompactMesh& mesh, const std::vector<Edge>& border) {
  const CompactMesh surface = meshJoinPlaces(mesh, MeshSeams(mesh).join());
  SimpleMeshCache surfaceCache, cache;
  const kr::Reference<MeshBoundaries> loops = surfaceCache.getBoundaries(surface);
  kr::list<int> holes;
  for (int loop = 0; loop < loops->size(); ++loop) {
    int last = loops->getEnd(loop)[-1];
    const auto isOnBorder = [&](int v) {
      return std::ranges::binary_search(border, edgeOf(surface, std::exchange(last, v), v));
    };
    if (std::none_of(loops->getStart(loop), loops->getEnd(loop), isOnBorder)) holes.append(loop);
  }
  if (holes.isEmpty()) return true;
  krUtil::Progress progress;
  return meshHoleFill(mesh, *cache.getAdjTris(mesh), *cache.getAdjVertices(mesh), *loops, holes,
                      kTriangulated, progress) == holes.size();
}

}  // namespace

bool meshReplaceTriangles(CompactMesh& mesh, const BitVector& triangles) {
  const std::vector<Edge> border = findBorder(meshJoinPlaces(mesh, MeshSeams(mesh).join()));
  kr::vector<int> listed;
  for (int t = 0; t < triangles.size(); ++t) {
    if (triangles.isBitSet(t)) listed.append(t);
  }
  MeshDeleteSelected{mesh}(*SimpleMeshCache().getAdjTris(mesh), listed);
  return fillHoles(mesh, border);
}

}  // namespace krGeom
