#pragma once

#include "krLinear/Line.h"
#include "krNQ/NQShared.h"
#include "krNQ/nqCompactSpline.h"

namespace krModeling {

// Polynomial cubics of 12 spans over [0, 1] near circles. They lie about the plane's origin, start
// on its first axis and run counter-clockwise about its normal. Empty for a plane without a normal.
class zsCurveCircle {
 public:
  static krNQ::NQSharedHandle<nq_spline> makeCircle(double radius,  // periodic
                                                    const krLinear::ParamPlane& plane);
  // An angle below 0 gives the whole circle.
  static krNQ::NQSharedHandle<nq_spline> makeArc(double radius, double angleDegrees,
                                                 const krLinear::ParamPlane& plane);
};

// The circle through two points that has the tangent at the first or else at the second. Its plane
// has the centre as origin, and axes towards that point and along the tangent. False, with the
// middle of the chord as centre, when the tangent lies along the chord.
bool getCircleCenterAndRadius(const krLinear::Point& p0, const krLinear::Point& p1,
                              const krLinear::Vector& tangent, bool atFirst,
                              krLinear::ParamPlane& plane, double& radius);

// Two arcs over [0, 2] that go from p0 along t0 to p1 along t1 without a corner; either may be
// straight. False, with the result untouched, when the points coincide, a tangent is not valid, or
// the curve would have to turn back on a line.
bool biarc(const krLinear::Point& p0, const krLinear::Normal& t0, const krLinear::Point& p1,
           const krLinear::Normal& t1, kr::Reference<krNQ::nqCompactSpline>& result);

}  // namespace krModeling
