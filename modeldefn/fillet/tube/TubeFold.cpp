/*
 * Tests a row of tube arcs for folds by measuring how near the centres of following and preceding
 * arcs come to each arc.
 */
#include "modeldefn/fillet/tube/TubeFold.h"

namespace msf {
namespace {

double distanceFrom(const CarriedArc& arc, const Vector& P) {
  const Vector way = P - arc.centre, Y = cross(arc.T, arc.X);
  const double turn = 2 * std::numbers::pi;
  double angle = std::atan2(way * Y, way * arc.X);
  // Moves the angle to its first equivalent from lo on: with lo 0, -90 degrees becomes 270.
  angle += turn * std::ceil((arc.radians.lo - angle) / turn);
  if (angle <= arc.radians.hi)
    return std::hypot(way * arc.T, across(way, arc.T).length() - arc.radius);
  const auto toEnd = [&](double a) {
    return distance(way, arc.radius * (std::cos(a) * arc.X + std::sin(a) * Y));
  };
  return std::min(toEnd(arc.radians.lo), toEnd(arc.radians.hi));
}

}  // namespace

// From an arc's own centre the distance falls along the curve only inside a fold.
bool foldsOver(const std::vector<CarriedArc>& arcs, double tol) {
  const int count = int(arcs.size());
  for (int i = 0; i < count; ++i)
    for (int step : {-1, 1}) {
      double nearest = arcs[i].radius, next;
      // With radius 5 on a straight curve, a centre 1 further on is sqrt(26) away, so the walk
      // stops at once. In a bend of radius 3, a quarter turn on gives hypot(3, 2), about 3.6.
      for (int j = i + step;
           j >= 0 && j < count && (next = distanceFrom(arcs[i], arcs[j].centre)) < nearest;
           j += step)
        nearest = next;
      if (nearest < arcs[i].radius - tol) return true;
    }
  return false;
}

}  // namespace msf
