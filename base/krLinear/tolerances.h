#pragma once

namespace krLinear {

// Shared tolerances, read at each use. Constant-initialised, so that static objects of other
// libraries may use them.
extern double epsilonTol;     // 1e-12
extern double epsilon2Tol;    // 1e-24
extern float epsilonTolFlt;   // 1e-6
extern float epsilon2TolFlt;  // 1e-12

extern double degreeTol;          // two directions this close are parallel, 1e-5 degrees;
extern double perpendicularTol;   // its sine,
extern double perpendicular2Tol;  // the square of that,
extern double parallelTol;        // and its cosine

}  // namespace krLinear
