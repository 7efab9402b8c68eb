#pragma once

#include "krGeom/CompactMesh.h"

namespace krGeom {

// Gives each vertex the mean direction of the triangles around it, and (0, 0, 1) where there are
// none. Triangles without area have no say.
void meshComputeNormals(CompactMesh& mesh);

// The same for a mesh that has normals, where vertices at one place with the same normal keep one:
// so seams don't show, and sharp edges stay sharp. If some vertices have moved, only around these.
void meshRenewNormals(CompactMesh& mesh, const BitVector* moved = nullptr);

void meshComputeTriangleNormals(CompactMesh& mesh);  // (0, 0, 1) for a triangle without area

}  // namespace krGeom
