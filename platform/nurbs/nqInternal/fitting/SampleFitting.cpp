#include "nqInternal/fitting/SampleFitting.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "nq/nq_vector.h"
#include "nqInternal/fitting/GaussRule.h"
#include "nqInternal/fitting/LeastSquares.h"
#include "nqInternal/records/Allocation.h"
#include "nqInternal/splines/BasisFunctions.h"

// Fits are least squares by normal equations, which are banded: one solution is linear in the
// number of samples. Spans that miss the tolerance are halved, free parameters move to their feet
// (Hoschek's correction), and at last the knots are spread anew to do with fewer (de Boor's
// equidistribution). Interpolation solves the tridiagonal system for the slopes of a cubic spline,
// in linear time too.

namespace nqi {

bool tidy(Samples& s) {
  const auto finite = [](const std::vector<double>& v) {
    return std::all_of(v.begin(), v.end(), [](double x) { return std::isfinite(x); });
  };
  if (!finite(s.t) || !finite(s.P) || !finite(s.T)) return false;
  int kept = 0;
  for (int i = 0; i < s.size(); ++i) {
    if (kept && !(s.t[i] > s.t[kept - 1] + NQ_tol_knot)) continue;
    for (std::vector<double>* rows : {&s.P, &s.T})
      if (!rows->empty())
        std::copy_n(&(*rows)[size_t(i) * s.dim], s.dim, &(*rows)[size_t(kept) * s.dim]);
    s.t[kept++] = s.t[i];
  }
  s.t.resize(kept);
  for (std::vector<double>* rows : {&s.P, &s.T})
    if (!rows->empty()) rows->resize(size_t(kept) * s.dim);
  return kept >= 2;
}

// ---- Least squares with knots where they are needed

namespace {

constexpr double kTangentWeight = 0.001;  // of directions beside points
constexpr int kRounds = 8;                // of looking for fewer knots
constexpr int kCorrections = 4;           // over the same knots
constexpr double kStray = 0.25;           // of free parameters, in steps to the next sample
// In tolerances: errors that free parameters follow, that corrections can still mend, and that get
// more weight then.
constexpr double kNear = 10, kMendable = 1.2, kHeavy = 0.9;

class Fit {
 public:
  Fit(const Samples& s, const FitOptions& o)
      : m_s(s), m_o(o), m_t(s.t), m_weights(s.t.size(), 1), m_places(places()) {}

  SplineArrays run(bool* held) {
    std::vector<double> breaks{m_t.front()};
    for (int i = 1; i < m_o.spans; ++i)
      add(breaks, m_t.front() + i * (m_t.back() - m_t.front()) / m_o.spans);
    std::ranges::set_intersection(m_o.breaks, m_places, std::back_inserter(breaks));
    breaks.push_back(m_t.back());
    SplineArrays best = solve(breaks);
    while (m_worst > m_o.tol && refine(breaks)) best = solve(breaks);
    improve(best, breaks);
    *held = m_worst <= m_o.tol;
    if (*held && m_o.breaks.empty()) thin(best);
    return best;
  }

 private:
  // Where breaks may lie: with all of them there is a control point for each sample and each given
  // derivative. As means of `deg` parameters they keep the curve from swinging between the samples,
  // and so does any choice of them. The given break that is nearest to a place takes it, but not
  // beside an end, where it would make the curve swing.
  std::vector<double> places() const {
    std::vector<double> t = m_t, places;
    if (m_o.derivative[0]) t.insert(t.begin(), t.front());
    if (m_o.derivative[1]) t.push_back(t.back());
    for (size_t i = 1; i + m_o.deg < t.size(); ++i)
      places.push_back(std::accumulate(&t[i], &t[i] + m_o.deg, 0.0) / m_o.deg);
    std::vector<double> result = places;
    for (double given : m_o.breaks) {
      if (places.empty() || given < m_t[1] || given > m_t.end()[-2]) continue;
      auto nearest = std::ranges::lower_bound(places, given);
      if (nearest == places.end() ||
          (nearest != places.begin() && given - nearest[-1] < *nearest - given))
        --nearest;
      double& place = result[nearest - places.begin()];
      if (place == *nearest || std::abs(given - *nearest) < std::abs(place - *nearest))
        place = given;
    }
    return result;
  }
  // Adds the place at t or the next one behind it, if there is one behind the last break.
  void add(std::vector<double>& breaks, double t) const {
    const auto place = std::ranges::lower_bound(m_places, t);
    if (place != m_places.end() && *place > breaks.back()) breaks.push_back(*place);
  }

  // Least squares over these breaks; leaves the error of every span.
  SplineArrays solve(const std::vector<double>& breaks) {
    const int m = m_o.deg, dim = m_s.dim, spans = int(breaks.size()) - 1;
    SplineArrays b{dim, m, spans, 0, 0, {}, {}};
    b.t.assign(m - 1, breaks.front());
    b.t.insert(b.t.end(), breaks.begin(), breaks.end());
    b.t.insert(b.t.end(), m - 1, breaks.back());
    b.P.assign(size_t(b.points()) * dim, 0);

    // Known points at the ends; the others are found for all coordinates at once.
    const int points = b.points();
    int known[2] = {1, 1};
    for (int end : {0, 1}) {
      const double* P = m_s.point(end ? m_s.size() - 1 : 0);
      std::copy_n(P, dim, b.point(end ? points - 1 : 0));
      if (!m_o.derivative[end] || points - known[0] - known[1] < 1) continue;
      const double arm = end ? breaks[spans - 1] - breaks[spans] : breaks[1] - breaks[0];
      nq_V_ApbB(P, arm / m, m_o.derivative[end], b.point(end ? points - 2 : 1), dim);
      known[end] = 2;
    }
    const int n = points - known[0] - known[1];
    if (n > 0) fill(b, known[0], n);
    measure(b, breaks);
    return b;
  }

  void fill(SplineArrays& b, int offset, int n) {
    const int m = m_o.deg, dim = m_s.dim;
    std::vector<int> first(n);
    for (int i = 0; i < n; ++i) first[i] = std::max(0, i - m);
    Envelope matrix(first);
    std::vector<double> right(size_t(n) * dim);
    Scratch<32> N(2 * (m + 1));
    Scratch<16> gap(dim);
    const auto add = [&](int span, const double* f, const double* value, double w) {
      std::copy_n(value, dim, static_cast<double*>(gap));
      for (int i = 0; i <= m; ++i)
        if (const int row = span + i - offset; row < 0 || row >= n)
          nq_V_peq(-f[i], b.point(span + i), gap, dim);
      for (int i = 0; i <= m; ++i) {
        const int row = span + i - offset;
        if (row < 0 || row >= n) continue;
        nq_V_peq(w * f[i], gap, &right[size_t(row) * dim], dim);
        for (int j = std::max(0, offset - span); j <= i; ++j)
          matrix.at(row, span + j - offset) += w * f[i] * f[j];
      }
    };
    int span = 0;
    const bool directed = !m_s.T.empty();
    for (int i = 1; i + 1 < m_s.size(); ++i) {
      while (m_t[i] >= b.knot(span + 1)) ++span;
      basis(m, &b.t[span], m_t[i], directed, N);
      add(span, N, m_s.point(i), m_weights[i]);
      if (!directed) continue;
      // The speed is that of the points nearby.
      Scratch<16> T(dim);
      const double dt = m_t[i + 1] - m_t[i - 1];
      const double length = nq_v_dist(m_s.point(i + 1), m_s.point(i - 1), dim);
      nq_V_aA(length / dt, &m_s.T[size_t(i) * dim], T, dim);
      add(span, N + m + 1, T, kTangentWeight * dt * dt);
    }
    // Few samples may leave control points open; they stay near their neighbours then.
    const bool open = m_s.size() - 2 < n;
    const double faint = open ? 1e-12 * m_s.size() * (m_t.back() - m_t.front()) : 0;
    const double smooth = std::max(m_o.smooth, faint);
    if (smooth > 0) {
      const GaussRule& rule = gaussRule(m);
      const std::vector<double> zero(dim);
      for (span = 0; span < b.n; ++span)
        for (int k = 0; k < m; ++k) {
          const double h = b.knot(span + 1) - b.knot(span);
          basis(m, &b.t[span], b.knot(span) + h * rule.x[k], 1, N);
          add(span, N + m + 1, zero.data(), smooth * h * rule.w[k]);
        }
    }
    matrix.factorise();
    matrix.solve(right.data(), dim);
    std::copy(right.begin(), right.end(), b.point(offset));
  }

  // The gap between a sample and the curve at t; the derivative goes to D unless it is null.
  void gapAt(const SplineArrays& b, int i, double t, double* gap, double* D) const {
    const int m = m_o.deg, dim = m_s.dim, at = span(b, t);
    Scratch<32> N(2 * (m + 1));
    basis(m, &b.t[at], t, D ? 1 : 0, N);
    std::copy_n(m_s.point(i), dim, gap);
    if (D) nq_V_zero(D, dim);
    for (int k = 0; k <= m; ++k) {
      nq_V_peq(-N[k], b.point(at + k), gap, dim);
      if (D) nq_V_peq(N[m + 1 + k], b.point(at + k), D, dim);
    }
  }

  // Solves anew with the parameters that the last solution has corrected and with more weight on
  // the samples that are too far away.
  void improve(SplineArrays& b, const std::vector<double>& breaks) {
    const int dim = m_s.dim;
    Scratch<16> gap(dim);
    for (int i = 0; i < kCorrections && m_worst > m_o.tol && m_worst < kMendable * m_o.tol; ++i) {
      for (int k = 1; k + 1 < m_s.size(); ++k) {
        gapAt(b, k, m_t[k], gap, nullptr);
        if (nq_v_len(gap, dim) > kHeavy * m_o.tol) m_weights[k] *= 2;
      }
      b = solve(breaks);
    }
    m_weights.assign(m_weights.size(), 1);
  }

  // Moves free parameters towards the nearest points of the curve, all or none. They stay near
  // the samples' own, of which the places for breaks are means: else the curve swings.
  void correct(const SplineArrays& b) {
    const int dim = m_s.dim;
    Scratch<16> gap(dim), D(dim);
    std::vector<double> t = m_t;
    for (int i = 1; i + 1 < m_s.size(); ++i) {
      gapAt(b, i, m_t[i], gap, D);
      const double speed2 = nq_v_dot(D, D, dim);
      if (speed2 > 0) t[i] += nq_v_dot(gap, D, dim) / speed2;
      const double* own = &m_s.t[i];
      if (!(t[i] > std::lerp(own[0], own[-1], kStray) && t[i] < std::lerp(own[0], own[1], kStray)))
        return;
    }
    m_t = std::move(t);
  }

  void measure(const SplineArrays& b, const std::vector<double>& breaks) {
    measureAt(b, breaks);
    // A curve still far away would lead the parameters astray.
    if (!m_o.freeParameters || !(m_worst < kNear * m_o.tol)) return;
    const double before = m_worst;
    std::vector<double> t = m_t;
    correct(b);
    measureAt(b, breaks);
    if (m_worst <= before) return;
    m_t = std::move(t);  // where the curve turns back, the way to a foot may lead astray, too
    measureAt(b, breaks);
  }
  void measureAt(const SplineArrays& b, const std::vector<double>& breaks) {
    const int dim = m_s.dim;
    Scratch<16> gap(dim);
    m_gaps.assign(breaks.size() - 1, 0);
    for (int i = 1, at = 0; i + 1 < m_s.size(); ++i) {
      while (m_t[i] >= breaks[at + 1]) ++at;
      gapAt(b, i, m_t[i], gap, nullptr);
      const double d2 = nq_v_dot(gap, gap, dim);
      m_gaps[at] = std::max(m_gaps[at], std::isfinite(d2) ? d2 : HUGE_VAL);
    }
    for (double& gap : m_gaps) gap = std::sqrt(gap);
    m_worst = *std::max_element(m_gaps.begin(), m_gaps.end());
  }

  // Halves the spans that miss the tolerance and `m_beside` ones on both sides of each, at places.
  std::vector<double> halved(const std::vector<double>& breaks) const {
    std::vector<double> next{breaks[0]};
    const int spans = int(breaks.size()) - 1;
    std::vector<int> missed(spans + 1);  // before each span
    for (int i = 0; i < spans; ++i) missed[i + 1] = missed[i] + (m_gaps[i] > m_o.tol);
    for (int i = 0; i < spans; ++i) {
      const auto first = std::ranges::upper_bound(m_places, breaks[i]);
      const auto last = std::ranges::lower_bound(m_places, breaks[i + 1]);
      const bool isWanted =
          missed[std::max(0, i - m_beside)] < missed[std::min(spans, i + m_beside + 1)];
      if (isWanted && first < last) {
        const auto middle = std::lower_bound(first, last, 0.5 * (breaks[i] + breaks[i + 1]));
        next.push_back(*std::min(middle, last - 1));
      }
      next.push_back(breaks[i + 1]);
    }
    return next;
  }

  // Where spans that miss have no place left, more and more of their neighbours are halved, too.
  // But a smoothed curve may miss whatever its spans. False when there is nothing to halve.
  bool refine(std::vector<double>& breaks) {
    const int most = m_o.smooth > 0 ? 1 : int(breaks.size());
    for (; m_beside <= most; m_beside = 2 * m_beside + 1)
      if (std::vector<double> next = halved(breaks); next.size() > breaks.size()) {
        breaks = std::move(next);
        return true;
      }
    return false;
  }

  // Halving leaves up to twice the spans needed. The error of a span grows with the power deg + 1
  // of its length times the derivative of that order, so breaks that share out the root of that
  // derivative evenly do with fewer. How many fewer is found by trying.
  void thin(SplineArrays& best) {
    double error = m_worst;
    int tooFew = m_o.spans - 1;
    for (int round = 0; round < kRounds && best.n - tooFew > 1; ++round) {
      const double factor = std::pow(error / m_o.tol, 1.0 / (m_o.deg + 1));
      const int spans =
          std::clamp(int(best.n * factor), tooFew + 1 + (best.n - tooFew) / 4, best.n - 1);
      const std::vector<double> breaks = spread(best, spans);
      SplineArrays next = solve(breaks);
      improve(next, breaks);
      if (m_worst <= m_o.tol && next.n < best.n && isNear(next, best)) {
        best = std::move(next);
        error = m_worst;
      } else {
        tooFew = spans;
      }
    }
  }

  // Also between the samples, where a spline whose breaks don't lie at places may swing.
  bool isNear(const SplineArrays& a, const SplineArrays& b) const {
    constexpr double kShare = 0.02;  // of the way from one sample to the next
    const int dim = m_s.dim;
    Scratch<16> P(dim), Q(dim);
    for (int i = 1; i < m_s.size(); ++i) {
      const double t = 0.5 * (m_t[i - 1] + m_t[i]);
      eval(a, t, 1, 0, P);
      eval(b, t, 1, 0, Q);
      const double way = nq_v_dist(m_s.point(i - 1), m_s.point(i), dim);
      if (!(nq_v_dist(P, Q, dim) <= kShare * way + kNear * m_o.tol)) return false;
    }
    return true;
  }

  std::vector<double> spread(const SplineArrays& b, int spans) const {
    // The derivative of order deg is constant in every span; its jumps tell the next one.
    const int m = m_o.deg, dim = m_s.dim, n = b.n;
    std::vector<double> top(size_t(n) * dim), all(size_t(m + 1) * dim), jump(n + 1), share(n + 1);
    for (int i = 0; i < n; ++i) {
      eval(b, b.knot(i), 1, m, all.data());
      std::copy_n(&all[size_t(m) * dim], dim, &top[size_t(i) * dim]);
    }
    for (int i = 1; i < n; ++i)
      jump[i] = nq_v_dist(&top[size_t(i) * dim], &top[size_t(i - 1) * dim], dim) /
                (0.5 * (b.knot(i + 1) - b.knot(i - 1)));
    jump[0] = jump[1];
    jump[n] = jump[n - 1];
    for (int i = 0; i < n; ++i)
      share[i + 1] = share[i] + (b.knot(i + 1) - b.knot(i)) *
                                    std::pow(0.5 * (jump[i] + jump[i + 1]), 1.0 / (m + 1));
    std::vector<double> breaks{b.start()};
    for (int k = 1, i = 0; k < spans && share[n] > 0; ++k) {
      const double want = share[n] * k / spans;
      while (share[i + 1] < want) ++i;
      const double t =
          b.knot(i) + (b.knot(i + 1) - b.knot(i)) * (want - share[i]) / (share[i + 1] - share[i]);
      const auto place = std::ranges::upper_bound(m_places, breaks.back());
      if (place != m_places.end() && *place < t)  // it is left out for this break
        breaks.push_back(t);
      else
        add(breaks, t);
    }
    breaks.push_back(m_t.back());
    return breaks;
  }

  const Samples& m_s;
  const FitOptions& m_o;
  std::vector<double> m_t;  // parameters of the samples
  std::vector<double> m_weights;
  const std::vector<double> m_places;
  std::vector<double> m_gaps;
  double m_worst = 0;
  int m_beside = 0;  // spans that are halved on both sides of one that misses the tolerance
};

}  // namespace

SplineArrays fit(const Samples& s, const FitOptions& options, bool* held) {
  return Fit(s, options).run(held);
}

// ---- Interpolation

void blossomAt(int dim, int deg, const double* const* a, const double* x, int count, double* out) {
  // The polar form of (t - t0)^r is the r-th elementary symmetric polynomial over its number of
  // terms; knots equal to t0 add nothing to it.
  Scratch<16> e(count + 1);
  std::fill_n(static_cast<double*>(e), count + 1, 0.0);
  e[0] = 1;
  for (int i = 0; i < count; ++i)
    for (int r = i + 1; r > 0; --r) e[r] += x[i] * e[r - 1];
  nq_V_zero(out, dim);
  double factor = 1;  // (deg - r)! / deg!
  for (int r = 0; r <= count; factor /= deg - r, ++r) nq_V_peq(e[r] * factor, a[r], out, dim);
}

namespace {

// The derivatives at the knots of a cubic with two continuous ones. Those at the ends are given
// unless it is periodic; then the last row repeats the first.
std::vector<double> slopes(const Samples& s, bool periodic, const double* start,
                           const double* end) {
  const int dim = s.dim, last = s.size() - 1, first = periodic ? 0 : 1, n = last - first;
  std::vector<double> D(size_t(last + 1) * dim);
  if (!periodic) {
    std::copy_n(start, dim, D.begin());
    std::copy_n(end, dim, D.end() - dim);
  }
  if (n > 0) {
    std::vector<int> begin(n);
    for (int i = 0; i < n; ++i) begin[i] = std::max(0, i - 1);
    if (periodic) begin[n - 1] = 0;
    Envelope matrix(begin);
    double* right = &D[size_t(first) * dim];
    for (int i = 0; i < last; ++i) {  // what span i tells both its ends
      const double f = 1 / (s.t[i + 1] - s.t[i]);
      const int a = i - first, b = periodic ? (i + 1) % n : a + 1;
      for (int row : {a, b}) {
        if (row < 0 || row >= n) continue;
        matrix.at(row, row) += 2 * f;
        nq_V_peq(3 * f * f, s.point(i + 1), right + size_t(row) * dim, dim);
        nq_V_peq(-3 * f * f, s.point(i), right + size_t(row) * dim, dim);
      }
      if (a < 0)
        nq_V_peq(-f, start, right, dim);
      else if (b >= n)
        nq_V_peq(-f, end, right + size_t(a) * dim, dim);
      else
        matrix.at(std::max(a, b), std::min(a, b)) += a == b ? 2 * f : f;
    }
    matrix.factorise();
    matrix.solve(right, dim);
  }
  if (periodic) std::copy_n(D.begin(), dim, D.end() - dim);
  return D;
}

// The control points of a cubic belong to its knots and the two beside each.
SplineArrays cubic(const Samples& s, const std::vector<double>& D, bool periodic) {
  const int dim = s.dim, last = s.size() - 1;
  const double period = s.t[last] - s.t[0];
  SplineArrays b{dim, 3, last, 0, periodic ? 2 : -2, {}, {}};
  const auto knot = [&](int i) {
    if (!periodic) return s.t[std::clamp(i, 0, last)];
    int laps = 0;
    for (; i < 0; i += last) --laps;
    for (; i > last; i -= last) ++laps;
    return s.t[i] + laps * period;
  };
  for (int i = -2; i <= last + 2; ++i) b.t.push_back(knot(i));
  std::vector<double> second(dim), point(dim);
  for (int j = 0; j < b.points(); ++j) {
    const int i = j - 1;  // its middle knot
    const int at = periodic ? (i + last) % last : std::clamp(i, 0, last);
    const int span = std::min(at, last - 1);
    const double h = s.t[span + 1] - s.t[span];
    const double* D0 = &D[size_t(span) * dim];
    const double* D1 = D0 + dim;
    for (int c = 0; c < dim; ++c) {
      const double chord = (s.point(span + 1)[c] - s.point(span)[c]) / h;
      second[c] = at == span ? (6 * chord - 4 * D0[c] - 2 * D1[c]) / h
                             : (2 * D0[c] + 4 * D1[c] - 6 * chord) / h;
    }
    const double* a[] = {s.point(at), &D[size_t(at) * dim], second.data()};
    const double x[] = {knot(i - 1) - knot(i), knot(i + 1) - knot(i)};
    blossomAt(dim, 3, a, x, 2, point.data());
    b.P.insert(b.P.end(), point.begin(), point.end());
  }
  return b;
}

}  // namespace

SplineArrays interpolate(const Samples& s, const double* const* derivative) {
  const int dim = s.dim, last = s.size() - 1;
  std::vector<double> ends[2];
  const auto chord = [&](int i, int c) {
    return (s.point(i + 1)[c] - s.point(i)[c]) / (s.t[i + 1] - s.t[i]);
  };
  for (int end : {0, 1}) {
    if (derivative[end]) {
      ends[end].assign(derivative[end], derivative[end] + dim);
      continue;
    }
    for (int c = 0; c < dim; ++c) {
      const int i = end ? last - 1 : 0, next = end ? i - 1 : i + 1;
      if (last == 1) {
        const double* other = derivative[1 - end];
        ends[end].push_back(other ? 2 * chord(0, c) - other[c] : chord(0, c));
      } else {
        const double h = s.t[i + 1] - s.t[i], g = s.t[next + 1] - s.t[next];
        ends[end].push_back(chord(i, c) + (chord(i, c) - chord(next, c)) * h / (h + g));
      }
    }
  }
  return cubic(s, slopes(s, false, ends[0].data(), ends[1].data()), false);
}

SplineArrays interpolatePeriodic(const Samples& s) {
  return cubic(s, slopes(s, true, nullptr, nullptr), true);
}

}  // namespace nqi
