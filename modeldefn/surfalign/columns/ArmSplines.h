#pragma once

#include "nq/nq_records.h"

// The arms' lengths along an edge as a spline of one dimension, with the edge's knots and one
// control value for each column.

// The arms of `measured` to a depth, taken along the tangent arms of `reference`; 0 where that has
// none. The caller's; null when rows are missing or of different lengths.
nq_spline* zs_align_get_bs_of_srf_CV_armLens(const nq_surface* reference,
                                             const nq_surface* measured, int edgeNo, int depth);
// Takes over those values whose flag is 1, if there are as many as armLens has.
void zs_align_update_bs_of_srf_CV_armLens(const nq_surface* reference, const nq_surface* measured,
                                          int edgeNo, int depth, nq_spline* armLens,
                                          const int* flags);
// Adds the linear function that gives the ends these values.
void zs_align_shear_bs_of_srf_CV_armLens(nq_spline* armLens, double startLen, double endLen);
