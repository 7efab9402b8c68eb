#pragma once

#include "nq/nq_records.h"

// Shortens a surface in u. A cut leads from the edge v = vmin, `a` from the end, to the edge
// v = vmax, `b` from it: straight in the parameter plane or, when `curved`, shaped like the
// parameter lines. Pieces are untrimmed surfaces on the unit square and the caller's.
//
// A cut along a parameter line is exact. Behind an oblique one the piece is polynomial and has the
// surface's knots, halved as often as it takes to come within 0.01 of the surface, in millimetres.
//
// 0 done. 1: a piece is farther off than that. -1 and no piece: input is missing, an amount is
// longer than the surface, the cuts cross or nothing remains of a piece that is asked for.

namespace surfalign {

enum CutMeasure : int {
  kCutByLength = 0,
  kCutByFraction = 1,  // of the u range
  kCutByEndSpan = 2,   // fraction of the span at that end
  kCutByParameter = 3  // of the surface on the unit square
};

}  // namespace surfalign

// Cuts at the end u = umax. `which`: 0 the piece that remains, 1 the one cut off, whose u runs from
// the old edge to the cut, 2 both.
int zs_srf_xtd_nonP_neg(const nq_surface* srf, int mode, double a, double b, int curved, int which,
                        nq_surface** piece0, nq_surface** piece1);
// Cuts at both ends and keeps the middle.
int zs_srf_xtd_nonP_neg_2_sided(const nq_surface* srf, int mode, double aMin, double aMax,
                                double bMin, double bMax, int curved, nq_surface** piece);

// The fraction of the domain at which the curve has the given length from its start or end. Beyond
// the other end the curve is continued; when that does not get far enough, it is that end.
double zs_bs_param_at_distance(const nq_spline* bs, double length, int fromEnd);
