/*
 * Tests segments and points against the six planes of a frustum, whose inside is below all of
 * them. The segment is kept as a range of parameters from 0 at p0 to 1 at p1, which each crossed
 * plane can only narrow.
 */
#include "geometry/space/FrustumTests.h"

#include <algorithm>

#include "krLinear/operations.h"

namespace krGeom {

using krLinear::Point;
using krLinear::PointFlt;

static bool isOutside(const Point& p, const krLinear::Plane& plane) {
  return isAbove(p, plane, krLinear::epsilonTol);
}

// Cuts the segment down to what lies below each plane in turn.
bool lineFrustumIntersect(const PointFlt& p0, const PointFlt& p1, const Frustum& frustum,
                          PointFlt& hit) {
  const Point from(p0), to(p1);
  double enter = 0, leave = 1;
  for (int i = 0; i < 6; ++i) {
    const krLinear::Plane& plane = frustum.plane(i);
    const bool fromOutside = isOutside(from, plane), toOutside = isOutside(to, plane);
    if (fromOutside && toOutside) return false;
    if (fromOutside == toOutside) continue;
    // Heights 2 and -1 give t = 2/3. Since isOutside works with a tolerance, both heights may have
    // the same sign, and the clamp then keeps t on the segment.
    const double a = plane.eval(from), b = plane.eval(to), t = std::clamp(a / (a - b), 0.0, 1.0);
    if (fromOutside)
      enter = std::max(enter, t);
    else
      leave = std::min(leave, t);
  }
  if (enter > leave) return false;
  // Returns p0 unchanged if nothing was cut from the start, free of rounding.
  hit = enter == 0 ? p0 : PointFlt(from + (to - from) * enter);
  return true;
}

bool lineFrustumIntersect(const PointFlt& p0, const PointFlt& p1, const Frustum& frustum) {
  PointFlt hit;
  return lineFrustumIntersect(p0, p1, frustum, hit);
}

bool pointFrustumIntersect(const Point& p, const Frustum& frustum) {
  for (int i = 0; i < 6; ++i) {
    if (isOutside(p, frustum.plane(i))) return false;
  }
  return true;
}

}  // namespace krGeom
