#pragma once

#include "nq/nq_records.h"

// Writes an alignment of edge 0 into the surface as it was before, so that the change fades out.
//
// Both surfaces get each other's knots along the edge. Rows 0 to `continuity` of `surface` become
// those of `aligned`. With `blendOn`, b rows behind them follow the last one: `blendRows`, or when
// that is not positive all but `keepRows`; the i-th moves by (1 - i / (b + 1))^power of its way.
// In mode 1 *maxMove is the longest move across the unit vector `dir`, of the rows that follow or,
// without any, of the aligned ones; in other modes it is 0.
void zs_align_update_CVs_then_blend(nq_surface* surface, nq_surface* aligned, int blendOn,
                                    int blendRows, int keepRows, double power, int continuity,
                                    int mode, const double* dir, double* maxMove);

// The length of B - A across a unit vector.
double zs_vec_dist_off_dir(const double* A, const double* B, const double* dir);

namespace surfalign {

// Gives `to` the inner knots of `from` in a direction, 0 u or 1 v, with their multiplicities.
void insertKnotsOf(const nq_surface* from, int dir, nq_surface* to);

}  // namespace surfalign
