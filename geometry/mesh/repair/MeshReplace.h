#pragma once

#include "krGeom/CompactMesh.h"

namespace krGeom {

// Deletes triangles and closes the holes that this makes. Rims that run side by side, as where
// bodies cross, are sewn together unless seams run into them, and the others filled, but for those
// much wider than what was cut out, as where a thin plate goes right through a body. A border that
// the mesh has stays open and runs along what is left.
//
// Where a piece falls apart, those parts go, too, that lie inside the mesh's bodies or are inside
// out, and those that are narrower than their triangles. A piece of which nothing else is left is
// too coarse to tell its shape and stays with its holes. So does a sheet that a body goes through:
// the body stays whole in its hole.
//
// Returns whether no hole was made that stays, and no closed piece is gone.
bool meshReplaceTriangles(CompactMesh& mesh, const BitVector& triangles);

}  // namespace krGeom
