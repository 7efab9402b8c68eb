#include <algorithm>
#include <cmath>
#include <vector>

#include "nq/nq_fit.h"
#include "nqInternal/splines/SplineArrays.h"

// Cubics through a procedural curve. Every joint has the curve's point and tangent direction; how
// fast the spline passes it follows for all joints at once from a least-squares fit to samples
// inside the spans. So neighbouring spans join with a continuous derivative. Spans that miss the
// tolerance are halved and keep half of their samples.

namespace {

constexpr int kInner = 7;  // samples at 1/8 ... 7/8
// Looked at once a span seems good. A curve with evenly spaced knots can meet the fit at all
// multiples of 1/16 and leave it in between, so these are no simple fractions.
constexpr double kCheckAt[] = {0.0443, 0.1731, 0.3379, 0.5377, 0.7093, 0.9419};
constexpr int kChecks = std::size(kCheckAt);
constexpr int kLevels = 12;  // of halving: 4096 spans are beyond any use

struct Point {
  double x[3];
};
struct Joint {
  double t;
  Point P, T;
  bool hasTangent = true;  // else T is estimated anew as the spans get shorter
  double speed = 0;
};
struct Span {
  Point inner[kInner];
  Point checks[kChecks];
  bool checked = false;
  int level = 0;
};

// Hermite functions: of both end points, then of both end derivatives for a span of length 1.
struct Hermite {
  double p0, p1, d0, d1;
  explicit Hermite(double s) {
    const double r = 1 - s;
    p0 = r * r * (1 + 2 * s);
    p1 = s * s * (1 + 2 * r);
    d0 = s * r * r;
    d1 = -s * s * r;
  }
};

class Fit {
 public:
  using Function = int (*)(double, void*, double*, double*);

  Fit(double t0, double t1, Function f, void* data, double tol) : m_f(f), m_data(data), m_tol(tol) {
    m_joints = {joint(t0), joint(t1)};
    m_spans.resize(1);
    for (int i = 0; i < kInner; ++i) m_spans[0].inner[i] = sample(t0 + (i + 1) * (t1 - t0) / 8);
  }

  bool finite() const { return m_finite; }

  bool standsStill() {
    const auto near = [&](const Point& P) {
      return nq_v_dist(P.x, m_joints[0].P.x, 3) <= std::min(NQ_tol_dist, m_tol / 2);
    };
    // A curve that goes round eight times is back at all inner samples.
    const auto nearAt = [&](double share) {
      return near(sample(m_joints[0].t + share * length(0)));
    };
    return near(m_joints[1].P) && std::ranges::all_of(m_spans[0].inner, near) &&
           std::ranges::all_of(kCheckAt, nearAt);
  }

  // True when the tolerance holds everywhere.
  bool run() {
    for (;;) {
      solve();
      bool good = true;
      std::vector<bool> halve(m_spans.size());
      for (size_t i = 0; i < m_spans.size(); ++i) {
        if (error(i) < m_tol) continue;
        good = false;
        halve[i] = m_spans[i].level < kLevels && m_finite;
      }
      if (std::none_of(halve.begin(), halve.end(), [](bool b) { return b; })) return good;
      split(halve);
    }
  }

  nq_spline* spline() const {
    const int spans = int(m_spans.size());
    nqi::SplineArrays b{3, 3, 2 * spans - 1, 0, -2, {}, {}};
    b.t.assign(3, m_joints[0].t);
    for (int i = 1; i < spans; ++i) b.t.insert(b.t.end(), 2, m_joints[i].t);
    b.t.insert(b.t.end(), 3, m_joints[spans].t);
    const auto add = [&b](const Joint& j, double arm) {
      for (int c = 0; c < 3; ++c) b.P.push_back(j.P.x[c] + arm * j.speed * j.T.x[c]);
    };
    add(m_joints[0], 0);
    for (int i = 0; i < spans; ++i) {
      add(m_joints[i], length(i) / 3);
      add(m_joints[i + 1], -length(i) / 3);
    }
    add(m_joints[spans], 0);
    return nqi::make(b);
  }

 private:
  double length(size_t i) const { return m_joints[i + 1].t - m_joints[i].t; }

  Point sample(double t, double* T = nullptr) {
    Point P{};
    m_f(t, m_data, P.x, T);
    for (double x : P.x) m_finite = m_finite && std::isfinite(x);
    return P;
  }
  Joint joint(double t) {
    Joint j{t, {}, {}};
    j.P = sample(t, j.T.x);
    j.hasTangent = std::isfinite(nq_v_len(j.T.x, 3)) && nq_V_unit(j.T.x, j.T.x, 3);
    return j;
  }

  // Direction at one end of a span from its samples, to fourth order.
  Point direction(size_t i, bool atEnd) const {
    static constexpr double kWeights[] = {-25, 48, -36, 16, -3};
    Point T{};
    const Span& span = m_spans[i];
    for (int k = 0; k < 5; ++k) {
      const Point& P = k == 0  ? m_joints[i + atEnd].P
                       : atEnd ? span.inner[kInner - k]
                               : span.inner[k - 1];
      nq_V_peq(atEnd ? -kWeights[k] : kWeights[k], P.x, T.x, 3);
    }
    nq_V_unit(T.x, T.x, 3);
    return T;
  }

  void solve() {
    const size_t n = m_joints.size();
    for (size_t i = 0; i < n; ++i)
      if (!m_joints[i].hasTangent) {
        const bool before = i + 1 == n || (i && length(i - 1) < length(i));
        m_joints[i].T = before ? direction(i - 1, true) : direction(i, false);
      }

    // Normal equations for the speeds: symmetric, positive, each joint tied to its neighbours.
    std::vector<double> diagonal(n, 1e-300), next(n), right(n);
    for (size_t i = 0; i + 1 < n; ++i) {
      const Joint &a = m_joints[i], &b = m_joints[i + 1];
      const double h = length(i), cosine = nq_v_dot(a.T.x, b.T.x, 3);
      for (int k = 0; k < kInner; ++k) {
        const Hermite H((k + 1) / 8.0);
        double R[3];
        for (int c = 0; c < 3; ++c)
          R[c] = m_spans[i].inner[k].x[c] - H.p0 * a.P.x[c] - H.p1 * b.P.x[c];
        diagonal[i] += h * h * H.d0 * H.d0;
        diagonal[i + 1] += h * h * H.d1 * H.d1;
        next[i] += h * h * H.d0 * H.d1 * cosine;
        right[i] += h * H.d0 * nq_v_dot(R, a.T.x, 3);
        right[i + 1] += h * H.d1 * nq_v_dot(R, b.T.x, 3);
      }
    }
    for (size_t i = 1; i < n; ++i) {
      const double f = next[i - 1] / diagonal[i - 1];
      diagonal[i] -= f * next[i - 1];
      right[i] -= f * right[i - 1];
    }
    for (size_t i = n; i-- > 0;) {
      const double known = i + 1 < n ? next[i] * m_joints[i + 1].speed : 0;
      m_joints[i].speed = (right[i] - known) / diagonal[i];
    }
  }

  double errorAt(size_t i, double s, const Point& P) const {
    const Joint &a = m_joints[i], &b = m_joints[i + 1];
    const Hermite H(s);
    const double h = length(i);
    double d2 = 0;
    for (int c = 0; c < 3; ++c) {
      const double x = H.p0 * a.P.x[c] + H.p1 * b.P.x[c] +
                       h * (H.d0 * a.speed * a.T.x[c] + H.d1 * b.speed * b.T.x[c]);
      d2 += (x - P.x[c]) * (x - P.x[c]);
    }
    return std::sqrt(d2);
  }
  double error(size_t i) {
    Span& span = m_spans[i];
    double worst = 0;
    for (int k = 0; k < kInner; ++k)
      worst = std::max(worst, errorAt(i, (k + 1) / 8.0, span.inner[k]));
    if (!span.checked) {
      if (!(worst < m_tol)) return worst;
      for (int k = 0; k < kChecks; ++k)
        span.checks[k] = sample(m_joints[i].t + kCheckAt[k] * length(i));
      span.checked = true;
    }
    for (int k = 0; k < kChecks; ++k)
      worst = std::max(worst, errorAt(i, kCheckAt[k], span.checks[k]));
    return std::isfinite(worst) ? worst : HUGE_VAL;
  }

  void split(const std::vector<bool>& halve) {
    std::vector<Joint> joints{m_joints[0]};
    std::vector<Span> spans;
    spans.reserve(m_spans.size() + std::count(halve.begin(), halve.end(), true));
    for (size_t i = 0; i < m_spans.size(); ++i) {
      const Span& old = m_spans[i];
      const double t0 = m_joints[i].t, h = length(i);
      if (halve[i]) {
        joints.push_back(joint(t0 + 0.5 * h));
        for (int side : {0, 1}) {
          Span half;
          half.level = old.level + 1;
          for (int k = 0; k < kInner; ++k)
            half.inner[k] =
                k % 2 ? old.inner[4 * side + k / 2] : sample(t0 + 0.5 * h * (side + (k + 1) / 8.0));
          spans.push_back(half);
        }
      } else {
        spans.push_back(old);
      }
      joints.push_back(m_joints[i + 1]);
    }
    m_joints = std::move(joints);
    m_spans = std::move(spans);
  }

  Function m_f;
  void* m_data;
  double m_tol;
  bool m_finite = true;
  std::vector<Joint> m_joints;
  std::vector<Span> m_spans;
};

}  // namespace

nq_spline* nq_bs_fit_pcrv(double t0, double t1,
                          int (*f)(double t, void* data, double* P, double* T), void* data,
                          double tol, int* status) {
  const auto finish = [status](int value, nq_spline* s) {
    if (status && value) *status = value;
    return s;
  };
  if (status && *status > 0) return nullptr;
  if (!f || !(t0 < t1)) return finish(1, nullptr);
  if (!(tol > 0)) tol = NQ_tol_dist;
  Fit fit(t0, t1, f, data, tol);
  if (!fit.finite()) return finish(1, nullptr);
  if (fit.standsStill()) return finish(8, nullptr);
  const bool good = fit.run();
  if (!fit.finite()) return finish(1, nullptr);
  return finish(good ? 0 : 1, fit.spline());
}
