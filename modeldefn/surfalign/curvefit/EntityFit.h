#pragma once

#include "modeldefn/surfalign/rows/CurveEntity.h"

namespace surfalign {

// Every mode holds the end points; the first three keep the end directions as well.
enum EntityFitMode : int {
  kFitByParameter = 0,
  kFitByLength = 1,            // the control points start evenly spaced along the curve
  kFitByLengthAndTurning = 2,  // and closer together where it bends
  kFitFromShape = 3,           // starts from the given spline's shape, carried onto the ends
  kFitWithDerivatives = 4      // keeps the curve's parameter and its end derivatives
};

}  // namespace surfalign

// A new spline, the caller's, with the degree, knots and domain of bs, that follows the curve from
// t0 to t1. *maxDev is how far the curve is from it at most, and with kFitFromShape also how far it
// is from the curve. When the fit fails the spline is the chord. Null for missing input or when bs
// is not in space.
nq_spline* zs_fit_crvEntity_to_bs_struct(const zs_crvEntity* entity, double t0, double t1,
                                         const nq_spline* bs, int mode, double* maxDev);

// The number of samples of kFitFromShape; *minCount is the least that it can be.
int zs_bsFit_set_checkpoints(const nq_spline* bs, int* minCount);
