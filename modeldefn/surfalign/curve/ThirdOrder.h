#pragma once

#include "nq/nq_records.h"

namespace surfalign {

enum ThirdOrderMode : int {
  kFollowInSpace = 0,
  kFollowInPlane = 1,  // master and slave are flattened into the plane of the tangent and N
  kKeepOffPlane = 2    // the same, but the control points keep their distances from that plane
};

}  // namespace surfalign

// Places the four control points at an end of the slave (0 its start) so that it meets a master to
// the third order, at the speed that it has. The master is the curve at t or, without one, the path
// on the surface through uv with the derivatives duv, d2uv and d3uv; the last two may be null.
//
// 0 done. -1 and unchanged: input is missing, the master has no tangent, or the degree is below 3.
int zs_crv_align_crv_or_srf_G3(nq_spline* slave, int end, const nq_ob* masterCrv, double t,
                               const nq_surface* masterSrf, const double* uv, const double* duv,
                               const double* d2uv, const double* d3uv, int mode, const double* N);
