#pragma once

#include "nq/nq_records.h"

// A tube around a curve in space, as new surfaces of the caller's; null on failure. The
// law, which may be null, gives the radius over its whole domain.
//
// An open tube is fitted within dist_tol or 1 % of its least radius, whichever is more.
// split_count from 1 on asks for that many equal spans to begin with; else `bezier` and `by_pieces`
// split the tube at the curve's pieces, the former into Bezier spans too. The circle is a spline of
// `degree` (3, 5 or 7) with up to 8 - degree `spans`, which has a seam. When `closed` it is
// periodic, of any degree, with up to 8 spans. The last two go to nq_srf_parallel_ruled_srf.
nq_srfl* zs_tube_from_crv(const nq_curve* crv, double radius, const nq_spline* radius_law,
                          int fit_u_degree, int split_count, int bezier, int by_pieces, int closed,
                          double dist_tol, int degree, int spans, int carrier_opt0,
                          int carrier_opt1);
