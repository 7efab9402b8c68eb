/*
 * Holds the tolerances as plain numbers: squares, sine and cosine are not computed, so related
 * values must be changed together.
 */
#include "krLinear/tolerances.h"

namespace krLinear {

constinit double epsilonTol = 1e-12;
constinit double epsilon2Tol = 1e-24;
constinit float epsilonTolFlt = 1e-6f;
constinit float epsilon2TolFlt = 1e-12f;

constinit double degreeTol = 1e-5;
constinit double perpendicularTol = 1.745329251994321e-07;
constinit double perpendicular2Tol = 3.046174197867056e-14;
constinit double parallelTol = 0.9999999999999848;

}  // namespace krLinear
