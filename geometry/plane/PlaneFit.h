#pragma once

#include "kr/vector.h"
#include "krGeom/PointMesh.h"
#include "krLinear/Line.h"

namespace krGeom {

// The plane through the centre of the points that lies nearest to them. The result is the number
// of directions in which they spread, 2 at most: 1 for points on a line, whose plane is one of
// many, and 0 for a single place, with a normal along z. What counts as spreading is absolute, so
// scale tiny shapes up.
int fit(int n, const krLinear::Point* points, krLinear::Plane& plane);
int fit(const PointMesh& mesh, krLinear::Plane& plane);

// Whether at least three points lie on one plane within the tolerance. Three always do.
bool recognizePlane(const kr::vector<krLinear::Point>& points, krLinear::Plane& plane, double tol);
bool recognizePlane(const PointMesh& mesh, krLinear::Plane& plane, double tol);

// The plane through the first and the last point that lies nearest to the others. Its normal is not
// valid when those two coincide or there are no others.
void fitWithEndsOnPlane(int n, const krLinear::Point* points, krLinear::Plane& plane);

}  // namespace krGeom
