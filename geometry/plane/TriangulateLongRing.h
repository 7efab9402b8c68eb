#pragma once

#include "kr/vector.h"
#include "krGeom/BitVector.h"
#include "krLinear/Point.h"

namespace krUtil {
class Progress;
}

namespace krGeom {

// As triangulatePolygon, for long rings: nearly as good, in time n log n. False when there is a
// forbidden edge or a fold, and when the progress is cancelled, which leaves none.
bool triangulateLongRing(const kr::vector<krLinear::Point>& points, kr::vector<int>& triangles,
                         const BitVector* forbidden, krUtil::Progress* progress);

}  // namespace krGeom
