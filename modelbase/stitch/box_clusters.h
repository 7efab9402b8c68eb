#pragma once

#include <vector>

#include "krLinear/Range.h"

namespace krModelDefn {

// Groups boxes until no two groups' boxes come within the tolerance. A negative one stands for a
// tenth of the longest side of either. An unbounded box is near all others. Indices rise within
// each group, and so do the groups' first ones.
std::vector<std::vector<int>> clusterBoxes(std::vector<krLinear::Range3d> boxes, double tolerance);

}  // namespace krModelDefn
