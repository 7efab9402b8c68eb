#pragma once

#include "nq/nq_records.h"

namespace nqi {

// A least-squares fit of a spline whose first and last control points are given.
struct HeldEndsFit {
  int n;  // points, at the parameters t
  const double* const* points;
  const double* t;
  const double* ends[2];
  const double* tangents[2];  // directions, each may be null
  double fairing[2];          // weights of the squared first and second derivative's integrals
};

// Solves the control points in time linear in the data, with one small matrix for all coordinates.
// False, with s unchanged, for what needs a PointSystem: weights, open knots, too few points for
// the tangents, data that leaves a point undecided.
bool solve(const HeldEndsFit& fit, nq_spline* s);

}  // namespace nqi
