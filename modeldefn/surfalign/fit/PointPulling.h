#pragma once

#include <functional>

#include "modeldefn/surfalign/fit/BlackBox.h"

// Brings a surface with fixed knots onto one target for each control point, taken where that
// point's basis function peaks: at its modes.

// Starts with the control points on the targets and makes passes 0 to `passes`, of which the last
// but one meets the targets exactly; it stops once all are within a tenth of the tolerance.
// 0; or -1, with the surface as it was, when input is missing or the evaluator fails.
int zs_fit_black_box_srf_by_pulling_CVs(void* data, zs_black_box_eval_fn evaluator, nq_surface* srf,
                                        int passes, double tol);

// *result, the caller's, has the knots of `like` and passes within tol through the targets at the
// given modes. Point (i, j) of the targets and of the start points, which may be null, is at
// 3 (i countV + j). The corners stay at their start. 1; or 0 and null for unusable input.
int zs_fit_srf_to_modal_pts(const nq_surface* like, const double* uModes, const void* spareU,
                            const double* vModes, const void* spareV, const double* targets,
                            const double* startPts, double tol, nq_surface** result);

namespace surfalign {

inline constexpr int kPullingPasses = 100;  // for callers that want the targets met

// zs_fit_black_box_srf_by_pulling_CVs for a function over the unit square.
using PointFunction = std::function<Vec(double u, double v)>;
void pullOnto(const PointFunction& target, nq_surface* surface, int passes, double tolerance);

// Makes a surface on the unit square meet the box at all modes, unless it has only two control
// points in a direction.
void zs_black_box_pull_interior(BlackBox& box, nq_surface* surface);

}  // namespace surfalign
