#pragma once

#include "nqInternal/splines/SplineArrays.h"

namespace nqi {

// Removes inner knot copies as long as the curve moves by no more than tol anywhere, the cheapest
// first. Returns how many. The ends stay exactly.
int removeKnots(SplineArrays& b, double tol);

// The polynomial spline over these knots with exact ends that comes nearest to `source` at equal
// parameters (least squares); the distance it leaves in each of its spans goes to `gaps`.
SplineArrays approximate(const SplineArrays& source, int deg, std::span<const KnotRun> runs,
                         std::vector<double>* gaps = nullptr);
// Approximates `source` as above, with the worst spans halved until the distance is at most tol;
// false when that takes more than `most` spans, with the best result so far.
bool approximate(const SplineArrays& source, int deg, std::vector<KnotRun> runs, double tol,
                 int most, SplineArrays& result);

}  // namespace nqi
