#pragma once

namespace krLinear {

// Shared tolerances, read at each use. Constant-initialised, so that static objects of other
// libraries may use them.
inline double epsilonTol = 1e-12;
inline double epsilon2Tol = 1e-24;
inline float epsilonTolFlt = 1e-6f;
inline float epsilon2TolFlt = 1e-12f;

inline double degreeTol = 1e-5;                           // two directions this close are parallel
inline double perpendicularTol = 1.745329251994321e-07;   // its sine,
inline double perpendicular2Tol = 3.046174197867056e-14;  // the square of that,
inline double parallelTol = 0.9999999999999848;           // and its cosine

}  // namespace krLinear
