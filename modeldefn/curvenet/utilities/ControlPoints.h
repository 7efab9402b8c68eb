#pragma once

#include <algorithm>
#include <span>

#include "krLinear/Point.h"
#include "krNQ/nqCompactSpline.h"

// The control points of compact splines as points in space. Coordinates that a curve lacks are 0.

namespace krModeling {

inline krLinear::Point controlPoint(const krNQ::nqCompactSpline& curve, int i) {
  krLinear::Point point;
  for (int c = 0; c < std::min(curve.dim, 3); ++c) point[c] = curve.cvs[i * curve.cvSize + c];
  return point;
}

// The weight stays.
inline void setControlPoint(krNQ::nqCompactSpline& curve, int i, const krLinear::Point& point) {
  for (int c = 0; c < std::min(curve.dim, 3); ++c) curve.cvs[i * curve.cvSize + c] = point[c];
}

// The clamped spline with knots 0, 1, 2 ... on more than `degree` control points.
inline krNQ::nqCompactSpline splineOnPoints(std::span<const krLinear::Point> points, int degree) {
  krNQ::nqCompactSpline curve(int(points.size()) - degree, degree, 0, 3, false);
  for (int i = 0; i < curve.getNumCVs(); ++i) setControlPoint(curve, i, points[i]);
  for (int i = -degree; i <= curve.n + degree; ++i) curve.knots[i] = std::clamp(i, 0, curve.n);
  return curve;
}

}  // namespace krModeling
