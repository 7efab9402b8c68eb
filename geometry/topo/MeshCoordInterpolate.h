#pragma once

#include "krGeom/CompactMesh.h"
#include "krGeom/adjacency.h"

namespace krGeom {

// The place w0 * a + w1 * b, in a triangle that both coordinates touch within the tolerance. Not
// valid without such a triangle or when one of the coordinates is not valid.
MeshCoord meshCoordInterpolate(const CompactMesh& mesh, const MeshAdjTris& adjacency, double w0,
                               const MeshCoord& a, double w1, const MeshCoord& b, double tolerance);

}  // namespace krGeom
