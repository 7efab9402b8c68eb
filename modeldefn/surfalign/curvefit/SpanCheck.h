#pragma once

#include "modeldefn/surfalign/rows/CurveEntity.h"

// Measures every span of a spline against a curve at eleven points: the distance, and the sine of
// the angle between the tangents. 1 when all are within both tolerances, else 0. *refined, the
// caller's, is a copy with the other spans halved.
int zs_bs_span_refine(const nq_spline* bs, const zs_crvEntity* entity, double distTol,
                      double angleTol, double* maxDist, double* maxAngle, nq_spline** refined);

namespace surfalign {

// Tolerances that cannot be met would double the spans pass after pass; refining ends here.
inline constexpr int kMostSpans = 4096;

}  // namespace surfalign
