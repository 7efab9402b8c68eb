#pragma once

#include "krGeom/PointMesh.h"

// Splitting a polygon with n corners into n - 2 triangles, wound like it. It may be hollow, have
// corners on straight sides, be a little bent, and hold a hole that a double side joins to its rim.
namespace krGeom {

// Whether both triangles around the first corner are good and at less than 60 degrees to each
// other, as in most quads: a quick test that spares the general one.
bool isPlainQuad(const krLinear::Point& a, const krLinear::Point& b, const krLinear::Point& c,
                 const krLinear::Point& d);

// The first corner around which all triangles neither fold nor lack area, or -1; 0 for a polygon
// that has none itself.
int fanCorner(const kr::vector<krLinear::Point>& polygon);

// Around that corner, or else by cutting off one corner after the other, in time n squared. A
// polygon with a missing vertex is split around its first corner.
void splitPolygon(const PointMesh& mesh, const int* polygon, int numCorners,
                  MeshTriangle* triangles);

}  // namespace krGeom
