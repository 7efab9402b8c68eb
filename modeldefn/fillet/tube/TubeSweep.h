#pragma once

#include "modeldefn/fillet/tube/TubePath.h"

// The surface of a tube along a path.

namespace msf {

struct SweepRequest {
  Interval range = {};
  int degree = 3, spans = 1;  // along the path; the spans are a beginning
  double tolerance = 0;       // across the surface
};

// `circle` is a unit circle about the origin in the xy-plane. The surface runs along the path in u
// and has the circle's knots in v. Null when it does not get within the tolerance, as where the
// path turns back on the spot.
krNQ::OwnedSurface sweepCircle(const TubePath& path, const nq_spline* circle,
                               const SweepRequest& request);

}  // namespace msf
