#pragma once

#include "krGeom/TopoMesh.h"

namespace krGeom {

// Splits a face into triangles around its first vertex and visits each with its corners, in the
// face's winding.
template <class Visit>
void visitTriangles(TopoMeshFace face, const Visit& visit) {
  const TopoMeshEdge first = face.edge();
  const TopoMeshVertex corner = first.firstVertex();
  for (TopoMeshEdge e = first.next(); e && e != first && e.next() != first; e = e.next()) {
    visit(corner, e.firstVertex(), e.secondVertex());
  }
}

}  // namespace krGeom
