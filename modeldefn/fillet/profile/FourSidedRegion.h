#pragma once

#include "nq/nq_records.h"

// One surface that fills a hole with four sides and is tangent to all four neighbours.

// Two opposite sides are rails, in the (u, v) of the surfaces or faces A and B; the others are
// profiles in space from A to B. A `rev` reverses its curve. The new surface runs over [0, 1] in
// both directions, in u along the rails. Its edge u = 1 is made tangent to target1, and u = 0 to
// target2, with at most maxSpans spans; a seed is the target's u along that edge. Null on failure.
nq_surface* zs_msf_profile_4_sided_region(int uMax, int maxSpans, double distTol, double angleTol,
                                          int revA, const nq_spline* railA, nq_ob* srfA, int revB,
                                          const nq_spline* railB, nq_ob* srfB, int rev1,
                                          const nq_spline* profile1, const nq_surface* target1,
                                          double seed1, int rev2, const nq_spline* profile2,
                                          const nq_surface* target2, double seed2);

// For the edge u = 1 (boundary 1) or u = 0 (3) of a polynomial surface over [0, 1] in both
// directions. Without `apply`: the number of spans in v, up to maxSpans, with which it can be
// tangent to the target within the sine tol. With it: makes it so with `spans`, but for the two
// control points at each end, and tells the spans that it then has.
int zs_msf_srf_edge_G1_align(int apply, int spans, int maxSpans, nq_surface* surface, int boundary,
                             const nq_surface* target, double seedU, double tol);
