#pragma once

#include "krGeom/CompactMesh.h"

namespace krGeom {

// Splits triangles that pass through each other along their common lines, and keeps of the bodies
// what lies outside: those that crossed become one. Sheets stay whole. A body is a closed piece
// with a volume. One that is inside out is taken away from the others if more than half of it lies
// in them, as cavities, sockets and holes do, and else it is turned.
//
// False if something crosses that had to stay so, a part went that was inside out, or a body that
// is so lies about half in others, and either may be wrong.
bool meshUniteBodies(CompactMesh& mesh);

}  // namespace krGeom
