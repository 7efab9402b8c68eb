/*
 * Lays a tape over the points of a section. zs_ped_wrap_hull() finds the foremost point, drops
 * what lies farther back than the tape can reach and hands the rest to zs_ped_convex_hull_2d().
 * endOfTape() walks along such a hull from its first corner, so it relies on the counter-clockwise
 * order and on the start at the largest x.
 */
#include "modeldefn/surfalign/impact/WrapHull.h"

// The hull is found by Quickhull, which ends where no point is the tolerance outside an edge:
// O(n log n) as a rule.

namespace surfalign {
namespace {

// Appends the hull's corners behind `from`, up to and with `to`.
void appendCorners(const Vec& from, const Vec& to, const std::vector<Vec>& points, double tolerance,
                   Polyline& hull) {
  // The hull runs counter-clockwise, so outside is to the right: from (1, 0) to (0, 1) it is (1,
  // 1) / sqrt(2), and the point (1, 1) is 0.71 outside.
  const Vec outwards = unit({to.y - from.y, from.x - to.x, 0});
  const auto height = [&](const Vec& point) { return (point - from) * outwards; };
  std::vector<Vec> outside;
  for (const Vec& point : points)
    if (height(point) >= tolerance && point != to) outside.push_back(point);
  if (outside.empty()) return hull.push_back(to);
  const Vec corner = std::ranges::max(outside, {}, height);
  appendCorners(from, corner, outside, tolerance, hull);
  appendCorners(corner, to, outside, tolerance, hull);
}

// The corners at or beyond x = level, and where the segments cross it.
std::vector<Vec> pointsBeyond(const std::vector<Polyline>& profile, double level) {
  std::vector<Vec> points;
  const auto side = [&](const Vec& p) {
    return p.x < level - NQ_tol_dist ? -1 : p.x >= level + NQ_tol_dist ? 1 : 0;
  };
  for (const Polyline& polyline : profile)
    for (size_t k = 0; k < polyline.size(); ++k) {
      const Vec &before = polyline[k > 0 ? k - 1 : 0], &point = polyline[k];
      // Points within NQ_tol_dist of the level have side 0 and are kept as they are, so a crossing
      // is added only between points clearly apart in x. With level 2, a segment from x = 0 to 8
      // is cut at 0.25.
      if (side(before) * side(point) < 0)
        points.push_back(mix(before, point, Interval{before.x, point.x}.fractionOf(level)));
      if (side(point) >= 0) points.push_back(point);
    }
  return points;
}

}  // namespace

Polyline zs_ped_convex_hull_2d(const std::vector<Vec>& points, double tolerance) {
  if (points.empty()) return {};
  const Vec right = std::ranges::max(points, {}, &Vec::x),
            top = std::ranges::max(points, {}, &Vec::y);
  const Vec left = std::ranges::min(points, {}, &Vec::x),
            bottom = std::ranges::min(points, {}, &Vec::y);
  const bool flat = top.y - bottom.y < tolerance;
  if (right.x - left.x < tolerance) return flat ? Polyline() : Polyline{bottom, top, bottom};
  if (flat) return {right, left, right};
  // The two ends of the first edge must differ. If the top is hardly higher than the right point,
  // the left one serves, which is at least the tolerance away.
  const Vec opposite = top.y - right.y < tolerance ? left : top;
  Polyline hull{right};
  appendCorners(right, opposite, points, tolerance, hull);
  appendCorners(opposite, right, points, tolerance, hull);
  return hull;
}

Polyline zs_ped_wrap_hull(const std::vector<Polyline>& profile, double length, double tolerance) {
  // An empty profile leaves front.y infinite, so the reach is negative and the hull empty.
  Vec front(-HUGE_VAL, HUGE_VAL, 0);
  for (const Polyline& polyline : profile)
    for (const Vec& point : polyline)
      if (point.x > front.x) front = point;
  // With length 10 and the front at (5, 3), 7 is left after the rise, so nothing behind x = -2 can
  // be touched.
  const double reach = length - front.y;
  if (reach < tolerance) return {};
  return zs_ped_convex_hull_2d(pointsBeyond(profile, front.x - reach), tolerance);
}

std::optional<Vec> endOfTape(const Polyline& hull, double length) {
  if (hull.empty()) return std::nullopt;
  const double farEnd = std::ranges::min(hull, {}, &Vec::x).x;
  double left = length - hull[0].y;
  for (size_t k = 1; k < hull.size(); ++k) {
    const double segment = (hull[k] - hull[k - 1]).length();
    // With 2 left on a segment of 4 the tape ends at its middle; within NQ_tol_dist of a corner it
    // ends at the corner.
    if (left < segment - NQ_tol_dist) return mix(hull[k - 1], hull[k], left / segment);
    if (left <= segment + NQ_tol_dist) return hull[k];
    // Tested after the corner itself, so a tape that ends just at the far end still counts. Three
    // points are a line there and back.
    if (hull[k].x <= farEnd + NQ_tol_dist || hull.size() == 3) break;  // the rest is the underside
    left -= segment;
  }
  return std::nullopt;
}

}  // namespace surfalign
