#pragma once

#include "krGeom/CompactMesh.h"

namespace krGeom {

// Splits triangles that pass through each other along their common lines, and keeps of the bodies
// what lies outside: those that crossed become one. Sheets stay whole. A body is a closed piece
// with a volume. One that is inside out is turned, unless it is a cavity, or a socket or hole that
// may stand out: then more than half of it lies in others, and it hardly narrows where it comes
// out.
//
// False if something crosses that had to stay so, a part went that was inside out, or a body that
// was taken for a socket stands out so far that it may be none.
bool meshUniteBodies(CompactMesh& mesh);

// Whether a body lies in another one and flush with its side but for rounding, so that they cross
// nothing. Uniting takes it away.
bool meshHasSunkBodies(const CompactMesh& mesh);

}  // namespace krGeom
