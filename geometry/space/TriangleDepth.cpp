#include "geometry/space/TriangleDepth.h"

#include <algorithm>
#include <cfloat>

#include "geometry/mesh/elements/TriangleEdges.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

using Corners = std::array<krLinear::Point, 3>;

// How far one of them would have to move this way until it has passed the other.
double overlapAlong(const krLinear::Vector& way, const Corners& a, const Corners& b) {
  const auto rangeOf = [&](const Corners& corners) {
    return std::ranges::minmax(
        {way * (corners[0] - a[0]), way * (corners[1] - a[0]), way * (corners[2] - a[0])});
  };
  const auto [lowA, highA] = rangeOf(a);
  const auto [lowB, highB] = rangeOf(b);
  return std::min(highA - lowB, highB - lowA) / way.length();
}

}  // namespace

double crossingDepth(const Corners& a, const Corners& b) {
  const auto side = [](const Corners& corners, int i) {
    return corners[nextCorner(i)] - corners[i];
  };
  double least = DBL_MAX;
  const auto tryWay = [&](const krLinear::Vector& way) {
    if (way.length2() > 0) least = std::min(least, overlapAlong(way, a, b));
  };
  for (const Corners& corners : {a, b}) tryWay(cross(side(corners, 0), side(corners, 1)));
  for (int i = 0; i < 3; ++i) {
    for (int k = 0; k < 3; ++k) tryWay(cross(side(a, i), side(b, k)));
  }
  return least;
}

}  // namespace krGeom
