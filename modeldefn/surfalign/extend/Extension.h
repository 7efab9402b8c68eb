#pragma once

#include "nq/nq_records.h"

// Extends a surface beyond its edge u = umax: by f along the edge v = vmin and by g along v = vmax,
// measured as `mode`, a CutMeasure, says. With `strip` the extension is ruled along the tangents,
// else it goes on as the last span does.
//
// With `pieceOnly` the result is the extension alone; a strip may then have negative amounts, and
// lies over the surface. Otherwise it is the whole, with as many control points as the surface has:
// all of them fitted anew (`refitRows`), or those of the last span unless it would fold. With
// `refitRows` or `strip` that moves the surface too, by far where it has few control points, and
// nothing tells how far. With neither it is exact where all rows end at one parameter, as f = g
// makes them in any measure but the length; else it slides a little along itself. A last span that
// would turn back on the way is left for the tangents, bent as the surface ends, with all rows
// fitted anew. `bothEnds` counts when the other three switches are off. Parameters are those of the
// surface on the unit square.
//
// 0 and *result, the caller's. -1 and null: input is missing, the amounts are both 0 or of opposite
// signs, a corner has no tangent, or the weights of a rational surface do not reach that far.
int zs_srf_xtd_nonP_pos(const nq_surface* srf, int pieceOnly, int refitRows, int strip,
                        int bothEnds, int mode, double f, double g, nq_surface** result);
