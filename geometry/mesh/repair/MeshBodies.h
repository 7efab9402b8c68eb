#pragma once

#include "krGeom/CompactMesh.h"

namespace krGeom {

// Gives bodies that touch and share vertices there, as they come from STL files, vertices of their
// own, and so makes each a closed surface. Returns whether there were any. Sheets stay as they are,
// and so does a mesh that has triangles twice.
bool meshSeparateBodies(CompactMesh& mesh);

}  // namespace krGeom
