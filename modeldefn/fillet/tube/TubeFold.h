#pragma once

#include <vector>

#include "modeldefn/fillet/records/Vectors.h"

// Where a curve bends more tightly than its tube is thick, the tube folds over inside the bend.

namespace msf {

// The points centre + radius (cos(a) X + sin(a) T x X) of a tube, across its curve.
struct CarriedArc {
  Vector centre, T, X;  // unit directions
  double radius;
  Interval radians = {0, 2 * std::numbers::pi};
};

// Whether a point of an arc lies nearer than its radius, by more than tol, to the curve close by.
// The arcs follow each other along the curve.
bool foldsOver(const std::vector<CarriedArc>& arcs, double tol);

}  // namespace msf
