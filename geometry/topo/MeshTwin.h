#pragma once

#include "kr/unordered_map.h"
#include "krGeom/TopoMesh.h"

namespace krGeom {

// Links half-edges that join the same two vertices and have no twin yet, whichever way they run.
// Where there are more than two they are taken in pairs. Sends one notice if it linked any.
void meshTwin(TopoMesh& mesh);

// The same for editors that send their own notice. Whether it linked any.
bool linkTwins(TopoMesh& mesh);

// For each half-edge without a twin the one that runs against it at the same two places. These are
// the sides of a seam: the surface goes on there, and only its vertices are doubled, as where a
// picture begins anew. Where bodies touch, each has its own seams.
kr::unordered_map<TopoMeshEdge, TopoMeshEdge> findSeams(const TopoMesh& mesh);

}  // namespace krGeom
