#pragma once

#include "kr/vector.h"
#include "krLinear/Point.h"

namespace krTess {

// Do any two segments meet? `first` and `second` name the first pair that is found.
//
// A polyline joins each point to the next one; neighbours, among them the first and last segment of
// one that ends where it starts, count only when they overlap. Otherwise the points are taken in
// pairs. A segment without length sets `degenerate`, and the answer is false.
bool isIntersection(const kr::vector<krLinear::Point2>& points, bool polyline, int& first,
                    int& second, bool& degenerate);

}  // namespace krTess
