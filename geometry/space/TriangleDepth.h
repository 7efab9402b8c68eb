#pragma once

#include <array>

#include "krLinear/Point.h"

namespace krGeom {

// The shortest way that one of two triangles would have to go until they don't cross. It leads
// across one of them or across a side of each.
double crossingDepth(const std::array<krLinear::Point, 3>& a,
                     const std::array<krLinear::Point, 3>& b);

}  // namespace krGeom
