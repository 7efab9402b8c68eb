#pragma once

#include "modeldefn/surfalign/rows/AlignSlider.h"

// Edge 0 of a slave continues the control net of a master behind the stretch from t0 to t1 of its
// edge, with continuity 1 or 2. No curve is sampled and no knot added.
//
// 0 done. -1 and unchanged: input is missing, a surface has too few rows, an edge has no length,
// or the method does not apply.

namespace surfalign {

enum ColumnMethod : int {
  kCopyColumns = 1,    // the edge row too; needs the same degree, knots and weights along it
  kColumnsByChord = 2  // the edge row stays
};

}  // namespace surfalign

// The arms at the start and the end get the given lengths.
int zs_align_to_master_CV_columns(int continuity, int method, const nq_surface* master,
                                  nq_surface* slave, int masterEdgeNo, double t0, double t1,
                                  double tanLen0, double kLen0, double tanLen1, double kLen1,
                                  const zs_alignSlider* options);

// Each column keeps its edge point and its arms' lengths, and is aligned as a curve.
int zs_align_slave_hull_to_master_hull(int continuity, const nq_surface* master, nq_surface* slave,
                                       int masterEdgeNo, double t0, double t1,
                                       const zs_alignSlider* options);
