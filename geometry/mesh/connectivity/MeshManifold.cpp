// Edges are sorted to find those of more than two triangles; around each vertex, the triangles are
// put into fans. Each round of repair takes linear time but for the sorting.

#include "geometry/mesh/connectivity/MeshManifold.h"

#include <algorithm>

#include "geometry/mesh/connectivity/FanFinder.h"
#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/connectivity/MeshPlaces.h"
#include "geometry/mesh/editing/MeshDelete.h"
#include "geometry/mesh/elements/EdgeOrder.h"
#include "geometry/mesh/elements/MeshChannels.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "krOS/StopWatch.h"

namespace krGeom {
namespace {

// Edges of more than two triangles. One that has an edge twice counts once.
kr::vector<MeshLine> findOverusedEdges(const CompactMesh& mesh) {
  kr::vector<MeshLine> overused;
  Array<MeshLine> edges = triangleEdges(mesh);
  const Array<int> order = sortEdges(mesh.getNumVertices(), edges);
  for (int begin = 0, end; begin < order.size(); begin = end) {
    const MeshLine edge = edges[order[begin]];
    int numTris = 0;
    for (end = begin; end < order.size() && sameEnds(edge, edges[order[end]]); ++end) {
      numTris += end == begin || order[end] / 3 != order[end - 1] / 3;
    }
    if (numTris > 2 && edge[0] != edge[1]) overused.append(edge);
  }
  return overused;
}

// Takes out the vertices whose fans are one over seams: where the normals change at every edge, one
// that only opposite triangles share.
void forgiveSeams(const CompactMesh& mesh, BitVector& bad) {
  const MeshPlaces places = MeshSeams(mesh).join();
  if (!places.areShared()) return;
  const CompactMesh surface = meshJoinPlaces(mesh, places);
  MeshAdjTris adjacency;
  meshAdjTris(surface, adjacency);
  FanFinder fans(surface, adjacency);
  for (int v = 0; v < mesh.getNumVertices(); ++v) {
    if (!bad.isBitSet(v) || fans.find(places(v)) == 0) continue;
    int first = -1;
    bool isOne = true;
    for (int i = 0; i < adjacency.numTris(places(v)); ++i) {
      const auto& corners = mesh.getTriangles()[adjacency.triIndices(places(v))[i]].vertices;
      if (std::ranges::find(corners, v) == std::end(corners)) continue;
      if (first < 0) first = fans.fanOf(i);
      isOne = isOne && fans.fanOf(i) == first;
    }
    if (isOne) bad.clearBit(v);
  }
}

void deleteSurplus(CompactMesh& mesh, const MeshAdjTris& adjacency,
                   const kr::vector<MeshLine>& edges) {
  // How many triangles the vertex across the edge has; none if there is no such vertex.
  const auto weight = [&](int t, const MeshLine& edge) {
    for (const int v : mesh.getTriangles()[t].vertices) {
      if (v != edge[0] && v != edge[1]) return adjacency.numTris(v);
    }
    return 0;
  };
  kr::vector<int> surplus;
  for (const MeshLine& edge : edges) {
    kr::vector<int> tris;
    const int pivot = quietEnd(adjacency, edge[0], edge[1]);
    for (int i = 0; i < adjacency.numTris(pivot); ++i) {
      const int t = adjacency.triIndices(pivot)[i];
      const bool isNew = tris.isEmpty() || tris.back() != t;
      if (isNew && findEdge(mesh.getTriangles()[t], edge[0], edge[1]) >= 0) tris.append(t);
    }
    std::stable_sort(tris.begin(), tris.end(),
                     [&](int a, int b) { return weight(a, edge) < weight(b, edge); });
    // The best one that passes the edge the other way stays as well. Where two solids touch, a pair
    // that runs the same way would make a surface that has one side only.
    const auto passesForward = [&](int t) {
      return findDirectedEdge(mesh.getTriangles()[t], edge[0], edge[1]) >= 0;
    };
    int partner = tris.size() - 2;
    while (partner >= 0 && passesForward(tris[partner]) == passesForward(tris.back())) --partner;
    if (partner < 0) partner = tris.size() - 2;
    for (int i = 0; i < tris.size() - 1; ++i) {
      if (i != partner) surplus.append(tris[i]);
    }
  }
  MeshDeleteSelected{mesh}(adjacency, surplus);
}

void splitVertices(CompactMesh& mesh, const MeshAdjTris& adjacency, const BitVector& bad) {
  struct Change {
    int triangle, from, to;
  };
  Array<Change> changes;
  Array<int> copies;  // the vertex of each new one
  FanFinder fans(mesh, adjacency);
  for (int v = 0; v < mesh.getNumVertices(); ++v) {
    if (!bad.isBitSet(v)) continue;
    const int numFans = fans.find(v), next = mesh.getNumVertices() + copies.size();
    if (numFans < 2) continue;
    for (int i = 0; i < adjacency.numTris(v); ++i) {
      const int fan = fans.fanOf(i);
      if (fan > 0) changes.append({adjacency.triIndices(v)[i], v, next + fan - 1});
    }
    for (int i = 1; i < numFans; ++i) copies.append(v);
  }
  if (copies.size() == 0) return;
  appendVertexCopies(mesh, copies.size(), copies.data());
  for (const Change& change : changes) {
    for (int& corner : mesh.getTriangles()[change.triangle].vertices) {
      if (corner == change.from) corner = change.to;
    }
  }
  MeshModification modification(&mesh, MeshModification::kContentChanged, nullptr);
  mesh.modified(modification);
}

}  // namespace

void meshManifold(const CompactMesh& mesh, const MeshAdjTris& adjacency,
                  MeshManifoldResult& result) {
  krOS::StopWatch watch;
  watch.start();
  result = {};
  result.badVertices.resize(mesh.getNumVertices());
  result.badEdges = findOverusedEdges(mesh);
  if (result.badEdges.isEmpty()) {
    FanFinder fans(mesh, adjacency);
    for (int v = 0; v < mesh.getNumVertices(); ++v) {
      if (adjacency.numTris(v) > 1 && fans.find(v) > 1) result.badVertices.setBit(v);
    }
    if (result.badVertices.numSet() > 0) forgiveSeams(mesh, result.badVertices);
  }
  debugChannel().print(
      "meshManifold:  vertices %d  triangles %d: %f s\n"
      "               badVertexAdj(%d) badEdgeAdj(%d)\n",
      mesh.getNumVertices(), mesh.getNumTriangles(), watch.clear(), result.badVertices.numSet(),
      result.badEdges.size());
}

void meshMakeManifold(CompactMesh& mesh, const MeshAdjTris& adjacency,
                      const MeshManifoldResult& result) {
  if (!result.badEdges.isEmpty())
    deleteSurplus(mesh, adjacency, result.badEdges);
  else if (result.badVertices.numSet() > 0)
    splitVertices(mesh, adjacency, result.badVertices);
}

void meshMakeManifold(CompactMesh& mesh) {
  int numTriangles, numVertices;
  do {
    numTriangles = mesh.getNumTriangles(), numVertices = mesh.getNumVertices();
    MeshAdjTris adjacency;
    meshAdjTris(mesh, adjacency);
    MeshManifoldResult result;
    meshManifold(mesh, adjacency, result);
    meshMakeManifold(mesh, adjacency, result);
  } while (numTriangles != mesh.getNumTriangles() || numVertices != mesh.getNumVertices());
}

}  // namespace krGeom
