#pragma once

#include "kr/vector.h"
#include "krLinear/Point.h"

namespace krTess {

// Does a-b run through the polygon, whose last point joins its first, without crossing a side or
// running along one?
bool isDiagonal(const krLinear::Point2& a, const krLinear::Point2& b,
                kr::vector<krLinear::Point2> polygon);

// A fan about the first index. False for fewer than three, and the triangles then stay as they are.
bool splitPolygonToTriangles(const kr::vector<int>& polygon, kr::vector<int>& triangles);

}  // namespace krTess
