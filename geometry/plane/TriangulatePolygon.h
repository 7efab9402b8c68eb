#pragma once

#include "kr/vector.h"
#include "krGeom/BitVector.h"
#include "krLinear/Point.h"

namespace krUtil {
class Progress;
}

namespace krGeom {

// Fills a ring of n points, which need not be plane, with n - 2 triangles: those that fold least
// where they meet, and then have the least area. Each is three indices, wound like the ring. Bit
// a * n + b of `forbidden` rules out triangles with an edge from a to b, as long as there are
// others. False, and no triangles, when the progress is cancelled. Takes time n cubed, but from
// 1000 points on n log n, with nearly as good triangles; from 200 on too if these don't fold.
bool triangulatePolygon(const kr::vector<krLinear::Point>& points, kr::vector<int>& triangles,
                        const krGeom::BitVector* forbidden = nullptr,
                        krUtil::Progress* progress = nullptr);

// Invalid for a triangle without area, or then (0, 0, 1) when asked for.
krLinear::Normal triNormal(const krLinear::Point& p0, const krLinear::Point& p1,
                           const krLinear::Point& p2, bool defaultWhenDegenerate);

}  // namespace krGeom
