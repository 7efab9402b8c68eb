#pragma once

#include "nqInternal/splines/SplineArrays.h"

namespace nqi {

// Arc of C + X cos a + Y sin a from a0 to a1 as rational quadratics of at most `most` radians per
// span, joined with double knots, over [t0, t1]. A full turn closes exactly.
SplineArrays conicArc(const double* C, const double* X, const double* Y, int dim, double a0,
                      double a1, double t0, double t1, double most);

}  // namespace nqi
