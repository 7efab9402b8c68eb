#pragma once

#include "nqInternal/splines/SplineArrays.h"

// Splines through or near to points at given parameters.

namespace nqi {

struct Samples {
  int dim = 0;
  std::vector<double> t;  // rising by more than the knot tolerance, at least two
  std::vector<double> P;  // dim coordinates each
  std::vector<double> T;  // empty, or unit tangents that a fit leans towards

  int size() const { return int(t.size()); }
  const double* point(int i) const { return P.data() + size_t(i) * dim; }
};

// Drops samples that do not come behind the last one kept. False when fewer than two are left or
// anything is not finite.
bool tidy(Samples& s);

struct FitOptions {
  int deg = 3;
  double tol = 0;
  bool freeParameters = false;       // those given are only a first guess
  int spans = 1;                     // to begin with, and at least
  std::vector<double> breaks = {};   // kept
  const double* derivative[2] = {};  // at the ends, exact; or null
  double smooth = 0;                 // weight of the integral of the squared first derivative
};

// A spline with exact ends and few simple knots that passes every sample within tol, at its
// parameter unless that is free; `held` tells whether it does. It doesn't swing between them.
SplineArrays fit(const Samples& s, const FitOptions& options, bool* held);

// The cubic with two continuous derivatives through all samples, knots at their parameters. End
// derivatives that are null follow the parabola through the three end points. When it is periodic
// the last sample stands for the first one.
SplineArrays interpolate(const Samples& s, const double* const* derivative);
SplineArrays interpolatePeriodic(const Samples& s);

// Control point of the polynomial with these derivatives a[0], a[1] ... at a knot, for the other
// `count` knots x (relative to it) of the deg that belong to the point.
void blossomAt(int dim, int deg, const double* const* a, const double* x, int count, double* out);

}  // namespace nqi
