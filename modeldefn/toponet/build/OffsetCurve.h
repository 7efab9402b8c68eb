#pragma once

#include <functional>
#include <optional>

#include "modeldefn/toponet/core/Records.h"

namespace krModeling::CNetTopo {

// The point that stands for the curve's at a parameter; nothing where there is none.
using OffsetPoint = std::function<std::optional<krLinear::Point>(double t)>;

// A curve through such points, with the parameters of the given one. It gets more knots until it is
// within the tolerance, or very close ones where the points have a kink. Null when a point is
// missing or the fit fails.
SplineRef fitOffsetCurve(const SplineRef& curve, const OffsetPoint& offsetAt, bool keepEndTangents,
                         double tolerance);

}  // namespace krModeling::CNetTopo
