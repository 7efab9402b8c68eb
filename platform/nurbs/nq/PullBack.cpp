#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <vector>

#include "nq/nq_curve.h"
#include "nq/nq_surface.h"
#include "nqInternal/fitting/KnotReduction.h"
#include "nqInternal/records/Box.h"
#include "nqInternal/records/NetWalking.h"
#include "nqInternal/search/NearestPoint.h"
#include "nqInternal/search/PatchTree.h"
#include "nqInternal/splines/Creases.h"
#include "nqInternal/splines/SurfacePartials.h"

// Curves in space as curves in the parameter plane of a surface.
//
// The feet of a curve's points are followed from one to the next, through seams without a jump.
// One straight line is tried first; else cubic spans with the feet's own derivatives are halved
// until their images stay near the feet at equal parameters.

namespace {

// As a share of the tolerance. A point of the surface this near to the curve is at most twice as
// far from the curve's foot, which then need not be searched.
constexpr double kOnCurve = 0.3;
constexpr int kInner = 3;
constexpr double kInnerAt[kInner] = {0.2, 0.5, 0.8};

using Tree = std::optional<nqi::PatchTree>;  // built when first asked for

// The caller's proposal if it leads onto the surface, else the nearest point of all.
bool closest(nq_pullback* data, const double* P, double* uv, Tree& tree) {
  double d2 = HUGE_VAL;
  if (data->guess && data->guess(P, uv, data) == 1 && std::isfinite(uv[0] + uv[1]) &&
      nqi::searchNear(data->srf, P, 40, uv, &d2) && d2 <= data->tol * data->tol)
    return true;
  if (!tree) tree.emplace(data->srf);
  d2 = HUGE_VAL;
  return nqi::closestPoint(*tree, data->srf, P, uv, &d2);
}

// The foot near uv from our own search, or from the caller's proposal where that one is nearer.
bool refine(nq_pullback* data, const double* P, double* uv) {
  double own[2] = {uv[0], uv[1]}, d2, best;
  bool done = nqi::searchNear(data->srf, P, 40, own, &best);
  if (data->refine) {
    data->refine(P, uv, data);
    if (std::isfinite(uv[0] + uv[1]) && nqi::searchNear(data->srf, P, 40, uv, &d2) &&
        d2 < best * (1 - 1e-6)) {
      std::copy_n(uv, 2, own);
      done = true;
    }
  }
  std::copy_n(own, 2, uv);
  return done || std::isfinite(best);
}

struct Foot {
  double t, uv[2];
  double d[2][2];  // derivative by t before and behind t
  double P[3];     // on the surface
  double gap = 0;  // to the curve
};

class PullBack {
 public:
  PullBack(nq_pullback* data, double tol) : m_data(data), m_s(data->srf), m_tol(tol) {
    nq_domain(m_s, m_domain);
    m_period[0] = m_s->formu > 0 ? m_domain[2] - m_domain[0] : 0;
    m_period[1] = m_s->formv > 0 ? m_domain[3] - m_domain[1] : 0;
  }

  // False when a point has no foot.
  bool run(double t0, const double* uv0, double t1, const double* uv1, int depth) {
    findPoles(t0, t1);
    std::vector<double> breaks = breaksOf(m_data->crv), at{t0};
    for (const Pole& pole : m_poles) {
      std::erase_if(breaks, [&](double t) { return t > pole.from && t < pole.to; });
      breaks.insert(breaks.end(), {pole.from, pole.to});
    }
    std::ranges::sort(breaks);
    for (double t : breaks)
      if (t > at.back() && t < t1 - NQ_tol_knot) at.push_back(t);
    at.push_back(t1);

    Foot first{};
    first.t = t0;
    if (uv0)
      std::copy_n(uv0, 2, first.uv);
    else if (!global(t0, first.uv))
      return false;
    if (uv0 && uv1 && m_poles.empty() && isLineBetween(t0, uv0, t1, uv1, int(at.size())))
      return true;
    if (!complete(first, uv0)) return false;
    m_feet = {first};
    for (size_t i = 1; i < at.size(); ++i) {
      Foot foot{};
      foot.t = at[i];
      if (!walk(m_feet.back(), foot, 2 + halvings(at[i - 1], at[i]))) return false;
      if (i + 1 == at.size() && uv1) {
        for (int dir : {0, 1}) foot.uv[dir] = alike(uv1[dir], foot.uv[dir], dir);
        if (!complete(foot, uv1)) return false;
      }
      m_feet.push_back(foot);
    }
    leavePoles(uv0, uv1);
    crossPoles();
    if (!uv0) intoDomain(uv1);

    if (straight()) {
      m_line = true;
      return true;
    }
    for (size_t i = 1; i < m_feet.size(); ++i) tameSpeeds(m_feet[i - 1], m_feet[i]);
    std::vector<Foot> all{m_feet[0]};
    for (size_t i = 1; i < m_feet.size(); ++i) {
      const Foot &a = m_feet[i - 1], &b = m_feet[i];
      add(a, b, depth + halvings(a.t, b.t), all);  // as many for each span of the curve
    }
    m_feet = std::move(all);
    return true;
  }

  bool missed() const { return m_missed; }

  nq_spline* spline() const {
    if (m_line)
      return nq_bs_line_t2pt(m_feet[0].t, m_feet.back().t, m_feet[0].uv, m_feet.back().uv, 2);
    nqi::SplineArrays b{2, 3, 0, 0, -2, {}, {}};
    const auto push = [&b](const Foot& f, const double* d, double arm) {
      for (int c : {0, 1}) b.P.push_back(f.uv[c] + arm * d[c]);
    };
    b.t.assign(3, m_feet[0].t);
    push(m_feet[0], m_feet[0].d[1], 0);
    for (size_t i = 1; i < m_feet.size(); ++i) {
      const Foot &f = m_feet[i - 1], &g = m_feet[i];
      const double third = (g.t - f.t) / 3;
      push(f, f.d[1], third);
      push(g, g.d[0], -third);
      const bool last = i + 1 == m_feet.size();
      const double change = std::hypot(g.d[0][0] - g.d[1][0], g.d[0][1] - g.d[1][1]);
      const bool corner = !last && change > 1e-9 * (std::hypot(g.d[0][0], g.d[0][1]) + 1e-300);
      if (corner) push(g, g.d[0], 0);
      b.t.insert(b.t.end(), last || corner ? 3 : 2, g.t);
    }
    push(m_feet.back(), m_feet.back().d[0], 0);
    b.n = int(b.t.size()) - 5;
    // What half of the tolerance amounts to in the parameter plane.
    double speed = 0;
    for (const Foot& f : m_feet) {
      double Su[3], Sv[3];
      nq_eval2_1(wrap(f.uv[0], 0), wrap(f.uv[1], 1), m_s, nullptr, Su, Sv);
      speed = std::max({speed, nq_v_len(Su, 3), nq_v_len(Sv, 3)});
    }
    if (speed > 0) nqi::removeKnots(b, 0.2 * m_tol / speed);
    return nqi::make(b);
  }

 private:
  // Where the curve's second derivative may jump; and inside spans that their weights make so
  // uneven that nearly all of the curve may lie close to one end.
  static std::vector<double> breaksOf(const nq_ob* c) {
    std::vector<double> all;
    const auto add = [&all](const nq_spline* s) {
      const nqi::SplineArrays b = nqi::load(s);
      const std::vector<nqi::KnotRun> runs = nqi::knotRuns(b);
      for (const nqi::KnotRun& run : runs)
        if (run.mult + 1 >= b.deg) all.push_back(run.t);
      for (size_t i = 0; b.rat && i + 1 < runs.size(); ++i) {
        const double t0 = runs[i].t, t1 = runs[i + 1].t;
        const double slant = std::pow(weightAt(b, t1) / weightAt(b, t0), 1.0 / b.deg);
        if (slant > 2 || slant < 0.5) all.push_back(std::lerp(t0, t1, 1 / (1 + slant)));
      }
    };
    if (c->kind == NQ_K_BS) {
      add(static_cast<const nq_spline*>(c));
    } else {
      const int n = nq_count(c);
      for (int i = 0; i < n; ++i) add(static_cast<const nq_spline*>(nq_index(c, i)));
    }
    return all;
  }

  static double weightAt(const nqi::SplineArrays& b, double t) {
    double P[4];
    nqi::eval(b, t, 1, 0, P);
    return P[3];
  }

  double wrap(double x, int dir) const {
    const double low = m_domain[dir], high = m_domain[2 + dir], period = m_period[dir];
    if (period > 0 && x < low) x += period * std::ceil((low - x) / period);
    if (period > 0 && x > high) x -= period * std::ceil((x - high) / period);
    return std::clamp(x, low, high);
  }
  // x moved by whole periods to where it is nearest to `like`.
  double alike(double x, double like, int dir) const {
    return m_period[dir] > 0 ? x + m_period[dir] * std::round((like - x) / m_period[dir]) : x;
  }

  bool global(double t, double* uv) const {
    double C[3];
    nq_eval1_0(t, m_data->crv, C);
    return closest(m_data, C, uv, m_tree);
  }

  // Point and partials; those of a profile that stands still from a little way inside.
  bool evaluate(const Foot& foot, double* P, double (*S)[3]) const {
    const double uv[2] = {wrap(foot.uv[0], 0), wrap(foot.uv[1], 1)};
    const int status = nq_eval2_2(uv[0], uv[1], m_s, P, S[0], S[1], S[2], S[3], S[4]);
    for (int i : {0, 1})
      if (nqi::standsStill(m_domain[2 + i] - m_domain[i], S[2 + 2 * i], S[i]))
        nqi::leaveStandstill(nqi::inward(m_s, i, uv[i]), S[2 + 2 * i], S[i]);
    return status == 0;
  }

  // Point and derivatives of a foot with given uv. With `fixed` the uv are the caller's and stay.
  bool complete(Foot& foot, const double* fixed) const {
    double C[3], C1[3], P[3], S[5][3], *D = C1;
    if (!evaluate(foot, P, S) && !fixed) return false;
    nq_V_copy(P, foot.P, 3);
    for (int side : {0, 1}) {
      nq_eval1_n(foot.t, m_data->crv, side ? 1 : -1, 1, C, &D);
      double gap[3], H[3];
      nq_V_AmB(P, C, gap, 3);
      foot.gap = nq_v_len(gap, 3);
      // The foot moves so that the gap stays perpendicular.
      for (int i = 0; i < 3; ++i)
        H[i] = nq_v_dot(S[(i + 1) / 2], S[i / 2], 3) + nq_v_dot(gap, S[2 + i], 3);
      double* d = foot.d[side];
      if (!nq_slv_2x2(H[0], H[1], H[1], H[2], nq_v_dot(C1, S[0], 3), nq_v_dot(C1, S[1], 3), &d[0],
                      &d[1]) ||
          !(H[0] > 0 && H[2] > 0 && H[0] * H[2] - H[1] * H[1] > 1e-10 * H[0] * H[2]))
        nqi::tangentStep(C1, S[0], S[1], d);
      for (int dir : {0, 1}) {  // an edge in the way
        if (m_period[dir] > 0) continue;
        const bool low = foot.uv[dir] <= m_domain[dir], high = foot.uv[dir] >= m_domain[2 + dir];
        const double ahead = side ? d[dir] : -d[dir];
        if ((low && ahead < 0) || (high && ahead > 0)) d[dir] = 0;
      }
    }
    return std::isfinite(foot.uv[0] + foot.uv[1] + P[0] + P[1] + P[2]);
  }

  // The foot at next.t from the one before it, on the same branch.
  bool follow(const Foot& from, Foot& next) const {
    double C[3];
    nq_eval1_0(next.t, m_data->crv, C);
    // A short step along the derivative saves a round of the search. It also leads away from where
    // a surface crosses itself in a point, and to the right side of it. The derivative of the
    // parameter that does not matter there means nothing.
    const int free = freeAt(from);
    double step[2], uv[2];
    bool isShort = true;
    for (int dir : {0, 1}) {
      step[dir] = dir == free ? 0 : (next.t - from.t) * from.d[next.t > from.t][dir];
      isShort &= std::abs(step[dir]) <= 0.1 * (m_domain[2 + dir] - m_domain[dir]);
    }
    for (int dir : {0, 1}) uv[dir] = wrap(from.uv[dir] + (isShort ? step[dir] : 0), dir);
    if (!refine(m_data, C, uv)) return false;
    for (int dir : {0, 1}) next.uv[dir] = alike(uv[dir], from.uv[dir], dir);
    return complete(next, nullptr);
  }

  // Follows the curve like follow(), but over a longer way, in 2^depth steps, and more where the
  // feet move fast: a step must not lead so far around a closed surface that its direction becomes
  // doubtful, nor from the curve to a point that is merely the nearest around, as on the other side
  // of an oval.
  bool walk(const Foot& from, Foot& to, int depth) const {
    if (depth <= 0) {
      if (!follow(from, to)) return false;
      bool far = from.gap <= m_tol && to.gap > 10 * m_tol;
      for (int dir : {0, 1})
        far =
            far || (m_period[dir] > 0 && std::abs(to.uv[dir] - from.uv[dir]) > 0.2 * m_period[dir]);
      if (!far || depth < -12 || poleAt(from) || poleAt(to)) {
        if (from.gap <= m_tol && to.gap > m_tol && mayBeStuck(to)) regain(from, to, m_tol);
        return true;
      }
    }
    Foot middle{};
    middle.t = 0.5 * (from.t + to.t);
    return walk(from, middle, depth - 1) && walk(middle, to, depth - 1);
  }

  // Behind a crease that turns by a right angle or more, no short way leads nearer, and the search
  // stands still. Takes the nearest point of all instead, if that is within the given gap.
  void regain(const Foot& from, Foot& to, double gap) const {
    Foot other = to;
    if (!global(to.t, other.uv)) return;
    for (int dir : {0, 1}) other.uv[dir] = alike(other.uv[dir], from.uv[dir], dir);
    if (complete(other, nullptr) && other.gap <= gap) to = other;
  }

  // Most curves with a gap merely run beside the surface: the gap leads along its normal. On a
  // creased surface that says nothing.
  bool mayBeStuck(const Foot& foot) const {
    constexpr double kUpright = 1e-3;  // cosine
    double C[3], P[3], S[5][3], gap[3];
    evaluate(foot, P, S);
    nq_eval1_0(foot.t, m_data->crv, C);
    nq_V_AmB(C, P, gap, 3);
    for (int dir : {0, 1})
      if (!(std::abs(nq_v_dot(gap, S[dir], 3)) < kUpright * foot.gap * nq_v_len(S[dir], 3)))
        return true;
    if (!m_hasCrease) m_hasCrease = isCreased(0) || isCreased(1);
    return *m_hasCrease;
  }

  bool isCreased(int dir) const {  // inside or on the seam
    return !nqi::creases(m_s, dir).empty() ||
           (m_period[dir] > 0 && nqi::kinked(m_s, dir, m_domain[2 + dir], m_domain[dir]));
  }

  // How often [t0, t1] has to be halved for about so many steps per span of the curve.
  int halvings(double t0, double t1, int stepsPerSpan = 1) const {
    double d[2];
    nq_domain(m_data->crv, d);
    const int n = m_data->crv->kind == NQ_K_BS
                      ? nq_n_sp_in_bs(static_cast<const nq_spline*>(m_data->crv))
                      : nq_n_sp_in_crv(static_cast<const nq_curve*>(m_data->crv));
    const double steps = stepsPerSpan * n * (t1 - t0) / (d[1] - d[0]);
    return std::clamp(int(std::ceil(std::log2(std::max(1.0, steps)))), 0, 10);
  }

  // The parameter that does not matter at a foot, since all its range moves the point by less than
  // half the tolerance, as at a pole and next to it; -1 when both matter.
  int freeAt(const Foot& f) const {
    double P[3], S[5][3];
    evaluate(f, P, S);
    bool idle[2];
    for (int dir : {0, 1})
      idle[dir] = nq_v_len(S[dir], 3) * (m_domain[2 + dir] - m_domain[dir]) <= 0.5 * m_tol;
    return idle[0] == idle[1] ? -1 : idle[1];
  }
  bool poleAt(const Foot& f) const {
    const double uv[2] = {wrap(f.uv[0], 0), wrap(f.uv[1], 1)};
    return nq_q_srf_at_pole(uv, m_s);
  }

  // At a pole the free parameter is the one with which the curve arrives or leaves. Ends that the
  // caller gave stay, unless they are the pole itself.
  void leavePoles(bool startGiven, bool endGiven) {
    for (size_t i = 0; i < m_feet.size(); ++i) {
      const int free = freeAt(m_feet[i]);
      const bool mayMove = i == 0 ? !startGiven : i + 1 == m_feet.size() && !endGiven;
      if (free < 0 || !(mayMove || poleAt(m_feet[i]))) continue;
      const size_t j = i ? i - 1 : i + 1;
      if (j >= m_feet.size()) continue;
      Foot near = m_feet[i];
      near.t += 1e-3 * (m_feet[j].t - near.t);
      if (!follow(m_feet[j], near)) continue;
      // From afar the search may pass the pole and end on its other side.
      if (near.gap > 0.1 * m_tol) regain(m_feet[j], near, 0.5 * near.gap);
      m_feet[i].uv[free] = alike(near.uv[free], m_feet[j].uv[free], free);
      for (int side : {0, 1}) {  // they were found with another value of it
        m_feet[i].d[side][free] = 0;
        m_feet[i].d[side][1 - free] = near.d[side][1 - free];
      }
    }
  }

  // Inner points where the feet pass through a pole. The free parameter jumps there; the curve in
  // the parameter plane runs along the pole's edge instead, in a time in which the feet move by
  // less than the tolerance.
  struct Pole {
    double from, to;
    int dir;
    double bound;
  };

  void findPoles(double t0, double t1) {
    for (int edge : {0, 1, 2, 3}) {
      if (!nq_q_srf_sing(m_s, edge)) continue;
      const int dir = edge % 2 ? 0 : 1;
      double uv[2] = {m_domain[0], m_domain[1]}, P[3], C[3], T[3], t;
      uv[dir] = edge == 1 || edge == 2 ? m_domain[2 + dir] : m_domain[dir];
      const double bound = uv[dir];
      nq_eval2_0(uv[0], uv[1], m_s, P);
      if (rma_clspt_crv(m_data->crv, P, 0, &t) != 0) continue;
      nq_eval1_1(t, m_data->crv, C, T);
      double foot[2], Q[3];
      if (!closest(m_data, C, foot, m_tree)) continue;
      nq_eval2_0(foot[0], foot[1], m_s, Q);
      const double speed = nq_v_len(T, 3), half = speed > 0 ? 0.25 * m_tol / speed : 0;
      if (!(half > 0) || !(nq_v_dist(P, Q, 3) <= 0.25 * m_tol)) continue;
      if (t - 2 * half > t0 && t + 2 * half < t1)
        m_poles.push_back({t - half, t + half, dir, bound});
    }
  }

  void crossPoles() {
    for (const Pole& pole : m_poles)
      for (size_t i = 1; i < m_feet.size(); ++i) {
        Foot &a = m_feet[i - 1], &b = m_feet[i];
        if (a.t != pole.from || b.t != pole.to) continue;
        a.uv[pole.dir] = b.uv[pole.dir] = pole.bound;
        for (int c : {0, 1}) a.d[1][c] = b.d[0][c] = (b.uv[c] - a.uv[c]) / (b.t - a.t);
      }
  }

  void intoDomain(const double* uv1) {
    for (int dir : {0, 1}) {
      if (!(m_period[dir] > 0)) continue;
      const Foot& middle = m_feet[m_feet.size() / 2];
      const double at = 0.5 * (m_feet.front().uv[dir] + m_feet.back().uv[dir]);
      const double where = m_feet.size() > 2 ? middle.uv[dir] : at;
      const double by = uv1 ? uv1[dir] - m_feet.back().uv[dir] : wrap(where, dir) - where;
      for (Foot& f : m_feet) f.uv[dir] += by;
    }
  }

  // Beyond an open edge there is no surface.
  bool inDomain(const double* uv) const {
    const double rounding = 1e-9 * (m_domain[2] - m_domain[0] + m_domain[3] - m_domain[1]);
    return std::ranges::all_of(std::array{0, 1},
                               [&](int dir) { return beyond(uv, dir) <= rounding; });
  }
  double beyond(const double* uv, int dir) const {
    return m_period[dir] > 0 ? 0 : std::abs(uv[dir] - wrap(uv[dir], dir));
  }
  // How far uv lies beyond the open edges, in space.
  double overhang(const double* uv) const {
    double S[2][3];
    nq_eval2_1(wrap(uv[0], 0), wrap(uv[1], 1), m_s, nullptr, S[0], S[1]);
    return beyond(uv, 0) * nq_v_len(S[0], 3) + beyond(uv, 1) * nq_v_len(S[1], 3);
  }

  // Distance of the surface at uv, or at the nearest edge, from the foot of the curve at t.
  double gap(double t, const double* uv) const {
    double C[3], P[3], Q[3], at[2] = {wrap(uv[0], 0), wrap(uv[1], 1)};
    nq_eval1_0(t, m_data->crv, C);
    nq_eval2_0(at[0], at[1], m_s, P);
    if (const double toCurve = nq_v_dist(P, C, 3); toCurve <= kOnCurve * m_tol) return toCurve;
    double d2;
    nqi::searchNear(m_s, C, 20, at, &d2);
    nq_eval2_0(at[0], at[1], m_s, Q);
    return nq_v_dist(P, Q, 3);
  }

  // Most edges of real faces are straight in (u, v) and lie on the surface. Given both ends, that
  // shows without a single search.
  bool isLineBetween(double t0, const double* uv0, double t1, const double* uv1, int breaks) {
    const int n = std::max(4 * breaks + 5, 4 << halvings(t0, t1));
    for (int i = 0; i <= n; ++i) {
      const double f = double((i + n / 2) % (n + 1)) / n;  // the ends tell least
      double C[3], P[3];
      nq_eval1_0(std::lerp(t0, t1, f), m_data->crv, C);
      if (nq_eval2_0(std::lerp(uv0[0], uv1[0], f), std::lerp(uv0[1], uv1[1], f), m_s, P) != 0 ||
          !(nq_v_dist(P, C, 3) <= kOnCurve * m_tol))
        return false;
    }
    m_feet = {{t0, {uv0[0], uv0[1]}, {}, {}}, {t1, {uv1[0], uv1[1]}, {}, {}}};
    return m_line = true;
  }

  bool straight() const {
    const Foot &a = m_feet.front(), &b = m_feet.back();
    const int n = 4 * int(m_feet.size()) + 5;
    for (int i = 1; i < n; ++i) {
      const double f = double(i) / n, t = a.t + f * (b.t - a.t);
      const double uv[2] = {a.uv[0] + f * (b.uv[0] - a.uv[0]), a.uv[1] + f * (b.uv[1] - a.uv[1])};
      if (!inDomain(uv) || !(gap(t, uv) <= m_tol)) return false;
    }
    return true;
  }

  // The derivative at an end may say nothing about the way from there. It is huge where the curve
  // was moved over a tiny span, and leads astray on a crease or where a profile stands still. Such
  // a one is replaced by the mean speed over the first or last hundredth.
  void tameSpeeds(Foot& a, Foot& b) const {
    const double h = b.t - a.t, way = std::hypot(b.uv[0] - a.uv[0], b.uv[1] - a.uv[1]);
    for (int side : {0, 1}) {
      Foot &end = side ? a : b, near{};
      double* d = end.d[side];
      const double step = (side ? 0.01 : -0.01) * h;
      if (std::hypot(d[0], d[1]) * h <= 20 * way && leadsOn(end, d, step)) continue;
      near.t = end.t + step;
      if (!follow(end, near)) continue;
      if (near.gap > 0.1 * m_tol) regain(end, near, 0.5 * near.gap);
      for (int c : {0, 1}) d[c] = (near.uv[c] - end.uv[c]) / step;
    }
  }

  // A right derivative may lead astray by more than a tenth, where the curve sets out slowly or
  // turns back. But then it does so by a quarter of that on half the way, and a wrong one by half.
  bool leadsOn(const Foot& foot, const double* d, double step) const {
    double C[3], P[3], uv[2];
    const auto astray = [&](double by) {
      nq_eval1_0(foot.t + by, m_data->crv, C);
      for (int c : {0, 1}) uv[c] = wrap(foot.uv[c] + by * d[c], c);
      nq_eval2_0(uv[0], uv[1], m_s, P);
      return nq_v_dist(P, C, 3) - foot.gap;
    };
    const double whole = astray(step);
    return whole <= 0.1 * nq_v_dist(C, foot.P, 3) || astray(0.5 * step) < 0.35 * whole;
  }

  // Where the feet come upon an edge they have a kink, and a span may swing over that edge however
  // short it is: that is avoided as long as may be, but no miss while within the tolerance.
  bool good(const Foot& a, const Foot& b, bool mayOverhang) const {
    const double h = b.t - a.t;
    for (double f : kInnerAt) {
      const double g = 1 - f, p0 = g * g * (1 + 2 * f), p1 = f * f * (1 + 2 * g);
      double uv[2];
      for (int c : {0, 1})
        uv[c] = p0 * a.uv[c] + p1 * b.uv[c] + h * f * g * (g * a.d[1][c] - f * b.d[0][c]);
      if (!mayOverhang && !inDomain(uv)) return false;
      const double out = mayOverhang ? overhang(uv) : 0;
      if (!(gap(a.t + f * h, uv) + out <= 0.6 * m_tol)) return false;
    }
    return true;
  }

  void add(const Foot& a, const Foot& b, int depth, std::vector<Foot>& out) {
    if (!good(a, b, false)) {
      Foot middle = a;
      middle.t = 0.5 * (a.t + b.t);
      // In one step half round a ring, which may be half a span, the search finds another branch or
      // stands still at the opposite point.
      const int steps = std::min(halvings(a.t, middle.t, 4), 4);
      if (depth > 0 && middle.t > a.t && middle.t < b.t && walk(a, middle, steps)) {
        add(a, middle, depth - 1, out);
        add(middle, b, depth - 1, out);
        return;
      }
      m_missed |= !good(a, b, true);
    }
    out.push_back(b);
  }

  nq_pullback* m_data;
  const nq_surface* m_s;
  double m_tol, m_domain[4], m_period[2];
  std::vector<Foot> m_feet;
  std::vector<Pole> m_poles;
  bool m_line = false, m_missed = false;
  mutable Tree m_tree;
  mutable std::optional<bool> m_hasCrease;  // found when first asked for
};

bool usable(const nq_pullback* data) {
  if (!data || !data->srf || !data->srf->first || data->srf->dim != 3) return false;
  double d[2];
  const int kind = nq_id_object(data->crv);
  return (kind == NQ_K_BS || kind == NQ_K_CRV) && nq_domain(data->crv, d) == 0;
}

bool hasDigits(const nq_ob* ob) {
  const nq_mmbox* box = nq_box(ob);
  return box && std::ranges::all_of(box->min, nqi::hasDigits) &&
         std::ranges::all_of(box->max, nqi::hasDigits);
}

bool inSpace(const nq_ob* c) {
  return (c->kind == NQ_K_BS ? static_cast<const nq_spline*>(c)->dim
                             : static_cast<const nq_curve*>(c)->first->dim) == 3;
}

}  // namespace

void rma_pullback_record_init(nq_pullback* data, const nq_surface* s) {
  data->srf = s;
  data->crv = nullptr;
  data->tol = NQ_tol_dist;
  data->refine = data->guess = nullptr;
}

int rma_pullback_guts(nq_pullback* data, double t0, const double* uv0, const double*, double t1,
                      const double* uv1, const double*, int depth, nq_spline** uv, int,
                      int* status) {
  if (!uv) return -1;
  *uv = nullptr;
  if (!usable(data) || !inSpace(data->crv) || !(t0 < t1)) return -1;
  if (!hasDigits(data->srf) || !hasDigits(data->crv)) return -1;
  PullBack work(data, data->tol > 0 ? data->tol : NQ_tol_dist);
  if (!work.run(t0, uv0, t1, uv1, std::clamp(depth, 0, 14))) return -1;
  *uv = work.spline();
  nq_set_form_bs(*uv);
  if (status && work.missed()) *status = 2;
  return 0;
}

int rma_pullback(const nq_ob* srf_or_face, const nq_ob* crv, double t0, const double* uv0,
                 const double* T0, double t1, const double* uv1, const double* T1, double tol,
                 int depth, nq_spline** uv) {
  const bool face = nq_id_object(srf_or_face) == NQ_K_FACE;
  if (!face && nq_id_object(srf_or_face) != NQ_K_SRF) {
    if (uv) *uv = nullptr;
    return -1;
  }
  nq_pullback data;
  rma_pullback_record_init(&data, face ? static_cast<const nq_face*>(srf_or_face)->srf
                                       : static_cast<const nq_surface*>(srf_or_face));
  data.crv = crv;
  if (tol > 0) data.tol = tol;
  return rma_pullback_guts(&data, t0, uv0, T0, t1, uv1, T1, depth, uv, 0, nullptr);
}

int rma_improve_bs(nq_spline* uv, int, int, int, double tol) {
  if (!uv || !uv->first || !(tol >= 0)) return -1;
  nqi::SplineArrays b = nqi::load(uv);
  if (nqi::removeKnots(b, tol) > 0) nqi::store(uv, b);
  return 0;
}

int cwm_pullback_P_and_T(nq_pullback* data, const double* P, const double* T, double, double, int,
                         int hint, double* uv, double* duv) {
  if (!data || !data->srf || !data->srf->first || data->srf->dim != 3 || !P || !uv) return -1;
  if (!std::isfinite(P[0] + P[1] + P[2])) return -1;
  Tree tree;
  const bool found =
      hint < 0 && std::isfinite(uv[0] + uv[1]) ? refine(data, P, uv) : closest(data, P, uv, tree);
  if (!found) return -1;
  double Su[3], Sv[3];
  nq_eval2_1(uv[0], uv[1], data->srf, nullptr, Su, Sv);
  if (!duv) return 0;
  duv[0] = duv[1] = 0;
  if (!T || nq_q_srf_at_pole(uv, data->srf) || !nqi::tangentStep(T, Su, Sv, duv)) return -3;
  return duv[0] == 0 && duv[1] == 0 ? -3 : 0;
}

int cwm_ensure_uv_on_proper_seam(nq_pullback* data, int atStart, double lo, double hi, double* uv) {
  if (!usable(data) || !inSpace(data->crv) || !uv) return -1;
  int on[2];
  nq_q_seam_P(data->srf, uv, &on[0], &on[1]);
  if (!on[0] && !on[1]) return 0;
  double C[3], inner[2], d[4];
  nq_eval1_0(atStart ? lo + 0.01 * (hi - lo) : hi - 0.01 * (hi - lo), data->crv, C);
  Tree tree;
  if (!closest(data, C, inner, tree)) return -1;
  nq_domain(data->srf, d);
  int seam[2];
  nq_q_seam_P(data->srf, inner, &seam[0], &seam[1]);
  for (int dir : {0, 1})
    if (on[dir] && !seam[dir])
      uv[dir] = inner[dir] - d[dir] < d[2 + dir] - inner[dir] ? d[dir] : d[2 + dir];
  return 0;
}
