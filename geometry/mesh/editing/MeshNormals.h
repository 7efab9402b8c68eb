#pragma once

#include "krGeom/CompactMesh.h"

namespace krGeom {

// Gives each vertex the mean direction of the triangles around it, and (0, 0, 1) where there are
// none. Triangles without area have no say.
void meshComputeNormals(CompactMesh& mesh);

void meshComputeTriangleNormals(CompactMesh& mesh);  // (0, 0, 1) for a triangle without area

}  // namespace krGeom
