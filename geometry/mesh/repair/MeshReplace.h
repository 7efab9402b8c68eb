#pragma once

#include "krGeom/CompactMesh.h"

namespace krGeom {

// Deletes triangles and fills the holes that this makes. A border that the mesh has stays open and
// runs along what is left. Returns whether all other holes are filled and no part is gone but
// scraps.
bool meshReplaceTriangles(CompactMesh& mesh, const BitVector& triangles);

}  // namespace krGeom
