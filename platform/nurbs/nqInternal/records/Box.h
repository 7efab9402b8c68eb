#pragma once

#include <algorithm>
#include <cmath>

#include "nq/nq_records.h"

namespace nqi {

// Whether a coordinate has digits left for the tolerance, as below 9e12 with the usual one; what is
// no number has not. The rest is damage, as of a file: searches refuse it, since they would follow
// rounding for a long time.
inline bool hasDigits(double x) { return std::abs(x) * 0x1p-53 <= 100 * NQ_tol_dist; }

// A box that grows.
struct Box {
  nq_mmbox b{{HUGE_VAL, HUGE_VAL, HUGE_VAL}, {-HUGE_VAL, -HUGE_VAL, -HUGE_VAL}};

  bool empty() const { return !(b.min[0] <= b.max[0]); }
  void add(const double* P, int dim) {
    for (int i = 0; i < 3; ++i) {
      const double x = i < dim ? P[i] : 0;
      b.min[i] = std::min(b.min[i], x);
      b.max[i] = std::max(b.max[i], x);
    }
  }
  void add(const nq_mmbox* other) {
    if (!other) return;
    add(other->min, 3);
    add(other->max, 3);
  }
};

}  // namespace nqi
