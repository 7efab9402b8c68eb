#pragma once

#include <algorithm>
#include <cmath>

#include "nq/nq_records.h"

namespace nqi {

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
