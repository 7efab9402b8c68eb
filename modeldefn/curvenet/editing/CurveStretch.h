#pragma once

#include "nq/nq_records.h"

namespace krModeling {

// Moves a spline in place so that its points at n parameters, the sources, go to the targets. It
// may get more knots. False changes nothing.
//
// In general a smooth displacement is added: one polynomial, which needs at least two parameters,
// all different. On a closed curve it is a periodic cubic, so that the curve stays closed.
//
// With `rigid` and two points the curve is turned and, unless `noScale`, scaled about the source
// that moves less. That one stays where it is.
bool curveStretch(nq_spline* curve, int n, const double (*sources)[3], const double (*targets)[3],
                  const double* params, bool rigid, bool noScale);

}  // namespace krModeling
