#pragma once

#include "krGeom/CompactMesh.h"

namespace krGeom {

// Splits triangles that pass through each other along their common lines, and keeps of the bodies
// what lies outside: those that crossed become one. Sheets stay whole. A body is a closed piece
// with a volume; one that is inside out is turned, unless it is a cavity.
//
// False if something crosses that had to stay so, or a part went that was inside out.
bool meshUniteBodies(CompactMesh& mesh);

}  // namespace krGeom
