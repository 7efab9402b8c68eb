#pragma once

#include "kr/list.h"
#include "krGeom/Remap.h"
#include "krGeom/adjacency.h"

namespace krGeom {

// Where holes touch in a corner, each part of the surface there may have a vertex of its own, as
// meshMakeManifold() leaves it. Then one loop runs around all these holes, and a piece that hangs
// between them by its corners has another one. To tell the holes along the given loops apart, some
// vertices have to become one: `joined` leads to what is left, and the result is how many fewer
// these are.
int findHoleCorners(const CompactMesh& mesh, const MeshAdjVertices& neighbours,
                    const MeshBoundaries& boundaries, const kr::list<int>& loops, Remap& joined);

}  // namespace krGeom
