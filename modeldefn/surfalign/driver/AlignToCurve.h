#pragma once

#include <cstdint>

#include "modeldefn/surfalign/rows/AlignSlider.h"

namespace surfalign {

// How places on the edge find theirs on the curve. Any other value takes the nearest points of the
// curve's sweep.
enum CurveMode : int {
  kCurveByCrossPlanes = 0,  // mixed with the next by the fraction
  kCurveByParameter = 1,
  kRefitThenToCurve = 2,  // the slave first gets the curve's knots
  kRefitToCurveOnly = 3   // and keeps its shape
};

}  // namespace surfalign

// Puts an edge of a surface on a curve from t0 to t1. The rows up to `continuity`, 0 to 2, move as
// the edge does and then get the arms that the options ask for; the rows behind are blended.
//
// It is zs_srf_align_srf to the curve swept outward, and has its arguments and results; *maxAngle
// is that to the sweep before the rows got their own shape back. After a failure the slave is
// unchanged. The number without a name is not read.
int zs_srf_align_crv(nq_surface* slave, int edgeNo, const nq_spline* crv, double t0, double t1,
                     int continuity, std::int64_t, int careful, int fitCount, double distTol,
                     double angleTol, int curveMode, zs_alignSlider* options, double fraction,
                     double* maxDist, double* maxAngle);
