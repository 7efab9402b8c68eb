#pragma once

#include <functional>
#include <span>

#include "krLinear/Range.h"

namespace krGeom {

// Calls visit(i, j), i < j, once for every two boxes that have a point in common. Boxes that are
// unbounded or not finite touch nothing. The order of the calls depends on the boxes alone.
void forEachTouchingPair(std::span<const krLinear::Range3d> boxes,
                         const std::function<void(int, int)>& visit);

// The box with a margin on all sides; an unbounded one stays as it is.
krLinear::Range3d grown(krLinear::Range3d box, double margin);

}  // namespace krGeom
