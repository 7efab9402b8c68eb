#pragma once

#include "krLinear/Line.h"

namespace krGeom {

// Cuts a triangle by the plane p * (n0, n1, n2) + n3 = 0, on which points within tol lie. 0: it
// passes, 1: one corner lies on it, 2: the cut runs from p0 to p1, 3: the triangle lies in it, and
// nothing is written. Each cut point is t times the corner e[0] plus 1 - t times e[1], corners
// being numbered from 0; for a corner itself t is 1 and both are that corner.
//
// At the very height of a flat face the outlines above and below it come out together, in pieces.
// For a whole one cut a little beside it.
int intersect(const double plane[4], const krLinear::Point& a, const krLinear::Point& b,
              const krLinear::Point& c, double tol, krLinear::Point& p0, double& t0, int (&e0)[2],
              krLinear::Point& p1, double& t1, int (&e1)[2]);
int intersect(const double plane[4], const krLinear::Point& a, const krLinear::Point& b,
              const krLinear::Point& c, double tol, krLinear::Point& p0, krLinear::Point& p1);

// The number of points that a circle has in a plane. Its centre is the origin of its own plane. A
// point of contact is written twice.
int circlePlaneIntersect(const krLinear::Plane& circlePlane, double radius,
                         const krLinear::Plane& plane, krLinear::Point out[2]);

}  // namespace krGeom
