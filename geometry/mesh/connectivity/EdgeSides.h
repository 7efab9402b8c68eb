#pragma once

#include <vector>

#include "krLinear/Point.h"

namespace krGeom {

// A face at an edge where several meet, whose vertices don't tell how they belong together.
struct EdgeSide {
  krLinear::Vector inward;  // from the edge into the face
  bool isForward;           // whether the face's winding passes the edge along the given axis
};

// The angle of each side around the axis, over a whole turn. Those that lie on each other have the
// same.
std::vector<double> edgeSideAngles(const krLinear::Vector& axis,
                                   const std::vector<EdgeSide>& sides);

// The partner of each side, or -1 for one that is left over. Bodies that touch along an edge, or
// with whole sides, each get their own. Sides that pass the edge the same way come together only
// when no others are left, as where one of two neighbours is turned over.
std::vector<int> pairEdgeSides(const krLinear::Vector& axis, const std::vector<EdgeSide>& sides);

}  // namespace krGeom
