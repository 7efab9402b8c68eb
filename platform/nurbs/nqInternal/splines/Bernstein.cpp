#include "nqInternal/splines/Bernstein.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "nqInternal/records/Allocation.h"

// Roots are isolated by halving (de Casteljau) until the coefficients change their sign once, by
// Descartes' rule of signs, and then found by regula falsi in its Illinois form. A halving costs
// n^2 / 2 steps for degree n.

namespace nqi {

double evaluate(const Bernstein& c, double x) {
  // Horner's scheme with the binomials built on the way.
  const int n = int(c.size()) - 1;
  double power = 1, binomial = 1, sum = c[0] * (1 - x);
  for (int i = 1; i < n; ++i) {
    power *= x;
    binomial = binomial * (n - i + 1) / i;
    sum = (sum + power * binomial * c[i]) * (1 - x);
  }
  return n ? sum + power * x * c[n] : c[0];
}

namespace {

constexpr double choose(int n, int k) {
  double b = 1;
  for (int i = 1; i <= k; ++i) b = b * (n - k + i) / i;
  return b;
}

// Products of usual degrees are made by the million, and would take most of their time for these.
constexpr int kTabled = 40;
constexpr auto kBinomials = [] {
  std::array<std::array<double, kTabled + 1>, kTabled + 1> all{};
  for (int n = 0; n <= kTabled; ++n)
    for (int k = 0; k <= n; ++k) all[n][k] = choose(n, k);
  return all;
}();

double binomial(int n, int k) { return n <= kTabled ? kBinomials[n][k] : choose(n, k); }

}  // namespace

Bernstein multiply(const Bernstein& a, const Bernstein& b) {
  const int p = int(a.size()) - 1, q = int(b.size()) - 1;
  Bernstein r(p + q + 1);
  for (int i = 0; i <= p; ++i)
    for (int j = 0; j <= q; ++j)
      r[i + j] += binomial(p, i) * binomial(q, j) / binomial(p + q, i + j) * a[i] * b[j];
  return r;
}

Bernstein differentiate(const Bernstein& a) {
  const int n = int(a.size()) - 1;
  Bernstein r(std::max(n, 1));
  for (int i = 0; i < n; ++i) r[i] = n * (a[i + 1] - a[i]);
  return r;
}

void add(Bernstein& a, double f, const Bernstein& b) {
  for (size_t i = 0; i < a.size(); ++i) a[i] += f * b[i];
}

namespace {

int sign(double x, double zero) { return (x > zero) - (x < -zero); }

// The single sign change of c in (0, 1): secant steps inside a bracket, halved when they are slow.
double singleRoot(const Bernstein& c) {
  double a = 0, b = 1, fa = c.front(), fb = c.back();
  if (fa == 0) return 0;
  if (fb == 0) return 1;
  int side = 0;
  // Every fourth step halves, so 200 reach the last digit.
  for (int i = 0; i < 200 && b - a > 1e-16; ++i) {
    double x = i % 4 == 3 ? 0.5 * (a + b) : a + (b - a) * fa / (fa - fb);
    x = std::clamp(x, a, b);
    const double f = evaluate(c, x);
    if (f == 0 || x == a || x == b) return x;
    if ((f > 0) == (fa > 0)) {
      a = x;
      fa = f;
      if (side == 1) fb *= 0.5;  // the end that never moves counts less
      side = 1;
    } else {
      b = x;
      fb = f;
      if (side == -1) fa *= 0.5;
      side = -1;
    }
  }
  return 0.5 * (a + b);
}

void search(const Bernstein& c, double from, double to, double zero, int depth,
            std::vector<double>& roots) {
  // No more changes than the coefficients have, and an odd difference.
  int changes = 0, last = 0;
  for (double x : c)
    if (const int s = sign(x, zero)) {
      changes += last && s != last;
      last = s;
    }
  if (changes == 0) return;
  if (changes == 1 && sign(c.front(), zero) * sign(c.back(), zero) < 0) {
    roots.push_back(from + (to - from) * singleRoot(c));
    return;
  }
  const double middle = 0.5 * (from + to);
  if (depth == 0) {
    if (changes % 2) roots.push_back(middle);
    return;
  }
  Bernstein left(c.size()), right = c;
  const int n = int(c.size()) - 1;
  for (int r = 0; r <= n; ++r) {
    left[r] = right[0];
    for (int i = 0; i < n - r; ++i) right[i] = 0.5 * (right[i] + right[i + 1]);
  }
  // `right` ends up with its coefficients in order: entry i was last written in step n - i.
  search(left, from, middle, zero, depth - 1, roots);
  if (!sign(right[0], zero)) {  // a root in the very middle belongs to neither half
    int before = 0, behind = 0;
    for (double x : left)
      if (const int s = sign(x, zero)) before = s;
    for (int i = n; i >= 0; --i)
      if (const int s = sign(right[i], zero)) behind = s;
    if (before * behind < 0) roots.push_back(middle);
  }
  search(right, middle, to, zero, depth - 1, roots);
}

}  // namespace

std::vector<double> signChanges(const Bernstein& c, double zero) {
  std::vector<double> roots;
  search(c, 0, 1, zero, 40, roots);  // roots nearer than 2^-40 to each other are one
  return roots;
}

std::vector<double> crossings(const SplineArrays& b, const double* D, double value) {
  std::vector<double> found;
  std::vector<double> points(size_t(b.deg + 1) * b.stride());
  int before = 0;  // the side on which the spans so far end
  for (int k = 0; k < b.n; ++k) {
    if (!(b.knot(k) < b.knot(k + 1))) continue;
    bezierSpan(b, k, points.data());
    Bernstein height(b.deg + 1);
    for (int i = 0; i <= b.deg; ++i) {
      const double* P = &points[size_t(i) * b.stride()];
      height[i] = -value * (b.rat ? P[b.dim] : 1);
      for (int c = 0; c < b.dim; ++c) height[i] += D[c] * P[c];
    }
    int first = 0, last = before;
    for (double h : height)
      if (const int s = sign(h, 0)) {
        last = s;
        if (!first) first = s;
      }
    if (first * before < 0) found.push_back(b.knot(k));
    for (double x : signChanges(height))
      found.push_back(b.knot(k) + x * (b.knot(k + 1) - b.knot(k)));
    before = last;
  }
  return found;
}

void bezierSpan(const SplineArrays& b, int k, double* out) {
  const int m = b.deg;
  const std::vector<double> t = [&] {
    std::vector<double> t(m, b.knot(k));
    t.insert(t.end(), m, b.knot(k + 1));
    return t;
  }();
  const SplineArrays span = reknot(b, 1, t);
  std::copy(span.P.begin(), span.P.end(), out);
}

}  // namespace nqi
