#pragma once

#include "modeldefn/surfalign/fit/BlackBox.h"

namespace surfalign {

enum InteriorMode : int {
  kFitInterior = 0,    // edges fitted, the inside by least squares
  kBlendInterior = 1,  // edges fitted, the inside a blend of them that is not measured
  kPullInterior = 2    // the whole surface through points of the box; no knots are added
};

inline constexpr double kTenthOfADegree = 0.001745;  // the sine: the usual angle tolerance

}  // namespace surfalign

// Fits a polynomial surface on the unit square to an evaluator, which runs on the caller's thread.
//
// Degrees and knots are those of `like`, whose spans get `samplesPerSpan` samples along the edges
// if that is positive; without it the degrees and equal spans are as given. Each edge gets up to
// `edgePasses` fits, between which spans are halved where the distance or the sine of the normals'
// angle is too large; new spans get new samples. Tangent planes along the edges are followed when
// both degrees are at least 3.
//
// For edges 0 to 3, then the inside: status 1 within the tolerances, else 0, and the largest
// deviations, -1 for edges that had no pass. These arrays may be null. *result is the caller's.
// Returns 1; 0 when the evaluator or the fit of the inside failed, with *result set all the same.
int zs_fit_black_box_srf(void* data, zs_black_box_eval_fn evaluator, const nq_surface* like,
                         int degreeU, int degreeV, int spansU, int spansV, int samplesPerSpan,
                         int interiorMode, int edgePasses, double distTol, double angleTol,
                         int status[5], double deviation[5], double normalDeviation[4],
                         nq_surface** result);

namespace surfalign {

// Sets the outputs of a fit to what they are before anything is done.
void clearFitReport(int* status, double* deviation, double* normalDeviation, nq_surface** result);

}  // namespace surfalign
