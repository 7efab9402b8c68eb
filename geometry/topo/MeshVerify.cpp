/*
 * Runs the checks that are switched on, one after the other, and stops at the first that fails.
 * Corner and vertex checks are predicates handed to a walk over the whole mesh, so an empty mesh
 * passes.
 */
#include "geometry/topo/MeshVerify.h"

#include <algorithm>

#include "kr/unordered_map.h"

namespace krGeom {
namespace {

template <class Test>
bool allCorners(const TopoMesh& mesh, const Test& test) {
  for (TopoMeshEdge e = mesh.firstEdge(); e; e = e.nextEdge()) {
    if (!test(e)) return false;
  }
  return true;
}

template <class Test>
bool allVertices(const TopoMesh& mesh, const Test& test) {
  for (TopoMeshVertex v = mesh.firstVertex(); v; v = v.next()) {
    if (!test(v)) return false;
  }
  return true;
}

bool hasAngle(TopoMeshEdge e) {
  const krLinear::Normal next(e.vector()), previous(-e.prev().vector());
  // Both directions lead away from the corner, so their product is 1 where the edges coincide and
  // -1 where they go straight on, which passes. Negating the comparison lets a product that is not
  // a number pass too.
  return !(std::abs(next * previous - 1) <= krLinear::epsilonTol);
}

bool hasNoEdgeTwice(TopoMeshVertex v) {
  Array<std::size_t> ends;
  for (TopoMeshEdgeVertexIterator it(v); it.valid(); it.next()) {
    ends.append(it.edge().secondVertex().hash());
  }
  std::sort(ends.begin(), ends.end());
  // Sorting puts equal ends side by side: 3, 7, 3 becomes 3, 3, 7.
  return std::adjacent_find(ends.begin(), ends.end()) == ends.end();
}

bool hasSimpleLoop(TopoMeshFace face) {
  kr::unordered_set<TopoMeshVertex> vertices;
  TopoMeshEdge e = face.edge();
  do {
    if (e.face() != face) return false;
    vertices.insert(e.firstVertex());
  } while ((e = e.next()) != face.edge());
  // The set drops repeats, so a vertex visited twice leaves it smaller than the number of corners.
  return vertices.size() == face.numVertices();
}

kr::unordered_set<TopoMeshFace> facesAround(TopoMeshVertex v, bool all) {
  kr::unordered_set<TopoMeshFace> faces;
  for (TopoMeshEdgeVertexIterator it(v, all); it.valid(); it.next()) faces.insert(it.edge().face());
  return faces;
}

int fanSize(TopoMeshVertex v) {
  int n = 0;
  // Counts steps, not distinct faces as facesAround does, so a face that comes by twice counts
  // twice.
  for (TopoMeshEdgeVertexIterator it(v, false); it.valid(); it.next()) ++n;
  return n;
}

}  // namespace

bool MeshVerify::operator()(TopoMesh& mesh, const Info& info) const {
  if (info.checkDegenerateCorners && !allCorners(mesh, hasAngle)) return false;
  if (info.checkDuplicateEdges && !allVertices(mesh, hasNoEdgeTwice)) return false;
  for (TopoMeshFace f = mesh.firstFace(); f && info.checkFaceLoops; f = f.next()) {
    if (!hasSimpleLoop(f)) return false;
  }
  const auto isOneFan = [](TopoMeshVertex v) {
    return facesAround(v, false).size() == facesAround(v, true).size();
  };
  if (info.checkVertexFans && !allVertices(mesh, isOneFan)) return false;
  const auto hasValence = [](TopoMeshVertex v) { return fanSize(v) == v.valence(); };
  return !info.checkVertexValence || allVertices(mesh, hasValence);
}

}  // namespace krGeom
