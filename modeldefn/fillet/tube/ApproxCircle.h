#pragma once

#include "nq/nq_records.h"

// Polynomial splines near circles, over [0, 1]. The first two are new and the caller's, lie about
// the origin in the xy-plane and run counter-clockwise; dim is 2 or 3, else they are null.

// Periodic, from (radius, 0) on. Degree and spans are raised to at least 2 and 3.
nq_spline* zs_approx_circle_periodic(int dim, int deg, int n, double radius);

// The arc between two angles in degrees, exact at its ends. Null unless ang0 <= ang1, the degree
// is 2 to 9 and deg + n is 4 to 16.
nq_spline* zs_msf_approx_circle(int dim, int deg, int n, double ang0, double ang1, double radius);

// A full circle as one span of degree 5 (0.4 % off) or 7, from C + r X towards Y. Fills *bs, which
// is made when it is null or has other points. Other degrees give 7.
void zs_msf_bs_1span_full_circ(int degree, const double* C, const double* X, const double* Y,
                               double r, nq_spline** bs);
