#pragma once

#include "nq/nq_records.h"

namespace nqv {

// What shapes are usually made to: 0.001 in millimetres, and as much in any other unit that
// NQ_tol_dist is set for. Fixed lengths are multiples of it, so that they hold in every unit.
inline double usualTolerance() { return 100 * NQ_tol_dist; }

}  // namespace nqv
