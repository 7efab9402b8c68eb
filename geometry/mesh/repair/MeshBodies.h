#pragma once

#include "krGeom/CompactMesh.h"

namespace krGeom {

// Gives bodies and sheets that touch and share vertices there, as they come from STL files,
// vertices of their own, and so makes each a surface. Returns whether the mesh has changed. Single
// triangles and what lies back to back with a sheet or body all over stay shared. Of triangles that
// are there twice wound alike both stay if they close two bodies. Else one goes first, if there are
// others back to back.
bool meshSeparateBodies(CompactMesh& mesh);

}  // namespace krGeom
