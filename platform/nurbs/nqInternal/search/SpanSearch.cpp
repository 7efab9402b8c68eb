#include "nqInternal/search/SpanSearch.h"

#include "nq/nq_vector.h"
#include "nqInternal/records/Allocation.h"
#include "nqInternal/splines/Bernstein.h"

namespace nqi {

// All minima of the distance within one span, exactly: (C - P).C' is a polynomial (times a positive
// factor when rational), whose sign changes are isolated.
void searchSpan(const SplineArrays& b, int k, const double* P, NearestOnCurve& best) {
  const int m = b.deg, width = b.stride();
  Scratch<64> points((m + 1) * width);
  bezierSpan(b, k, points);
  std::vector<Bernstein> N(b.dim, Bernstein(m + 1));  // w (C - P)
  Bernstein w(m + 1, 1.0);
  double size = 0;
  for (int i = 0; i <= m; ++i) {
    const double* Q = points + i * width;
    if (b.rat) w[i] = Q[b.dim];
    for (int c = 0; c < b.dim; ++c) {
      N[c][i] = Q[c] - w[i] * P[c];
      size = std::max(size, std::abs(N[c][i]));
    }
  }
  const double t0 = b.knot(k), t1 = b.knot(k + 1);
  const auto offer = [&](double x) {
    double d2 = 0;
    const double weight = b.rat ? evaluate(w, x) : 1;
    for (const Bernstein& n : N) d2 += nq_pow(evaluate(n, x) / weight, 2);
    best.offer(x == 1 ? t1 : t0 + x * (t1 - t0), d2);
  };

  Bernstein slope;
  for (const Bernstein& n : N) {
    const Bernstein part = multiply(n, differentiate(n));
    if (slope.empty()) slope.assign(part.size(), 0);
    add(slope, 1, part);
  }
  if (b.rat) {  // N.N' w - N.N w'
    Bernstein square(2 * m + 1);
    for (const Bernstein& n : N) add(square, 1, multiply(n, n));
    slope = multiply(slope, w);
    add(slope, -1, multiply(square, differentiate(w)));
  }
  offer(0);
  for (double x : signChanges(slope, 1e-15 * size * size * m)) offer(x);
  offer(1);
}

}  // namespace nqi
