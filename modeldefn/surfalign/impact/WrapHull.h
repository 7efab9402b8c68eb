#pragma once

#include <optional>

#include "modeldefn/surfalign/impact/SectionProfile.h"

// A tape laid over a profile. Points are in the coordinates of a section: x is a, y is b, z is
// unused.

namespace surfalign {

// The convex hull within a tolerance, counter-clockwise from the point of largest x back to it.
// Points on a line give that line there and back, from the bottom if it is upright. Empty when all
// coincide.
Polyline zs_ped_convex_hull_2d(const std::vector<Vec>& points, double tolerance);

// The hull of as much of the profile as a tape of this length can reach; empty when it is too
// short.
Polyline zs_ped_wrap_hull(const std::vector<Polyline>& profile, double length, double tolerance);

// Where a tape ends that rises from y = 0 to the hull's first point and goes on over its top.
// Nothing when it reaches past the hull's far end.
std::optional<Vec> endOfTape(const Polyline& hull, double length);

}  // namespace surfalign
