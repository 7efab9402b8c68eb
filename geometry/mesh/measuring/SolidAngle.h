#pragma once

#include <cmath>

#include "krLinear/Point.h"
#include "krLinear/operations.h"

namespace krGeom {

// Of a triangle as seen from the origin, positive if that lies behind it (van Oosterom and
// Strackee). Those of a closed surface add up to 4 pi for each time that it encloses the origin.
inline double solidAngle(const krLinear::Vector& a, const krLinear::Vector& b,
                         const krLinear::Vector& c) {
  const double la = a.length(), lb = b.length(), lc = c.length();
  return 2 * std::atan2(a * cross(b, c), la * lb * lc + a * b * lc + b * c * la + c * a * lb);
}

}  // namespace krGeom
