#include "geometry/mesh/repair/MeshReplace.h"

#include <algorithm>
#include <array>
#include <utility>
#include <vector>

#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/connectivity/MeshComponents.h"
#include "geometry/mesh/connectivity/MeshPlaces.h"
#include "geometry/mesh/editing/MeshDelete.h"
#include "geometry/mesh/elements/MeshCache.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "geometry/topo/MeshHoleFill.h"
#include "krLinear/operations.h"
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

// Whether nothing stays of a part that hangs together. Nobody misses scraps.
bool losesPart(const CompactMesh& surface, const BitVector& triangles) {
  constexpr double kScrap = 0.01;  // of all area
  Array<int> partOf;
  const int n = meshComponents(surface, *SimpleMeshCache().getAdjTris(surface), &partOf);
  std::vector<double> areas(n);
  std::vector<bool> stays(n);
  double all = 0;
  for (int t = 0; t < surface.getNumTriangles(); ++t) {
    const MeshTriangle& corners = surface.getTriangles()[t];
    const auto at = [&](int i) { return surface.getVertices()[corners[i]].asPoint(); };
    const double area = cross(at(1) - at(0), at(2) - at(0)).length();
    all += area;
    areas[partOf[corners[0]]] += area;
    if (!triangles.isBitSet(t)) stays[partOf[corners[0]]] = true;
  }
  for (int part = 0; part < n; ++part) {
    if (!stays[part] && areas[part] > kScrap * all) return true;
  }
  return false;
}

// The loops that have no edge on the border.
kr::list<int> findHoles(const CompactMesh& surface, const MeshBoundaries& loops,
                        const std::vector<Edge>& border) {
  kr::list<int> holes;
  for (int loop = 0; loop < loops.size(); ++loop) {
    int last = loops.getEnd(loop)[-1];
    const auto isOnBorder = [&](int v) {
      return std::ranges::binary_search(border, edgeOf(surface, std::exchange(last, v), v));
    };
    if (std::none_of(loops.getStart(loop), loops.getEnd(loop), isOnBorder)) holes.append(loop);
  }
  return holes;
}

// Whether none is left. Their number doesn't tell: where triangles hang in a hole by their corners,
// several loops are one hole, or one loop several.
bool fillHoles(CompactMesh& mesh, const std::vector<Edge>& border) {
  for (const bool isFilled : {false, true}) {
    const CompactMesh surface = meshJoinPlaces(mesh, MeshSeams(mesh).join());
    SimpleMeshCache surfaceCache, cache;
    const kr::Reference<MeshBoundaries> loops = surfaceCache.getBoundaries(surface);
    const kr::list<int> holes = findHoles(surface, *loops, border);
    if (holes.isEmpty()) return true;
    if (isFilled) break;
    krUtil::Progress progress;
    meshHoleFill(mesh, *cache.getAdjTris(mesh), *cache.getAdjVertices(mesh), *loops, holes,
                 kTriangulated, progress);
  }
  return false;
}

}  // namespace

bool meshReplaceTriangles(CompactMesh& mesh, const BitVector& triangles) {
  const CompactMesh surface = meshJoinPlaces(mesh, MeshSeams(mesh).join());
  const std::vector<Edge> border = findBorder(surface);
  const bool isPartLost = losesPart(surface, triangles);
  kr::vector<int> listed;
  for (int t = 0; t < triangles.size(); ++t) {
    if (triangles.isBitSet(t)) listed.append(t);
  }
  MeshDeleteSelected{mesh}(*SimpleMeshCache().getAdjTris(mesh), listed);
  return fillHoles(mesh, border) && !isPartLost;
}

}  // namespace krGeom
