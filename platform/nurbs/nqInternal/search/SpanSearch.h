#pragma once

#include <cmath>

#include "nqInternal/splines/SplineArrays.h"

namespace nqi {

struct NearestOnCurve {
  double t = 0, d2 = HUGE_VAL;
  void offer(double at, double distance2) {
    if (distance2 < d2) t = at, d2 = distance2;
  }
};

// Offers the ends of span k and all minima of the distance from P between them.
void searchSpan(const SplineArrays& b, int k, const double* P, NearestOnCurve& best);

}  // namespace nqi
