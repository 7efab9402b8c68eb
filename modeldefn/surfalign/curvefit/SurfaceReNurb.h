#pragma once

#include "nq/nq_records.h"

namespace surfalign {

// How the parameter runs along a side of a rebuilt surface.
enum SideMatch : int {
  kSideAsItIs = 0,
  kSideLikeOpposite = 1,  // as it is when the opposite side asks for the same
  kSideLikeItself = 2,    // as far along as the side itself is, which is as it is
  kSideLikeReference = 3  // as far along as the side's reference is
};

// After which curve's spans the knots of a direction are spaced.
enum KnotSource : int {
  kKnotsOfSurface = 0,
  kKnotsOfFirstReference = 1,  // that of the side at the minimum
  kKnotsOfSecondReference = 2,
  kEqualKnots = 3
};

}  // namespace surfalign

// Rebuilds a surface as a polynomial one with other degrees and knots, over the same domain. It is
// exact when the new knots can hold it and all sides are as they are; else it meets the old one
// within tol where its basis functions peak. V0, V1, U0 and U1 are the sides at the smallest and
// largest v and u. References may be null unless a match or knot source names them.
// 0 and *result, the caller's; or -1 and null for missing input or an unknown mode.
int zs_srf_reNURB(const nq_surface* srf, int matchV0, int matchV1, int matchU0, int matchU1,
                  int knotsU, int degreeU, int spansU, int knotsV, int degreeV, int spansV,
                  const nq_spline* refV0, const nq_spline* refV1, const nq_spline* refU0,
                  const nq_spline* refU1, double tol, double reserved, nq_surface** result);
