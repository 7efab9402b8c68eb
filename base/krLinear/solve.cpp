#include "krLinear/solve.h"

#include <algorithm>
#include <limits>

namespace krLinear {

// Brent's method: inverse quadratic steps as long as they shrink the bracket fast enough, else
// bisection. b is the best point so far, c the other end of the bracket, a the point before b.
double brentsIteration(evalFunction& f, double a, double b, double tolerance, int& status) {
  double fa = f.eval(a), fb = f.eval(b);
  status = 0;
  if (fa == 0) return a;
  if (fb == 0) return b;
  const bool signsDiffer = fa < 0 ? fb > 0 : fa > 0 && fb < 0;  // not so where one is no number
  if (!signsDiffer) return status = 1, a;

  double c = a, fc = fa, step = b - a, before = step;
  for (int i = 0; i < 100; ++i) {
    if ((fb > 0) == (fc > 0)) c = a, fc = fa, before = step = b - a;
    if (std::abs(fc) < std::abs(fb)) {
      a = b, b = c, c = a;
      fa = fb, fb = fc, fc = fa;
    }
    const double tol =
        2 * std::numeric_limits<double>::epsilon() * std::abs(b) + std::max(tolerance, 0.0) / 2;
    const double half = (c - b) / 2;
    if (std::abs(half) <= tol || fb == 0) return b;

    bool bisect = std::abs(before) < tol || std::abs(fa) <= std::abs(fb);
    if (!bisect) {
      const double s = fb / fa;
      double p, q;
      if (a == c) {
        p = 2 * half * s, q = 1 - s;
      } else {
        const double r = fb / fc, t = fa / fc;
        p = s * (2 * half * t * (t - r) - (b - a) * (r - 1));
        q = (t - 1) * (r - 1) * (s - 1);
      }
      if (p > 0) q = -q;
      p = std::abs(p);
      bisect = !(2 * p < std::min(3 * half * q - std::abs(tol * q), std::abs(before * q)));
      if (!bisect) before = step, step = p / q;
    }
    if (bisect) before = step = half;

    a = b, fa = fb;
    b += std::abs(step) > tol ? step : std::copysign(tol, half);
    fb = f.eval(b);
  }
  status = 2;
  return b;
}

}  // namespace krLinear
