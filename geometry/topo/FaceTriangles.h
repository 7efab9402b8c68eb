#pragma once

#include "kr/unordered_map.h"
#include "krGeom/TopoMesh.h"

namespace krUtil {
class Progress;
}

namespace krGeom {

// For each vertex the other ends of the diagonals along which faces have been split.
using FaceDiagonals = kr::unordered_map<TopoMeshVertex, kr::vector<TopoMeshVertex>>;

// The corners of a face's triangles, three for each, as places in its ring of vertices. They lie
// around its first vertex, or around another one where that folds or gives triangles without area.
// A diagonal that is an edge of the mesh already would get too many triangles, so it is used only
// where there is no other way. The same goes for the given diagonals, those of other faces, to
// which the new ones are added.
kr::vector<int> splitFace(const kr::vector<TopoMeshVertex>& ring,
                          FaceDiagonals* diagonals = nullptr);

// The same for a ring that may pass vertices twice, always with as few folds as possible. Empty
// when the progress was cancelled.
kr::vector<int> triangulateRing(const kr::vector<TopoMeshVertex>& ring,
                                const FaceDiagonals* diagonals, krUtil::Progress* progress);

// Visits the triangles of a face with their corners, in the face's winding.
template <class Visit>
void visitTriangles(TopoMeshFace face, const Visit& visit, FaceDiagonals* diagonals = nullptr) {
  kr::vector<TopoMeshVertex> ring;
  ring.reserve(4);
  const TopoMeshEdge first = face.edge();
  for (TopoMeshEdge e = first; e && (ring.isEmpty() || e != first); e = e.next()) {
    ring.append(e.firstVertex());
  }
  if (ring.size() == 3) return visit(ring[0], ring[1], ring[2]);
  const kr::vector<int> corners = splitFace(ring, diagonals);
  for (int i = 0; i < corners.size(); i += 3) {
    visit(ring[corners[i]], ring[corners[i + 1]], ring[corners[i + 2]]);
  }
}

// Cuts a face, which may be hollow, into triangles as triangulatePolygon() does.
void cutIntoTriangles(TopoMesh& mesh, TopoMeshFace face);

}  // namespace krGeom
