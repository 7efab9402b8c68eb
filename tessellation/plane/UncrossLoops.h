#pragma once

#include "kr/vector.h"
#include "krLinear/Point.h"

namespace krTess {

// Rewires closed loops until no two segments cross. A segment leads from point i to point
// successors[i]. The triangles that are appended to `patches` make up for the change: together with
// a triangulation of the new loops they have just the old ones as their border.
// False when the loops are too tangled for that.
bool uncrossLoops(const kr::vector<krLinear::Point2>& points, kr::vector<int>& successors,
                  kr::vector<int>& patches);

}  // namespace krTess
