#pragma once

#include "krGeom/CompactMesh.h"
#include "krGeom/adjacency.h"

namespace krGeom {

// Writes the box of the triangles around each vertex: six floats, the minimum first. Without any,
// the minima are the largest float and the maxima its negative.
void meshComputeNeighbourBBoxes(const CompactMesh& mesh, const MeshAdjTris& adjacency,
                                float* boxes);

}  // namespace krGeom
