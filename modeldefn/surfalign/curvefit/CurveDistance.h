#pragma once

#include "nq/nq_records.h"

// The largest distance between two curves on surfaces, at 101 points of curve 1 (mode 1), of curve
// 2 (mode 2) or of both (mode 3), and where on each it occurs. 0, with the outputs untouched, when
// the curves coincide, input is missing or the mode is another.
double zs_measure_dist_COS_vs_COS(const nq_curve* uv1, const nq_surface* srf1, const nq_curve* uv2,
                                  const nq_surface* srf2, int mode, double* t1, double P1[3],
                                  double* t2, double P2[3]);
