#pragma once

#include "nq/nq_records.h"

// A copy of a curve, or of a surface by its edge 0, carried so that its ends lie on two points.
// Method 0 keeps the shape: it moves, turns and scales, and gives null when the ends or the targets
// coincide or nearly do, or the copy would have to turn right round. Any other method displaces
// every point by a blend of what the two ends need, which always works. The copy is the caller's.

nq_spline* zs_transport_bs_to_end_pts(const nq_spline* bs, const double* A, const double* B,
                                      int method);
// The targets are the points of `target` at the ends, 0 and 1, of a curve in its parameter plane.
nq_surface* zs_transport_srf_edge0_to_pcrv(const nq_surface* srf, const nq_ob* pcrv,
                                           const nq_surface* target, int method);

namespace surfalign {

// Ends that lie nearer to each other than this share of the way between them have a gap, which says
// nothing of the shape's size or direction.
inline constexpr double kNearlyClosed = 0.01;

// Moves the ends of a copy to A and B, with its shape kept where that can be done.
nq_spline* transportToEnds(const nq_spline* bs, const double* A, const double* B);

}  // namespace surfalign
