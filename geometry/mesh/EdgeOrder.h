#pragma once

#include "krGeom/Array.h"
#include "krGeom/records.h"

namespace krGeom {

// Brings together the edges that join the same two vertices: the edges' numbers, sorted by their
// smaller vertex, then the larger one, then the number. In `edges` the smaller vertex comes to
// stand first. All must lie below numVertices.
Array<int> sortEdges(int numVertices, Array<MeshLine>& edges);

inline bool sameEnds(const MeshLine& a, const MeshLine& b) { return a[0] == b[0] && a[1] == b[1]; }

}  // namespace krGeom
