#pragma once

#include "kr/vector.h"
#include "krUtil/values.h"

namespace krUtil {

int ceilPowerOfTwo(int n);  // 1 below 2, and 2^30 for all that is larger

// Sets the corners so that no two rectangles overlap and returns the rectangle around them, from
// (0, 0), with both extents a power of two if wanted. Empty rectangles take no room.
IntRange2d pack(kr::vector<IntRange2d>& rectangles, bool powerOfTwo);

}  // namespace krUtil
