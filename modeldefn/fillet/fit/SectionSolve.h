#pragma once

#include "modeldefn/fillet/fit/FitSections.h"

// The control points of a section spline for given knots, by least squares.

namespace msf {

// A spline from the section `first` to the section `last`.
struct SolveRequest {
  int first = 0, last = 0;
  const double* tangents[2] = {};  // directions at the ends, nd numbers each, or null
  double fairing[2] = {};          // weights of the first and second derivative
  int pass = 0;                    // from 3 on the sections' parameters are corrected first
  // Side 0 of a two-point section follows an iso-line, and is in the spline already.
  bool given = false;
  // The contacts with side 0 or 1 are in the spline already. The other points do without tangents.
  bool held[2] = {};
};

}  // namespace msf

// 0 when solved.
int zs_msf_fit_solve(const msf::SolveRequest& request, msf::FitSections& sections, nq_spline* S);

// Moves the control point next to an end (0 or 1) half way to the next, if it runs against the
// tangent. 0 nothing to do, 1 moved, -1 when the next runs against it as well.
int zs_msf_fit_fix_end_tan(int nd, nq_spline* S, int end, const double* tangent);
