#pragma once

#include "geometry/plane/TriangulatePolygon.h"
#include "krGeom/TopoMesh.h"

namespace krGeom {

// Whether triangles around the first vertex would lie partly outside, as they may in a hollow face.
inline bool foldsAroundFirstVertex(TopoMeshFace face) {
  const krLinear::Point corner = face.edge().firstVertex().point();
  const TopoMeshEdge last = face.edge().prev();
  const auto areaAt = [&](TopoMeshEdge e) {
    return cross(e.firstVertex().point() - corner, e.secondVertex().point() - corner);
  };
  krLinear::Vector all;
  for (TopoMeshEdge e = face.edge().next(); e != last; e = e.next()) all += areaAt(e);
  for (TopoMeshEdge e = face.edge().next(); e != last; e = e.next()) {
    if (areaAt(e) * all < -krLinear::epsilonTol * all.length2()) return true;
  }
  return false;
}

// Splits a face into triangles and visits each with its corners, in the face's winding: around its
// first vertex unless that folds.
template <class Visit>
void visitTriangles(TopoMeshFace face, const Visit& visit) {
  const TopoMeshEdge first = face.edge();
  if (face.numVertices() > 3 && foldsAroundFirstVertex(face)) {
    kr::vector<TopoMeshVertex> vertices;
    kr::vector<krLinear::Point> ring;
    for (TopoMeshEdge e = first; vertices.isEmpty() || e != first; e = e.next()) {
      vertices.append(e.firstVertex());
      ring.append(e.firstVertex().point());
    }
    kr::vector<int> corners;
    triangulatePolygon(ring, corners);
    for (int i = 0; i < corners.size(); i += 3) {
      visit(vertices[corners[i]], vertices[corners[i + 1]], vertices[corners[i + 2]]);
    }
    return;
  }
  const TopoMeshVertex corner = first.firstVertex();
  for (TopoMeshEdge e = first.next(); e && e != first && e.next() != first; e = e.next()) {
    visit(corner, e.firstVertex(), e.secondVertex());
  }
}

// Cuts a face, which may be hollow, into triangles as triangulatePolygon() does.
void cutIntoTriangles(TopoMesh& mesh, TopoMeshFace face);

}  // namespace krGeom
