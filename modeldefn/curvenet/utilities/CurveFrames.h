#pragma once

#include "kr/vector.h"
#include "krLinear/Matrix.h"
#include "krNQ/nqCompactSpline.h"

namespace krModeling {

// A right-handed frame for each of the rising parameters: its origin on the curve, z along it, and
// x starting out towards `up`, then turning about the curve as little as it can. Parameters within
// the tolerance of the curve's start repeat the frame before them.
void generateRotationMinimizingFrames(double tolerance, const krNQ::nqCompactSpline& curve,
                                      const krLinear::Vector& up, const kr::vector<double>& params,
                                      kr::vector<krLinear::AffineMatrix>& frames);

// Moves, turns and scales an open curve so that it runs from p0 to p1, and returns 0. With
// `alongChord` its distances from the chord stay. 1, and no change, for a closed curve and when its
// ends or the two points are within the tolerance of each other.
int zsCurveScaleRotate(krNQ::nqCompactSpline& curve, const krLinear::Point& p0,
                       const krLinear::Point& p1, double tolerance, bool alongChord);

}  // namespace krModeling
