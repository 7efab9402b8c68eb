#pragma once

#include "geometry/mesh/elements/MeshChannels.h"
#include "kr/list.h"
#include "krGeom/CompactMesh.h"
#include "krGeom/adjacency.h"

namespace krGeom {

// Where holes touch in a corner, each part of the surface there may have a vertex of its own, as
// meshMakeManifold() leaves it: then the holes are one loop, and what hangs between them has one,
// too. Returns how many vertices are too many, and which ones have to become one so that the holes
// between these loops can be told apart.
int findHoleCorners(const CompactMesh& mesh, const MeshAdjVertices& neighbours,
                    const MeshBoundaries& boundaries, const kr::list<int>& loops, Remap& joined);

}  // namespace krGeom
