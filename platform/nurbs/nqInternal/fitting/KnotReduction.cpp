#include "nqInternal/fitting/KnotReduction.h"

#include <Eigen/SparseCholesky>
#include <algorithm>
#include <cmath>

#include "nqInternal/records/Allocation.h"
#include "nqInternal/splines/BasisFunctions.h"

// Knots are removed by Tiller's algorithm, greedily, with a running bound of how far each span has
// moved; finding the cheapest is linear, so all removals take quadratic time. Approximation is
// least squares over samples by a sparse Cholesky factorisation, linear in the spans for each
// round.

namespace nqi {
namespace {

double distance(const double* A, const double* B, int n) {
  double d2 = 0;
  for (int i = 0; i < n; ++i) d2 += (A[i] - B[i]) * (A[i] - B[i]);
  return std::sqrt(d2);
}

// Taking out one copy of the knot t[r], its last, leaves the points first ... last to be computed
// from both sides; where the two meet they disagree by what the curve moves.
struct Removal {
  int r, first, last;
  std::vector<double> points;  // first - 1 ... last + 1
  double error = 0;

  Removal(const SplineArrays& b, int r, int mult) : r(r), first(r + 1 - b.deg), last(r + 1 - mult) {
    const int width = b.stride(), m = b.deg;
    // Points are counted from 0 here, and knot i before the points begin at b.t[i - 1].
    const auto U = [&](int i) { return b.t[i - 1]; };
    const double u = b.t[r];
    points.assign(b.point(first - 1), b.point(last + 1) + width);
    const auto at = [&](int i) { return &points[size_t(i - first + 1) * width]; };
    int i = first, j = last;
    for (; j > i; ++i, --j) {
      const double ai = (u - U(i)) / (U(i + m + 1) - U(i));
      const double aj = (u - U(j)) / (U(j + m + 1) - U(j));
      for (int c = 0; c < width; ++c) {
        at(i)[c] = (b.point(i)[c] - (1 - ai) * at(i - 1)[c]) / ai;
        at(j)[c] = (b.point(j)[c] - aj * at(j + 1)[c]) / (1 - aj);
      }
    }
    if (j < i) {
      error = distance(at(i - 1), at(j + 1), width);
    } else {
      const double a = (u - U(i)) / (U(i + m + 1) - U(i));
      std::vector<double> middle(width);
      for (int c = 0; c < width; ++c) middle[c] = a * at(i + 1)[c] + (1 - a) * at(i - 1)[c];
      error = distance(middle.data(), b.point(i), width);
    }
  }

  void apply(SplineArrays& b) const {
    const int width = b.stride();
    int i = first, j = last;
    for (; j > i; ++i, --j) {
      std::copy_n(&points[size_t(i - first + 1) * width], width, b.point(i));
      std::copy_n(&points[size_t(j - first + 1) * width], width, b.point(j));
    }
    // Both sides have computed one point too many, or the middle one is not needed any more.
    const auto gone = b.P.begin() + size_t(i) * width;
    b.P.erase(gone, gone + width);
    b.t.erase(b.t.begin() + r);
    --b.n;
  }
};

}  // namespace

int removeKnots(SplineArrays& b, double tol) {
  // A homogeneous distance becomes one of points by the usual bound.
  double scale = 1;
  if (b.rat) {
    double least = HUGE_VAL, far = 0;
    for (int i = 0; i < b.points(); ++i) {
      const double w = b.point(i)[b.dim];
      const std::vector<double> zero(b.dim);
      least = std::min(least, w);
      far = std::max(far, distance(b.point(i), zero.data(), b.dim) / w);
    }
    if (!(least > 0)) return 0;
    scale = (1 + far) / least;
  }

  // What each span, counted by the knot it begins at, has moved already; and the price of removing
  // the knot whose last copy stands there.
  std::vector<double> moved(b.t.size()), price(b.t.size(), -1);
  const int begin = b.deg;  // knots strictly inside the domain
  int removed = 0;
  for (;;) {
    int best = -1;
    for (int r = begin; r < b.deg - 1 + b.n; ++r) {
      if (!(b.t[r] > b.start() && b.t[r] < b.end()) || b.t[r + 1] == b.t[r]) continue;
      if (price[r] < 0) {
        int mult = 1;
        while (b.t[r - mult] == b.t[r]) ++mult;
        price[r] = mult > b.deg ? HUGE_VAL : scale * Removal(b, r, mult).error;
      }
      if (best < 0 || price[r] < price[best]) best = r;
    }
    if (best < 0) return removed;
    int mult = 1;
    while (b.t[best - mult] == b.t[best]) ++mult;
    const int low = std::max(best - b.deg, 0), high = std::min<int>(best + b.deg, b.t.size() - 1);
    const double before = *std::max_element(&moved[low], &moved[high] + 1);
    if (!(before + price[best] <= tol)) {
      if (!(price[best] <= tol)) return removed;  // nothing is cheaper
      price[best] = HUGE_VAL;                     // this place is used up
      continue;
    }
    std::fill(&moved[low], &moved[high] + 1, before + price[best]);
    Removal(b, best, mult).apply(b);
    moved.erase(moved.begin() + best);
    price.erase(price.begin() + best);
    for (int i = std::max(best - 2 * b.deg, 0); i < std::min<int>(best + 2 * b.deg, price.size());
         ++i)
      price[i] = -1;
    ++removed;
  }
}

namespace {

// Point of a spline that may be rational.
void evalPoint(const SplineArrays& b, double t, int side, double* P) {
  Scratch<64> value(b.stride());
  eval(b, t, side, 0, value);
  for (int c = 0; c < b.dim; ++c) P[c] = b.rat ? value[c] / value[b.dim] : value[c];
}

// The greatest distance at equal parameters in each span between the runs. It tends to lie at the
// ends of a span, and a feature of the source may be narrower than the samples, so its own spans
// are looked at too.
std::vector<double> gapsBetween(const SplineArrays& source, const SplineArrays& fit,
                                std::span<const KnotRun> runs, int samples) {
  std::vector<double> gaps(runs.size() - 1), P(fit.dim), Q(fit.dim);
  const auto measure = [&](size_t i, double t) {
    evalPoint(source, t, 1, P.data());
    evalPoint(fit, t, 1, Q.data());
    gaps[i] = std::max(gaps[i], distance(P.data(), Q.data(), fit.dim));
  };
  for (size_t i = 0; i < gaps.size(); ++i)
    for (int k = 0; k <= samples; ++k)
      measure(i, std::lerp(runs[i].t, runs[i + 1].t, double(k) / samples));
  size_t i = 0;
  for (int k = 0; k < source.n; ++k)
    for (double t : {source.knot(k), 0.5 * (source.knot(k) + source.knot(k + 1))}) {
      while (i + 1 < gaps.size() && t > runs[i + 1].t) ++i;
      measure(i, t);
    }
  return gaps;
}

}  // namespace

SplineArrays approximate(const SplineArrays& source, int deg, std::span<const KnotRun> runs,
                         std::vector<double>* gaps) {
  SplineArrays r{source.dim, deg, 0, 0, 0, clampedKnots(deg, runs), {}};
  r.n = int(r.t.size()) - 2 * deg + 1;
  r.P.resize(size_t(r.points()) * r.dim);
  const int points = r.points(), free = points - 2, dim = r.dim, samples = 2 * deg + 3;
  evalPoint(source, source.start(), 1, r.point(0));
  evalPoint(source, source.end(), -1, r.point(points - 1));

  // Normal equations over samples inside the spans; the end points are known.
  Eigen::MatrixXd right = Eigen::MatrixXd::Zero(free, dim);
  std::vector<Eigen::Triplet<double>> entries;
  std::vector<double> N(deg + 1), P(dim);
  const auto forSamples = [&](auto f) {
    for (size_t i = 0; i + 1 < runs.size(); ++i)
      for (int k = 0; k < samples; ++k)
        f(int(i), runs[i].t + (k + 0.5) / samples * (runs[i + 1].t - runs[i].t));
  };
  forSamples([&](int i, double t) {
    const double weight = runs[i + 1].t - runs[i].t;
    const int at = span(r, t);
    basis(deg, &r.t[at], t, 0, N.data());
    evalPoint(source, t, 1, P.data());
    for (int a = 0; a <= deg; ++a)
      for (int end : {0, points - 1})
        if (at + a == end)
          for (int c = 0; c < dim; ++c) P[c] -= N[a] * r.point(end)[c];
    for (int a = 0; a <= deg; ++a) {
      const int row = at + a - 1;
      if (row < 0 || row >= free) continue;
      for (int c = 0; c < dim; ++c) right(row, c) += weight * N[a] * P[c];
      for (int d = 0; d <= deg; ++d)
        if (const int column = at + d - 1; column >= 0 && column < free)
          entries.emplace_back(row, column, weight * N[a] * N[d]);
    }
  });
  if (free > 0) {
    Eigen::SparseMatrix<double> normal(free, free);
    normal.setFromTriplets(entries.begin(), entries.end());
    const Eigen::SimplicialLDLT<Eigen::SparseMatrix<double>> solver(normal);
    const Eigen::MatrixXd solution = solver.solve(right);
    for (int i = 0; i < free; ++i)
      for (int c = 0; c < dim; ++c) r.point(i + 1)[c] = solution(i, c);
  }
  if (gaps) *gaps = gapsBetween(source, r, runs, 4 * samples);
  return r;
}

bool approximate(const SplineArrays& source, int deg, std::vector<KnotRun> runs, double tol,
                 int most, SplineArrays& result) {
  for (;;) {
    std::vector<double> gaps;
    result = approximate(source, deg, runs, &gaps);
    const double worst = *std::max_element(gaps.begin(), gaps.end());
    if (worst <= tol) return true;
    if (int(gaps.size()) >= most) return false;
    // All spans that are about as bad are halved at once, so few rounds are needed.
    const auto length = [&runs](int i) { return runs[i + 1].t - runs[i].t; };
    const int spans = int(gaps.size());
    std::vector<bool> halve(spans);
    for (int i = 0; i < spans; ++i) {
      if (!(gaps[i] > std::max(tol, 0.25 * worst))) continue;
      // A short span beside a long one has no say in the fit: its gap is the long one's.
      int longest = i;
      for (int j : {i - 1, i + 1})
        if (j >= 0 && j < spans && length(j) > std::max(2 * length(i), length(longest)))
          longest = j;
      halve[longest] = true;
    }
    std::vector<KnotRun> next{runs[0]};
    for (size_t i = 0; i < gaps.size(); ++i) {
      if (halve[i] && next.size() + (runs.size() - i) <= size_t(most) + 1)
        next.push_back({0.5 * (runs[i].t + runs[i + 1].t), 1});
      next.push_back(runs[i + 1]);
    }
    if (next.size() == runs.size()) return false;
    runs = std::move(next);
  }
}

}  // namespace nqi
