#pragma once

#include <array>

#include "krLinear/Point.h"
#include "modeldefn/curvenet/utilities/BlendCurve.h"

// The derivatives that a blend curve is to go on with where it is attached.

namespace krModeling::blend {

using Derivatives = std::array<krLinear::Vector, BlendPoint::kHighestOrder + 1>;  // the point first

Derivatives derivativesOf(const nq_spline* curve, double t, int order);

// Whether the point lies on a surface, without a curve or tangent to follow: the first solution
// picks the direction.
inline bool choosesDirection(const BlendPoint& point) {
  return point.surface && !point.uvCurve && point.tangentMode == BlendPoint::kNoTangent;
}

// Both write the point's results and lower its order to what could be found. For a point that
// chooses its direction the first gives the surface's normal only.
void findTargets(BlendPoint& point);
void findTargetsOnSurface(BlendPoint& point, const krLinear::Vector& direction);

}  // namespace krModeling::blend
