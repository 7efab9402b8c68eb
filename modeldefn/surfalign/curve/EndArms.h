#pragma once

#include "nq/nq_records.h"

// The control points at one end of a curve in space, 0 its start, and the lengths of their arms.
// No function changes the curve.

// Pointers to the curve's own coordinates, from the end inward. 1 done, 0 when it has too few.
int zs_crv_get_first_CV(const nq_spline* crv, int end, double** P0);
int zs_crv_get_first_two_CVs(const nq_spline* crv, int end, double** P0, double** P1);
int zs_crv_get_first_three_CVs(const nq_spline* crv, int end, double** P0, double** P1,
                               double** P2);

// |P1 - P0|, and how far P2 lies beyond P0 in that direction; 0 when the points are missing.
double zs_crv_align_crv_get_tan_CV_armLen(const nq_spline* crv, int end);
double zs_crv_align_crv_get_k_CV_armLen(const nq_spline* crv, int end);

// Where P1 or P2 comes to lie when it slides along the tangent towards a target, and `armLen`
// scaled as its arm is. When the points are missing, that is `armLen` and `point` stays.
void zs_crv_align_crv_pull_tan_CV(const nq_spline* crv, int end, double armLen,
                                  const double* target, double* point, double* scaledArmLen);
void zs_crv_align_crv_pull_k_CV(const nq_spline* crv, int end, double armLen, const double* target,
                                double* point, double* scaledArmLen);
