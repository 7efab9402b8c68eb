#include "geometry/mesh/editing/OffsetWay.h"

#include <algorithm>
#include <limits>

#include "krLinear/operations.h"

namespace krGeom {
namespace {

using krLinear::Vector;

constexpr double kLeastMiss = 1e-4, kLeastAngle = 1e-6;

// The shortest one that ends on both planes and reaches the first n others.
std::optional<Vector> findOnLine(const OffsetPlane& a, const OffsetPlane& b,
                                 const kr::vector<OffsetPlane>& planes, int n) {
  const Vector line = cross(a.normal, b.normal);
  const double size2 = line.length2(), cosine = a.normal * b.normal;
  if (size2 < kLeastAngle * kLeastAngle) return {};
  const Vector foot =
      (a.normal * (a.least - b.least * cosine) + b.normal * (b.least - a.least * cosine)) / size2;
  double low = -std::numeric_limits<double>::max(), high = -low;
  for (int i = 0; i < n; ++i) {
    const double rise = line * planes[i].normal, miss = planes[i].miss(foot);
    if (rise > kLeastAngle)
      low = std::max(low, miss / rise);
    else if (rise < -kLeastAngle)
      high = std::min(high, miss / rise);
    else if (miss > kLeastMiss)
      return {};
  }
  if (low > high + kLeastMiss) return {};
  return foot + line * std::clamp(0.0, low, std::max(low, high));
}

}  // namespace

// Each plane that the way so far misses has the next way on it, which is looked for in the same
// manner among the planes before.
std::optional<Vector> findOffsetWay(const kr::vector<OffsetPlane>& planes) {
  Vector way;
  for (int i = 0; i < planes.size(); ++i) {
    const OffsetPlane& a = planes[i];
    if (a.miss(way) <= kLeastMiss) continue;
    way = a.normal * a.least;
    for (int j = 0; j < i; ++j) {
      if (planes[j].miss(way) <= kLeastMiss) continue;
      const std::optional<Vector> next = findOnLine(a, planes[j], planes, j);
      if (!next) return {};
      way = *next;
    }
  }
  return way;
}

}  // namespace krGeom
