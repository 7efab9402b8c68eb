#pragma once

#include "krGeom/CompactMesh.h"

// Round shapes with normals, for an empty mesh. n, at least 1, is the number of segments in a
// quarter turn.
namespace krGeom {

void constructSphere(const krLinear::Point& centre, float radius, int n, CompactMesh& mesh);
// The part towards x, y and z, with n + 1 segments; n may be 0.
void constructSphereOctant(const krLinear::Point& centre, float radius, int n, CompactMesh& mesh);

// They reach from the apex, or the base, along the axis by the radius times the ratio. The cone has
// a base there, and its apex has no normal. The cylinder is open.
void constructCone(const krLinear::Point& apex, const krLinear::Vector& axis, float radius,
                   float lengthRatio, int n, CompactMesh& mesh);
void constructCylinder(const krLinear::Point& base, const krLinear::Vector& axis, float radius,
                       float lengthRatio, int n, CompactMesh& mesh);

}  // namespace krGeom
