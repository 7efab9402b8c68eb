#pragma once

#include <vector>

namespace nqi {

// The middle of points in space and the axes in which they reach farthest, less far and least, unit
// and right-handed, with their largest distances from the middle along each.
struct PrincipalAxes {
  double middle[3] = {}, axes[3][3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
  double reach[3] = {};
};
PrincipalAxes principalAxes(const std::vector<double>& points);  // three coordinates each

}  // namespace nqi
