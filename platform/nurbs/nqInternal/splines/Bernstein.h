#pragma once

#include <vector>

#include "nqInternal/splines/SplineArrays.h"

// Polynomials of one variable on [0, 1] in Bernstein form: n + 1 coefficients for degree n.

namespace nqi {

using Bernstein = std::vector<double>;

double evaluate(const Bernstein& c, double x);
Bernstein multiply(const Bernstein& a, const Bernstein& b);
Bernstein differentiate(const Bernstein& a);
void add(Bernstein& a, double f, const Bernstein& b);  // a += f b, of one degree

// Places inside (0, 1) where the polynomial changes its sign, rising. Values up to `zero` do not
// count as signs. The number of steps is bounded for any input.
std::vector<double> signChanges(const Bernstein& c, double zero = 0);

// All parameters, rising, where the curve passes from one side of the plane D.x = value to the
// other; D has the curve's dimension. Knots where it does so at a jump or an end do not count.
std::vector<double> crossings(const SplineArrays& b, const double* D, double value);

// Control points of one non-empty span as a Bezier curve: deg + 1 homogeneous points.
void bezierSpan(const SplineArrays& b, int k, double* out);

}  // namespace nqi
