#pragma once

#include <cmath>
#include <numbers>
#include <utility>

namespace krLinear {

constexpr double toRadians(double degrees) { return degrees * (std::numbers::pi / 180); }
constexpr double toDegrees(double radians) { return radians * (180 / std::numbers::pi); }

template <class T>
constexpr T min(T a, T b, T c) {
  return a < b ? (a < c ? a : c) : (b < c ? b : c);
}
template <class T>
constexpr T max(T a, T b, T c) {
  return a > b ? (a > c ? a : c) : (b > c ? b : c);
}

// The real roots of ax² + bx + c, ascending, and their number. No cancellation between b and the
// root of the discriminant.
inline int solveQuadratic(double a, double b, double c, double* roots) {
  if (a == 0) {
    if (b == 0) return 0;
    return roots[0] = -c / b, 1;
  }
  const double discriminant = b * b - 4 * a * c;
  if (!(discriminant >= 0)) return 0;
  if (discriminant == 0) return roots[0] = -b / (2 * a), 1;
  const double q = -(b + std::copysign(std::sqrt(discriminant), b)) / 2;
  roots[0] = q / a, roots[1] = c / q;
  if (roots[0] > roots[1]) std::swap(roots[0], roots[1]);
  return 2;
}

class evalFunction {
 public:
  virtual ~evalFunction() = default;
  virtual double eval(double x) = 0;
};

// A root between a and b, where the function must change its sign. Status: 0 found, 1 equal signs
// at the ends, 2 not within the tolerance after 100 steps.
double brentsIteration(evalFunction& f, double a, double b, double tolerance, int& status);

}  // namespace krLinear
