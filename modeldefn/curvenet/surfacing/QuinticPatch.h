#pragma once

#include <array>

#include "modeldefn/curvenet/surfacing/SplineTools.h"

namespace krModeling::surfacing {

// The twist that the bilinearly blended Coons patch has at a corner, from the points and first
// partials at all four.
Vec coonsTwist(const std::array<SurfacePoint, 4>& corners, int corner);

// Changes the twist of a biquintic Bezier patch at one corner; its boundary stays.
void addTwist(nq_surface* quintic, int corner, const Vec& change);

}  // namespace krModeling::surfacing
