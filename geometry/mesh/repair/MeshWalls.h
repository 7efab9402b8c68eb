#pragma once

#include <vector>

#include "krGeom/CompactMesh.h"

namespace krGeom {

class MeshPieces;

// Walls within a body that hang on its shell are there once in many files, and so bound one of the
// two rooms beside them only. Returns their other sides: with these each room is a body.
std::vector<MeshTriangle> meshMissingWalls(const CompactMesh& mesh, const MeshPieces& pieces);

}  // namespace krGeom
