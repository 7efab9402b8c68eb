#pragma once

#include <functional>
#include <vector>

#include "modeldefn/fillet/align/AlignData.h"
#include "modeldefn/fillet/records/RailEval.h"

// The directions in which an aligned fillet is to leave its rails at their ends, at changes of
// surface and at the limits of the range that stays as it was.

namespace msf {

struct Target {
  double u = 0;
  Vector P, D;           // the direction is a unit tangent of the side
  double angle = 0;      // of D, as angleAtRail
  double curvature = 0;  // of the section, towards where the rail goes
};
using Targets = std::vector<Target>;  // by rising u

// `record` has the new rails, `source` the old fillet.
Targets zs_msf_eAlign_rail_targets(const zs_msf_header* record, const zs_msf_header* source,
                                   int side, const AlignPlan& plan);

// Whether x lies between a and b with a hundredth of the way to spare.
inline bool liesWellBetween(const Target& x, const Target& a, const Target& b) {
  return x.u > Interval{a.u, b.u}.at(0.01) && x.u < Interval{a.u, b.u}.at(0.99);
}

// The polygon over u through a value of each of two or more targets.
krNQ::OwnedSpline lawThrough(const Targets& targets,
                             const std::function<double(const Target&)>& valueOf);

// The angle of D in radians, from the rail's tangent towards normal x tangent.
inline double angleAtRail(const RailFrame& rail, const Vector& D) {
  return std::atan2(D * rail.binormal(), D * unit(rail.dP));
}
inline Vector directionAtRail(const RailFrame& rail, double angle) {
  return std::cos(angle) * unit(rail.dP) + std::sin(angle) * rail.binormal();
}

}  // namespace msf
