#pragma once

#include "modeldefn/surfalign/rows/CurveEntity.h"

namespace surfalign {

enum AdaptiveStart : int {
  kStartFromSpline = 1,      // a copy of the given spline; kFitFromShape always does
  kStartWithEqualSpans = 2,  // this and the next take the given degree and number of spans
  kStartSpacedLikeSpline = 3
};

// The tag of a result whose parameter follows u or v of the curve's surface.
inline constexpr int kFlowsWithSurface = 99;

}  // namespace surfalign

// Fits a spline to a curve, or with `useRange` to its stretch from t0 to t1, in an EntityFitMode.
// Up to `passes` fits are made, between which the spans are halved that miss the distance or the
// sine of the tangents' angle. The best one is kept, and the outputs are its largest, or -1.
//
// The result, the caller's and null without a pass, has the stretch as its domain ([-t0, -t1] when
// that runs backwards), and bs is given that domain too. A curve on a surface keeps its refinement
// switched on. When it runs roughly along u or v and gets a single kFitByParameter pass on equal
// spans, the result follows that coordinate over [0, 1] and is tagged kFlowsWithSurface.
// 0; or -1 for missing input or an unknown start.
int zs_fit_crvEntity(zs_crvEntity* entity, int useRange, double t0, double t1, int mode,
                     int startType, int degree, int spans, nq_spline* bs, int passes,
                     double distTol, double angleTol, nq_spline** result, double* maxDist,
                     double* maxAngle);
