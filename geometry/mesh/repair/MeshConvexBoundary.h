#pragma once

#include "kr/vector.h"
#include "krGeom/CompactMesh.h"

namespace krGeom {

// Fills the notches in the boundary of a mesh with triangles, so that it turns the same way
// everywhere, and gives its vertices. Returns 0, or -1 and changes nothing unless the mesh has just
// one boundary loop.
int meshBoundaryMakeConvex(CompactMesh& mesh, kr::vector<int>& loop);

}  // namespace krGeom
