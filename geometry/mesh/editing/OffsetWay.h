#pragma once

#include <optional>

#include "kr/vector.h"
#include "krLinear/Point.h"

namespace krGeom {

// How far a way must lead along the normal.
struct OffsetPlane {
  krLinear::Normal normal;
  double least = 1;
  double miss(const krLinear::Vector& way) const { return least - way * normal; }
};

// The shortest way that reaches all planes, nothing where they face each other.
std::optional<krLinear::Vector> findOffsetWay(const kr::vector<OffsetPlane>& planes);

}  // namespace krGeom
