#pragma once

#include "modeldefn/surfalign/Values.h"

// Other parameters for a spline in the parameter plane of a surface. Its points stay, and it ends
// up on [0, 1]. Coordinate 0 is u, 1 is v.

namespace surfalign {

enum FlowClass : int {
  kNotMonotone = 0,
  kMonotone = 1,  // every step of the control polygon rises, or every one falls
  kIsoLine = 2    // the other coordinate is constant
};

}  // namespace surfalign

// The FlowClass of each coordinate.
void zs_classify_bsuv_monouv(nq_spline* uv, int* uClass, int* vClass);
// The parameter advances as the coordinate does, which must be monotone. With `straighten` the
// spline is replaced by its chord.
void zs_bsuv_to_u_or_v_flow(nq_spline** uv, int coordinate, int straighten);
void zs_bsuv_straighten(nq_spline** uv, int straighten);
// The parameter advances as the length on the surface does, in the way that a curve of the given
// degree can follow.
void zs_bsuv_reparam_arclen_3d(nq_spline** uv, const nq_surface* srf, int degree);

namespace surfalign {

// Where a monotone coordinate has a value; the nearer end when it never has.
double parameterOfCoordinate(const nq_spline* uv, int coordinate, double value);
// All pieces of a curve as one spline on [0, 1].
OwnedSpline asOneSpline(const nq_curve* curve);

}  // namespace surfalign
