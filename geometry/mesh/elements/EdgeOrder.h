#pragma once

#include "krGeom/CompactMesh.h"

namespace krGeom {

// The edges of all triangles: number 3 t + i runs from corner i of triangle t to the next one.
Array<MeshLine> triangleEdges(const CompactMesh& mesh);

// Brings together the edges that join the same two vertices: the edges' numbers, sorted by their
// smaller vertex, then the larger one, then the number. In `edges` the smaller vertex comes to
// stand first. All must lie below numVertices.
Array<int> sortEdges(int numVertices, Array<MeshLine>& edges);

inline bool sameEnds(const MeshLine& a, const MeshLine& b) { return a[0] == b[0] && a[1] == b[1]; }

}  // namespace krGeom
