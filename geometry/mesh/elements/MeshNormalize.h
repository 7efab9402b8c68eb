#pragma once

#include "krGeom/CompactMesh.h"

namespace krGeom {

// Brings vectors of three floats to unit length; one without length becomes (0, 0, 1).
void meshNormalize(float* vectors, int count);
void meshNormalize(PointMesh& mesh);  // its normals

// Centres the mesh on the origin and makes the longest side of its box 1. One without extent stays.
void meshNormalizeVertices(CompactMesh& mesh);

// Whether every vertex normal points to the front of the triangles and strips around it. Also
// without normals.
bool meshNormalsMatchWinding(const CompactMesh& mesh);

}  // namespace krGeom
