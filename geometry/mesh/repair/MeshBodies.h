#pragma once

#include "krGeom/CompactMesh.h"

namespace krGeom {

// Gives bodies that touch and share vertices there, as they come from STL files, vertices of their
// own, and so makes each a closed surface. Returns whether there were any. What they share with
// sheets stays shared, as do bodies whose triangles are all there wound both ways, and a mesh that
// has triangles twice wound alike stays as it is.
bool meshSeparateBodies(CompactMesh& mesh);

}  // namespace krGeom
