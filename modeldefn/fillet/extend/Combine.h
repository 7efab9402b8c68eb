#pragma once

#include "nq/nq_records.h"

// One smooth surface from two without weights that follow each other in u: the body, which keeps
// its shape, and a piece into which it blends just behind the joint. Results are new.

// A comes before B. Mode 1: A is the body, 2: B is. Null for any other mode.
nq_surface* zs_msf_combine_fillets_at_u(int mode, const nq_surface* A, const nq_surface* B,
                                        double tol);

// Mode 1. Where A, simply continued, comes within a tenth of tol of B's end, that is the result;
// with `testOnly` there is no other.
nq_surface* zs_msf_combine_fillets_umax(int testOnly, const nq_surface* A, const nq_surface* B,
                                        double tol);

// A copy of S with up to two joints smoothed at each end that reaches beyond u0 to u1.
nq_surface* zs_msf_xtd_combine_joints(const nq_surface* S, double tol, double u0, double u1,
                                      int maxSpans, int* tooMany);

// 1 and the repeated inner knot that is nearest to an end (0 or 1), up to uLimit; else 0 and -1.
int zs_msf_find_mult_knot_u(const nq_surface* S, int end, double uLimit, double* u);

namespace msf {

// Does what either of the first two functions does, for a body whose piece lies at its start (0) or
// end (1).
nq_surface* combineAtEnd(int end, bool testOnly, const nq_surface* body, const nq_surface* piece,
                         double tol);

}  // namespace msf
