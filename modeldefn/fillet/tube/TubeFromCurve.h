#pragma once

#include "nq/nq_records.h"

// A tube around a curve in space, as new surfaces of the caller's, which run against the curve. The
// law, which may be null, gives the radius over its whole domain. It follows the curve's parameter,
// which for even waves has to be the curve's length, also on arcs (nq_bs_carc_ang).
//
// At corners of the curve the tube has mitres, and another surface begins. It crosses itself where
// the curve bends more tightly than the tube is thick and where sides are shorter than their
// mitres, which does not show from outside. Null on failure: also where the curve turns back on the
// spot or bends too tightly next to a corner, and for pieces that don't meet.
//
// The surface is within dist_tol, but an open one and one with mitres within 1 % of its least
// radius if that is more. split_count from 1 on asks for that many equal spans to begin with; else
// `bezier` and `by_pieces` split the tube at the curve's pieces, the former into Bezier spans too.
//
// The circle is a spline of `degree` (3, 5 or 7) with up to 8 - degree `spans`, which has a seam.
// When `closed` it is periodic, of any degree, with up to 8 spans, and its own error comes on top:
// 0.3 % of the radius at most. It gets more spans than given when it, or a mitre, would miss the
// tolerance. The last two go to nq_srf_parallel_ruled_srf.
//
// For models in metres NQ_tol_dist has to be a thousandth of its value, or the tube is far rougher.
nq_srfl* zs_tube_from_crv(const nq_curve* crv, double radius, const nq_spline* radius_law,
                          int fit_u_degree, int split_count, int bezier, int by_pieces, int closed,
                          double dist_tol, int degree, int spans, int carrier_opt0,
                          int carrier_opt1);
