#pragma once

#include "modeldefn/fillet/tube/TubePath.h"

// A curve with corners as the paths of one tube.

namespace msf {

struct TubeInput {
  double radius;
  const nq_spline* radius_law;  // may be null
  double dist_tol;
  double mitre_tol;   // legs that bend by less are as good as straight
  int strip_opts[2];  // for nq_srf_parallel_ruled_srf
};

// The paths of a whole curve, in its order, which meet in mitres at its corners. The circles start
// along one line all the way. They refer to `round`. None on failure.
std::vector<TubePath> tubePathsAlong(const nq_spline* curve, const RoundFit& round,
                                     const TubeInput& input);

}  // namespace msf
