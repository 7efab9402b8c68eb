#pragma once

#include "modeldefn/fillet/records/Vectors.h"

// Corners of a rail, where leaning walls and the sides of a tube part.

namespace msf {

constexpr double kCrease = 1 * kDegree;  // of sides and rails; from here on it is meant

// The section splines A and B end and start at the same parameter, and will share `joint` there.
// Their sections' points from `first` on are led to where their ways along the rail cross, if these
// are more than five `tol` apart, and no more than `longest` times as far from there. They stay
// within tol of their ways. False when one of them cannot be led there.
bool meetInMitre(nq_spline* A, nq_spline* B, int first, double tol, double longest, double* joint);

}  // namespace msf
