#pragma once

#include "nqInternal/splines/SplineArrays.h"

// Between the knot arrays of compact objects, which have one knot more at either end, and those of
// the work forms.

namespace nqi {

// Writes all n + 2 deg + 1 knots. The outermost ones have no influence: they repeat their
// neighbours at a clamped end and otherwise go on with the period or the spacing.
void toCompactKnots(const std::vector<double>& t, int n, int deg, int form, double* out);

// Takes the knots from a compact array and levels those that fall by less than the tolerance.
// False when they are not finite or fall by more.
bool fromCompactKnots(const double* knots, int n, int deg, std::vector<double>& t);

// A knot that occurs more than deg times keeps deg copies; the points between go as well.
void dropSurplusKnots(SplineArrays& b);

}  // namespace nqi
