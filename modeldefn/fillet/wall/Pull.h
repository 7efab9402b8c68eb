#pragma once

#include "nq/nq_records.h"

// The direction in which a part leaves its mould: a law along the rail or else a constant vector.
// Both may be null.

namespace msf {

struct Pull {
  const double* vec = nullptr;
  const nq_spline* law = nullptr;
};

bool isUsable(const Pull& pull);  // it is zero nowhere
// Constant directions may differ by a tenth of a degree.
bool zs_msf_pull_q_same(const Pull& a, const Pull& b);
// The vector is stored with unit length, the law as a copy.
void storePull(const Pull& pull, double* vec, nq_spline*& law);

}  // namespace msf
