#pragma once

#include "modeldefn/fillet/Values.h"
#include "modeldefn/fillet/records/Records.h"

// Corners of a rail, where leaning walls and the sides of a tube part.

namespace msf {

constexpr double kCrease = 1 * kDegree;  // of sides and rails; from here on it is meant

struct MitreLimits {
  double tol = 0;             // to which the sections' points stay on their ways
  double longest = HUGE_VAL;  // how many times as far as they are apart they may go on
  double widest = HUGE_VAL;   // the gap in which two ways may pass each other
};

// The section splines A and B end and start at the same parameter, and will share `joint` there.
// Their sections' points from `first` on are led to where their ways along the rail cross, if these
// are more than five `tol` apart. False when one of them cannot be led there.
bool meetInMitre(nq_spline* A, nq_spline* B, int first, const MitreLimits& limits, double* joint);

}  // namespace msf
