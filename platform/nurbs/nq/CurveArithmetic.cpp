/*
 * Builds new splines from the coefficients of given ones and compares pairs of splines. The
 * operations load their inputs into SplineArrays, bring knots and degrees into a common form,
 * calculate on the control points and have nqi::make build the result; the inputs stay unchanged.
 * Sums work on matching control points, whereas products go through Bernstein coefficients per
 * span. Input that does not fit gives null from the operations and 0 from the two comparisons.
 */
#include <algorithm>
#include <cmath>

#include "nq/nq_curve.h"
#include "nqInternal/records/Allocation.h"
#include "nqInternal/splines/SplineArrays.h"

// Sums, products and derivatives of polynomial splines.

using nqi::SplineArrays;

namespace {

// Also catches null and splines without nodes, so the callers test this before they read `dim` or
// load the arrays.
bool polynomial(const nq_spline* a) { return a && a->first && !a->rat; }

// Calculates a + f * b, with f = -1 for the difference. Once degree and knots agree, both splines
// have the same basis functions and the control points can simply be added.
nq_spline* sum(const nq_spline* a, double f, const nq_spline* b) {
  if (!polynomial(a) || !polynomial(b) || a->dim != b->dim) return nullptr;
  SplineArrays A = nqi::load(a), B = nqi::load(b);
  // Written with a negation, so that NAN at an end of the domain is refused as well as an empty
  // domain.
  if (!(A.start() < A.end()) || !(B.start() < B.end())) return nullptr;
  nqi::makeCompatible(A, B);
  for (size_t i = 0; i < A.P.size(); ++i) A.P[i] += f * B.P[i];
  A.form = -2;
  return nqi::make(A);
}

// The product of two splines over common knots: `dim` results per parameter that `multiply` adds up
// from one coefficient of each, weighted.
template <class F>
nq_spline* product(const nq_spline* a, const nq_spline* b, int dim, F multiply) {
  SplineArrays A = nqi::load(a), B = nqi::load(b);
  if (!(A.start() < A.end()) || !(B.start() < B.end())) return nullptr;
  // The second factor is stretched to the domain of the first, so the result runs over the
  // parameters of `a`.
  nqi::mapTo(B, A.start(), A.end());
  nqi::clamp(A);
  nqi::clamp(B);

  // Knots of the product: at each break it is as smooth as the rougher factor.
  const int p = A.deg, q = B.deg;
  // A knot of multiplicity m leaves degree p with p - m continuous derivatives. In the product of
  // degree p + q the multiplicity m + q keeps just that number. Example: a cubic and a quadratic
  // with the same simple knot give max(1 + 2, 1 + 3) = 4 in degree 5, thus one continuous
  // derivative, like the quadratic.
  std::vector<nqi::KnotRun> runs, ra = nqi::knotRuns(A), rb = nqi::knotRuns(B);
  for (const auto& run : ra) runs.push_back({run.t, run.mult + q});
  for (const auto& run : rb) {
    const auto same = std::ranges::find_if(
        runs, [&](const auto& x) { return std::abs(x.t - run.t) <= NQ_tol_knot; });
    if (same == runs.end())
      runs.push_back({run.t, run.mult + p});
    else
      same->mult = std::max(same->mult, run.mult + p);
  }
  // Knots found only in the second factor were appended at the end, but the spans below need
  // ascending breaks.
  std::ranges::sort(runs, {}, &nqi::KnotRun::t);
  std::vector<nqi::KnotRun> full = runs;

  // Bernstein coefficients span by span.
  for (auto& run : full) run.mult = p;
  // With multiplicity p at the breaks, the coefficients of span s start at s * p, and neighbouring
  // spans share one.
  A = nqi::reknot(A, full);
  for (auto& run : full) run.mult = q;
  B = nqi::reknot(B, full);
  for (auto& run : full) run.mult = p + q;
  SplineArrays R{dim, p + q, 0, 0, -2, nqi::clampedKnots(p + q, full), {}};
  // A knot vector holds n + 2 * deg - 1 values. n must be set before points() is asked for the
  // size of the coefficients.
  R.n = int(R.t.size()) - 2 * R.deg + 1;
  R.P.assign(size_t(R.points()) * dim, 0);
  // Coefficient k collects the pairs i and k - i. For two linear factors, k = 1 gives (a0 * b1 +
  // a1 * b0) / 2. From the second span on k starts at 1, because its coefficient 0 is the last of
  // the span before and would be counted twice.
  for (int s = 0; s + 1 < int(full.size()); ++s)
    for (int k = s ? 1 : 0; k <= p + q; ++k)
      for (int i = std::max(0, k - q); i <= std::min(p, k); ++i)
        multiply(nq_binom(p, i) * nq_binom(q, k - i) / nq_binom(p + q, k), A.point(s * p + i),
                 B.point(s * q + k - i), R.point(s * (p + q) + k));
  // Lowers the multiplicities from p + q to those the factors really need.
  return nqi::make(nqi::reknot(R, runs));
}

}  // namespace

nq_spline* nq_bs_plus_bs(const nq_spline* a, const nq_spline* b) { return sum(a, 1, b); }
nq_spline* nq_bs_minus_bs(const nq_spline* a, const nq_spline* b) { return sum(a, -1, b); }

nq_spline* nq_bs_times_c(const nq_spline* a, double c) {
  if (!polynomial(a)) return nullptr;
  SplineArrays b = nqi::load(a);
  for (double& x : b.P) x *= c;
  return nqi::make(b);
}

// Lowers the degree by one, except that degree 1 stays 1. Where the true derivative jumps, the
// result passes through a mean value, so it deviates near such a knot.
nq_spline* nq_bs_der(const nq_spline* a) {
  if (!polynomial(a)) return nullptr;
  SplineArrays b = nqi::load(a);
  nqi::clamp(b);
  const auto slope = [&b](int i, int c, double length) {  // from point i to the next
    // Coinciding knots give 0 instead of a division by zero, so a spline without length has the
    // derivative 0.
    return length > 0 ? (b.point(i + 1)[c] - b.point(i)[c]) / length : 0;
  };
  if (b.deg == 1) {
    // Steps: one value per span, as a line of degree 1 that jumps at the knots is not possible.
    // Each inner knot keeps the mean, unless there is a single span, where the result is exact.
    SplineArrays d = b;
    for (int i = 0; i < b.points(); ++i)
      for (int c = 0; c < b.dim; ++c) {
        // Slope of span k. For the values 0, 1, 3 at the knots 0, 1, 2 the slopes are 1 and 2, and
        // the result has the points 1, 1.5 and 2.
        const auto of = [&](int k) { return slope(k, c, b.knot(k + 1) - b.knot(k)); };
        const int last = b.points() - 1;
        d.point(i)[c] = i == 0 ? of(0) : i == last ? of(last - 1) : 0.5 * (of(i - 1) + of(i));
      }
    d.form = -2;
    return nqi::make(d);
  }
  const int m = b.deg;
  // The derivative has the same knots without the outermost two. Its points are m times the
  // difference of neighbouring points over the m spans they share; for a single cubic span on 0
  // ... 1 the first is 3 * (P1 - P0).
  SplineArrays d{b.dim, m - 1, b.n, 0, -2, {b.t.begin() + 1, b.t.end() - 1}, {}};
  d.P.resize(size_t(d.points()) * d.dim);
  for (int i = 0; i < d.points(); ++i)
    for (int c = 0; c < b.dim; ++c)
      d.point(i)[c] = m * slope(i, c, b.knot(i + 1) - b.knot(i - m + 1));
  // A corner would need a jump: both limits become their mean.
  for (int i = d.points() - 2; i > 0; --i) {
    // A knot that occurs deg + 1 times inside the domain separates two points with a jump between
    // them. Removing one point, one knot and one from n keeps their numbers in step; running
    // downwards keeps the indices still to be visited valid.
    if (!(d.t[i] == d.t[i + d.deg] && d.t[i] > d.start() && d.t[i] < d.end())) continue;
    nq_V_mid(d.point(i), d.point(i + 1), d.point(i), d.dim);
    d.P.erase(d.P.begin() + size_t(i + 1) * d.dim, d.P.begin() + size_t(i + 2) * d.dim);
    d.t.erase(d.t.begin() + i);
    --d.n;
  }
  return nqi::make(d);
}

nq_spline* nq_bs_dot_bs(const nq_spline* a, const nq_spline* b) {
  if (!polynomial(a) || !polynomial(b) || a->dim != b->dim) return nullptr;
  const int dim = a->dim;
  return product(a, b, 1, [dim](double f, const double* A, const double* B, double* R) {
    R[0] += f * nq_v_dot(A, B, dim);
  });
}

// Mode 1 multiplies a spline of dimension 1 by any other, mode 3 is the cross product in space.
// Other modes or dimensions give null, and the last three arguments are ignored.
nq_spline* nq_bs_mult_bs(const nq_spline* a, const nq_spline* b, int mode, int, int, int) {
  if (!polynomial(a) || !polynomial(b)) return nullptr;
  if (mode == 1 && a->dim == 1) {
    const int dim = b->dim;
    return product(a, b, dim, [dim](double f, const double* A, const double* B, double* R) {
      nq_V_peq(f * A[0], B, R, dim);
    });
  }
  if (mode == 3 && a->dim == 3 && b->dim == 3)
    return product(a, b, 3, [](double f, const double* A, const double* B, double* R) {
      double cross[3];
      nq_V_AxB(A, B, cross);
      nq_V_peq(f, cross, R, 3);
    });
  return nullptr;
}

// Compares the representation and not the shape: the same curve with an additional knot counts as
// different. `eps` bounds the difference of single knots and the distance of control points, and
// NAN fails both tests.
int nq_q_bs_same(const nq_spline* a, const nq_spline* b, double eps) {
  if (!a || !b || !a->first || !b->first) return 0;
  if (a->dim != b->dim || a->deg != b->deg || a->n != b->n || a->rat != b->rat) return 0;
  const SplineArrays A = nqi::loadRaw(a), B = nqi::loadRaw(b);
  for (size_t i = 0; i < A.t.size(); ++i)
    if (!(std::abs(A.t[i] - B.t[i]) <= eps)) return 0;
  for (int i = 0; i < A.points(); ++i)
    if (!(nq_v_dist(A.point(i), B.point(i), A.dim) <= eps)) return 0;
  return 1;
}

// Compares the direction at the end of `a` with that at the start of `b`, not the lengths of the
// tangents or the positions. A zero tangent gives 0, and so do opposite directions, since the dot
// product keeps its sign.
int nq_q_bs2_G1(const nq_spline* a, const nq_spline* b) {
  if (!a || !b || !a->first || !b->first || a->dim != b->dim) return 0;
  const int dim = a->dim;
  nqi::Scratch<16> tangents(2 * dim);
  double *arrives = tangents, *leaves = arrives + dim;
  nq_eval1_1(*a->end->kn, a, nullptr, arrives);
  nq_eval1_1(*b->first->kn, b, nullptr, leaves);
  return nq_V_unit(arrives, arrives, dim) && nq_V_unit(leaves, leaves, dim) &&
         nq_v_dot(arrives, leaves, dim) > NQ_tol_parall;
}
