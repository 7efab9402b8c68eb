#pragma once

#include "modeldefn/surfalign/fit/BlackBox.h"

// The inside of a surface on the unit square against a black box.

namespace surfalign {

// Fits the control points that lie behind the two rows at each edge, or behind the one with
// `lowDegree`. 1 fitted, 0 there are none, -1 the fit failed and the surface is as it was. The
// deviation is measured in every case.
int zs_black_box_fit_interior(bool lowDegree, BlackBox& box, nq_surface* surface,
                              double* deviation);

// The largest distance of the box's points from the surface, at the samples of the fit and between
// them.
double zs_black_box_max_deviation(BlackBox& box, const nq_surface* surface);

// The distance of a point from the part of the surface around (u, v), or some bound of it that is
// not above `known`.
double distanceNear(const nq_surface* surface, const Vec& point, double u, double v, double known);

}  // namespace surfalign
