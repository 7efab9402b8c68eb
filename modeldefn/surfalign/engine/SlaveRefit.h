#pragma once

#include "modeldefn/surfalign/Values.h"

namespace surfalign {

// Rebuilds a slave on the unit square with the degree and knots of a stretch of the master's edge
// along its edge 0, so that equal parameters lie at equal fractions of both edges' lengths. False,
// and the slave is unchanged, when those knots cannot keep its shape within the tolerance.
bool zs_align_refit_to_master_edge(nq_surface* slave, const nq_surface* master, int masterEdge,
                                   const Interval& stretch, double tolerance);

}  // namespace surfalign
