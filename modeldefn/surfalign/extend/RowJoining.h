#pragma once

#include "modeldefn/surfalign/Values.h"

// Makes a surface longer in u, row by row, without adding control points.

namespace surfalign {

// Each row is fitted to itself and its row of the extension, which starts at the surface's end.
// Unless `refitRows`, only the control points of the last span move.
void zs_xtd_join_rows(nq_surface* surface, const nq_surface* extension, bool refitRows);

// The first and last span of each row go on to its own parameters, and the knots to those of the
// first row. Without start parameters the start stays.
void continueRows(nq_surface* surface, std::span<const double> starts,
                  std::span<const double> ends);

// Writes points and weights into the row that lies `depth` behind edge 0, from an index on.
void zs_srf_row_CVs_copy(const nq_spline* row, int first, nq_surface* surface, int depth);

}  // namespace surfalign
