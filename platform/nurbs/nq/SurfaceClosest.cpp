#include <algorithm>
#include <cmath>
#include <vector>

#include "nq/nq_curve.h"
#include "nq/nq_surface.h"
#include "nqInternal/records/Allocation.h"
#include "nqInternal/records/NetWalking.h"
#include "nqInternal/search/NearestPoint.h"
#include "nqInternal/search/PatchTree.h"
#include "nqInternal/splines/SurfacePartials.h"

// Closest points of surfaces. From a start: Newton on the squared distance with halved steps and
// active bounds, some four evaluations. Everywhere: best-first branch and bound over the patch
// tree, then over the Bernstein form of the squared distance, until a part is convex or too far
// away.

// ---- From a start

namespace {

class Descent {
 public:
  Descent(const nqi::Searched& s, const double* P) : m_s(s), m_wraps(s.wraps), m_P(P) {}

  bool run(int steps, double* uv, double* d2) {
    m_here = {{std::clamp(uv[0], low(0), high(0)), std::clamp(uv[1], low(1), high(1))}};
    evaluate(m_here);
    bool done = false;
    if (!std::isnan(m_here.d2)) {
      for (int i = 0; i < steps && !done; ++i) done = step() && !leaveNoisyPole();
      // The last step may have led there: then the next one would not move.
      const Place last = m_here;
      if (!done && !(done = step())) m_here = last;
    }
    uv[0] = m_here.x[0];
    uv[1] = m_here.x[1];
    *d2 = m_here.d2;
    return done;
  }

 private:
  // The points of a pole's row may zigzag by the tolerance, which makes the row that much longer.
  static constexpr double kNoisyPole = 20;

  struct Place {
    double x[2];
    double S[6][3] = {};  // S - P, Su, Sv, Suu, Suv, Svv
    double d2 = 0;
  };

  double low(int i) const { return m_s.lo[i]; }
  double high(int i) const { return m_s.hi[i]; }

  void evaluate(Place& p) const {
    m_s.evaluate(m_s.surface, p.x, p.S);
    nq_V_AmB(p.S[0], m_P, p.S[0], 3);
    p.d2 = nq_v_dot(p.S[0], p.S[0], 3);
  }

  // No step leads away from where a profile stands still, so the partial becomes that of a place
  // about as far from there as P is. True for a change.
  bool leaveStandstill(Place& p, int dir) const {
    const double* second = p.S[3 + 2 * dir];
    if (!nqi::standsStill(high(dir) - low(dir), second, p.S[1 + dir])) return false;
    return nqi::leaveStandstill(m_s.inward(m_s.surface, dir, p.x[dir]), second, p.S[1 + dir],
                                std::sqrt(2 * std::sqrt(p.d2) / nq_v_len(second, 3)));
  }

  // On an edge that is one point, the neighbouring tangents tell which way P lies: takes the free
  // parameter from them. False when the surface gets no nearer in any direction, or when the edge
  // isn't one point: a profile that repeats a point stands still there, too.
  bool turnAtPole(int free) {
    const int across = 1 - free, inward = m_here.x[across] == low(across) ? 1 : -1;
    double best = -1e300, at = m_here.x[free];
    const int n = 64;
    for (int i = 0; i <= n; ++i) {
      Place p = m_here;
      p.x[free] = low(free) + i * (high(free) - low(free)) / n;
      evaluate(p);
      if (nq_v_dist(p.S[0], m_here.S[0], 3) > kNoisyPole * NQ_tol_dist) return false;
      leaveStandstill(p, across);
      const double length = nq_v_len(p.S[1 + across], 3);
      const double along = nq_v_dot(p.S[0], p.S[1 + across], 3);
      const double towards = length > 0 ? -inward * along / length : 0;
      if (towards > best + 1e-12 * std::abs(best)) best = towards, at = p.x[free];
    }
    m_here.x[free] = at;
    evaluate(m_here);
    leaveStandstill(m_here, across);
    return best > 1e-12 * std::sqrt(m_here.d2);
  }

  // Away from the pole along the line on which the other parameter changes.
  void leavePole(int across) {
    const double* T = m_here.S[1 + across];
    double d = -nq_v_dot(m_here.S[0], T, 3) / nq_v_dot(T, T, 3);
    for (int half = 0; half < 30; ++half, d *= 0.5) {
      Place next = m_here;
      next.x[across] = std::clamp(next.x[across] + d, low(across), high(across));
      evaluate(next);
      if (!(next.d2 < m_here.d2)) continue;
      m_here = next;
      return;
    }
  }

  // A pole may be one point within the tolerance only, and far from the origin it is no more exact
  // than rounding. A search that ends there has followed that noise. True when it got nearer.
  bool leaveNoisyPole() {
    const Place was = m_here;
    for (int free : {0, 1}) {
      const int across = 1 - free;
      const double at = was.x[across];
      const double bound = at - low(across) < high(across) - at ? low(across) : high(across);
      const double noise = nq_v_len(was.S[1 + free], 3) * (high(free) - low(free)) +
                           nq_v_len(was.S[1 + across], 3) * std::abs(at - bound);
      if (noise > kNoisyPole * NQ_tol_dist || was.d2 <= noise * noise || m_turns++ > 3) continue;
      m_here.x[across] = bound;
      if (turnAtPole(free)) {
        leavePole(across);
        if (m_here.d2 < was.d2) return true;
      }
      m_here = was;
    }
    return false;
  }

  void derive(double* g, double (*H)[2], double (*G)[2]) const {
    const auto& S = m_here.S;
    for (int i : {0, 1}) {
      g[i] = nq_v_dot(S[0], S[1 + i], 3);
      for (int j : {0, 1}) {
        G[i][j] = nq_v_dot(S[1 + i], S[1 + j], 3);
        H[i][j] = G[i][j] + nq_v_dot(S[0], S[3 + i + j], 3);
      }
    }
  }

  // True when a minimum is reached.
  bool step() {
    Place& p = m_here;
    double g[2], H[2][2], G[2][2];
    derive(g, H, G);
    bool stands = false;
    for (int i : {0, 1}) stands |= leaveStandstill(p, i);
    if (stands) derive(g, H, G);
    for (int free : {0, 1}) {
      const int across = 1 - free;
      const double range[2] = {high(free) - low(free), high(across) - low(across)};
      if (p.x[across] != low(across) && p.x[across] != high(across)) continue;
      if (G[free][free] * range[0] * range[0] > 1e-20 * G[across][across] * range[1] * range[1])
        continue;
      if (m_turns++ > 3 || !turnAtPole(free)) return true;
      leavePole(across);
      return false;
    }

    bool held[2];
    for (int i : {0, 1})
      held[i] = !m_wraps[i] && ((p.x[i] == low(i) && g[i] > 0) || (p.x[i] == high(i) && g[i] < 0));
    // Where the distance does not curve upwards enough, drop the second derivatives: that step
    // still goes downhill.
    const double det = H[0][0] * H[1][1] - H[0][1] * H[0][1];
    const bool up[2] = {H[0][0] > 1e-7 * G[0][0], H[1][1] > 1e-7 * G[1][1]};
    if (held[0] || held[1]) {
      for (int i : {0, 1})
        if (!up[i]) H[i][i] = G[i][i];
    } else if (!up[0] || !up[1] || !(det > 1e-7 * H[0][0] * H[1][1])) {
      std::copy_n(&G[0][0], 4, &H[0][0]);
    }
    double d[2] = {};
    solve(g, H, held, d);
    if (!held[0] && !held[1])
      for (int i : {0, 1}) {  // a bound in the way: go there and solve the rest along it
        const double to = p.x[i] + d[i];
        if (m_wraps[i] || (to >= low(i) && to <= high(i))) continue;
        const int j = 1 - i;
        d[i] = std::clamp(to, low(i), high(i)) - p.x[i];
        d[j] = H[j][j] > 0 ? -(g[j] + H[0][1] * d[i]) / H[j][j] : 0;
        break;
      }
    if (std::isnan(d[0] + d[1])) return false;

    for (int half = 0; half < 30; ++half) {
      Place next;
      double moved = 0, change = 0;
      for (int i : {0, 1}) {
        // A step never leads around more than half of a closed surface.
        const double range = high(i) - low(i);
        double& x = next.x[i] = p.x[i] + std::clamp(d[i], -0.5 * range, 0.5 * range);
        const double by = std::abs(x - p.x[i]);
        if (m_wraps[i] && x < low(i)) x += range;
        if (m_wraps[i] && x > high(i)) x -= range;
        x = std::clamp(x, low(i), high(i));
        moved = std::max(moved, std::min(by, m_wraps[i] ? by : std::abs(x - p.x[i])));
        change += std::abs(d[i]) * std::sqrt(G[i][i]);
      }
      evaluate(next);
      const bool isIdle = stands && next.d2 == p.d2;  // to and fro about the standstill
      const bool end = moved <= 0.1 * NQ_tol_knot || change <= 0.01 * NQ_tol_dist || isIdle;
      const bool nearer = next.d2 <= p.d2;
      if (nearer) p = next;
      if (end) return settled();
      if (nearer && half > 1) settled();
      if (nearer) return false;
      d[0] *= 0.5, d[1] *= 0.5;
    }
    return settled();
  }

  // At a crease, steps in both parameters lead over it and get no nearer. Since creases are lines
  // of constant parameters, the way along one is open. False when that got nearer.
  bool settled() {
    bool still = true;
    for (int i : {0, 1}) {
      Place& p = m_here;
      const double* T = p.S[1 + i];
      const double g = nq_v_dot(p.S[0], T, 3), G = nq_v_dot(T, T, 3);
      if (!(g * g > 1e-12 * G * p.d2) || p.d2 <= 1e-6 * NQ_tol_dist2) continue;  // perpendicular
      const double H = G + nq_v_dot(p.S[0], p.S[3 + 2 * i], 3);
      double d = -g / (H > 0.1 * G ? H : G);
      for (; std::abs(d) * std::sqrt(G) > 0.01 * NQ_tol_dist; d *= 0.5) {
        Place next = p;
        next.x[i] = std::clamp(p.x[i] + d, low(i), high(i));
        evaluate(next);
        if (!(next.d2 < p.d2 * (1 - 1e-14))) continue;
        p = next;
        still = false;
        break;
      }
    }
    return still;
  }

  static void solve(const double* g, const double (*H)[2], const bool* held, double* d) {
    if (held[0] && held[1]) return;
    for (int i : {0, 1})
      if (held[i]) {
        d[1 - i] = H[1 - i][1 - i] > 0 ? -g[1 - i] / H[1 - i][1 - i] : 0;
        return;
      }
    const double det = H[0][0] * H[1][1] - H[0][1] * H[1][0];
    if (det > 1e-14 * H[0][0] * H[1][1]) {
      d[0] = (-g[0] * H[1][1] + g[1] * H[0][1]) / det;
      d[1] = (-g[1] * H[0][0] + g[0] * H[1][0]) / det;
    } else {  // parallel or missing partials: along the longer one
      const int i = H[0][0] >= H[1][1] ? 0 : 1;
      if (H[i][i] > 0) d[i] = -g[i] / H[i][i];
    }
  }

  const nqi::Searched& m_s;
  const bool* m_wraps;
  const double* m_P;
  int m_turns = 0;
  Place m_here;
};

}  // namespace

bool nqi::searchNear(const Searched& s, const double* P, int steps, double* uv, double* d2) {
  return Descent(s, P).run(steps, uv, d2);
}
bool nqi::searchNear(const nq_surface* s, const double* P, int steps, double* uv, double* d2) {
  const auto evaluate = [](const void* surface, const double* x, double(*S)[3]) {
    nq_eval2_2(x[0], x[1], static_cast<const nq_surface*>(surface), S[0], S[1], S[2], S[3], S[4],
               S[5]);
  };
  const auto inward = [](const void* surface, int dir, double x) {
    return nqi::inward(static_cast<const nq_surface*>(surface), dir, x);
  };
  const Searched searched{{*s->first->ku, *s->first->kv},
                          {*s->end->ku, *s->end->kv},
                          {s->formu > 0, s->formv > 0},
                          evaluate,
                          inward,
                          s};
  return searchNear(searched, P, steps, uv, d2);
}

// ---- Everywhere

namespace {

using nqi::PatchTree;

// The squared distance over a part of a patch in Bernstein form: numerator, then the denominator of
// a rational one. Its coefficients bound it from below, ever closer as parts are halved.
struct Part {
  double lo[2], hi[2];
  double bound;
  int node;  // in the tree, or -1: `values` begin at `at`
  size_t at;
};

class Search {
  static constexpr int kMostDegree = 10;  // of surfaces that get the quick test

 public:
  Search(const PatchTree& tree, const nq_surface* s, const double* P, double* uv, double* d2)
      : m_tree(tree), m_s(s), m_P(P), m_uv(uv), m_best(*d2), m_d2(d2) {
    m_found = m_best < HUGE_VAL;
    m_n[0] = 2 * tree.degree(0), m_n[1] = 2 * tree.degree(1);
    m_size = (m_n[0] + 1) * (m_n[1] + 1);
    constexpr int kUsualParts = 32;
    m_heap.reserve(kUsualParts);
    m_values.reserve(kUsualParts * (tree.rational() ? 2 : 1) * m_size);
  }

  bool run() {
    push(0);
    while (!m_heap.empty()) {
      std::ranges::pop_heap(m_heap, later);
      const Part part = m_heap.back();
      m_heap.pop_back();
      if (!worthwhile(part.bound)) break;
      if (part.node < 0) {
        halve(part);
      } else if (const PatchTree::Node& node = m_tree[part.node]; node.points < 0) {
        push(node.child);
        push(node.child + 1);
      } else {
        open(node);
      }
    }
    return m_found;
  }

 private:
  static bool later(const Part& a, const Part& b) {
    if (a.bound != b.bound) return a.bound > b.bound;
    return a.lo[0] != b.lo[0] ? a.lo[0] > b.lo[0] : a.lo[1] > b.lo[1];
  }
  bool worthwhile(double bound) const {
    return bound < m_best * (1 - m_leastGain) && m_best > 1e-8 * NQ_tol_dist2;
  }

  void push(int node) {
    const PatchTree::Node& n = m_tree[node];
    const double bound = nqi::distance2(n.box, m_P);
    if (!worthwhile(bound)) return;
    m_heap.push_back({{n.lo[0], n.lo[1]}, {n.hi[0], n.hi[1]}, bound, node, 0});
    std::ranges::push_heap(m_heap, later);
  }

  void open(const PatchTree::Node& node) {
    Part part{{node.lo[0], node.lo[1]}, {node.hi[0], node.hi[1]}, 0, -1, m_values.size()};
    m_values.resize(m_values.size() + (m_tree.rational() ? 2 : 1) * m_size);
    square(m_tree.points(node), &m_values[part.at]);
    examine(part, true);
  }

  // Products of Bernstein polynomials: with the points scaled by binomials they are convolutions.
  void square(const double* Q, double* out) {
    const int wu = m_tree.degree(0) + 1, wv = m_tree.degree(1) + 1;
    m_net.resize(4 * wu * wv);
    double bu = 1;
    for (int i = 0; i < wu; bu = bu * (wu - 1 - i) / (i + 1), ++i) {
      double f = bu;
      for (int j = 0; j < wv; f = f * (wv - 1 - j) / (j + 1), ++j, Q += 4) {
        double* A = &m_net[4 * (i * wv + j)];
        for (int c = 0; c < 3; ++c) A[c] = f * (Q[c] - Q[3] * m_P[c]);
        A[3] = f * Q[3];
      }
    }
    const int across = m_n[1] + 1;
    double* W = m_tree.rational() ? out + m_size : nullptr;
    for (int i = 0; i < wu; ++i)
      for (int k = i; k < wu; ++k)
        for (int j = 0; j < wv; ++j)
          for (int l = 0; l < wv; ++l) {
            const double *A = &m_net[4 * (i * wv + j)], *B = &m_net[4 * (k * wv + l)];
            const double f = i == k ? 1 : 2;
            out[(i + k) * across + j + l] += f * (A[0] * B[0] + A[1] * B[1] + A[2] * B[2]);
            if (W) W[(i + k) * across + j + l] += f * A[3] * B[3];
          }
    bu = 1;
    for (int i = 0; i <= m_n[0]; bu = bu * (m_n[0] - i) / (i + 1), ++i) {
      double f = bu;
      for (int j = 0; j < across; f = f * (m_n[1] - j) / (j + 1), ++j) {
        out[i * across + j] /= f;
        if (W) W[i * across + j] /= f;
      }
    }
  }

  double weight(const Part& part, int k) const {
    return m_tree.rational() ? m_values[part.at + m_size + k] : 1;
  }

  // Looks for a better point in the part and keeps the part when there may be one left.
  void examine(Part part, bool first) {
    int lowest = 0;
    part.bound = HUGE_VAL;
    for (int k = 0; k < m_size; ++k) {
      const double d2 = m_values[part.at + k] / weight(part, k);
      if (d2 < part.bound) part.bound = d2, lowest = k;
    }
    if (!worthwhile(part.bound)) return;
    const bool holdsBest = m_found && contains(part, m_uv);
    const bool hasNearerCorner = corner(part) < m_best * (1 - 1e-9);
    const bool isNewValley = !hasNearerCorner && !holdsBest && convex(part);
    // Equal minima are for offer() to choose from.
    if (isNewValley && leastIn(part) > 1e-11 * m_best) return;
    if (hasNearerCorner || isNewValley || (first && !holdsBest)) {
      const int across = m_n[1] + 1;
      const double f[2] = {double(lowest / across) / m_n[0], double(lowest % across) / m_n[1]};
      double uv[2], d2;
      for (int i : {0, 1}) uv[i] = part.lo[i] + f[i] * (part.hi[i] - part.lo[i]);
      nqi::searchNear(m_s, m_P, 50, uv, &d2);
      offer(uv, d2);
      if (!worthwhile(part.bound)) return;
    }
    // No other minimum beside the best point itself. That may lie on a crease, from which the part
    // goes on downhill.
    if (m_found && contains(part, m_uv) && convex(part) &&
        leastIn(part) > -1e-10 * m_best - 1e-3 * NQ_tol_dist2)
      return;
    if (part.hi[0] - part.lo[0] <= NQ_tol_knot || part.hi[1] - part.lo[1] <= NQ_tol_knot) return;
    m_heap.push_back(part);
    std::ranges::push_heap(m_heap, later);
  }

  void offer(const double* uv, double d2) {
    const double slack = m_found ? 1e-12 * m_best : 0;
    if (!(d2 < m_best - slack) && !(m_found && d2 <= m_best + slack &&
                                    (uv[0] < m_uv[0] || (uv[0] == m_uv[0] && uv[1] < m_uv[1]))))
      return;
    m_found = true;
    *m_d2 = m_best = d2;
    m_uv[0] = uv[0], m_uv[1] = uv[1];
  }

  static bool contains(const Part& part, const double* uv) {
    return uv[0] >= part.lo[0] && uv[0] <= part.hi[0] && uv[1] >= part.lo[1] && uv[1] <= part.hi[1];
  }

  // The distance at the nearest corner, where coefficients are values.
  double corner(const Part& part) const {
    double best = HUGE_VAL;
    for (int i : {0, m_n[0]})
      for (int j : {0, m_n[1]}) {
        const int k = i * (m_n[1] + 1) + j;
        best = std::min(best, m_values[part.at + k] / weight(part, k));
      }
    return best;
  }

  // True when the distance (less the best one, times the denominator) has one minimum in the part
  // for certain. Leaves its coefficients and the least curvatures for leastIn.
  bool convex(const Part& part) {
    if (!std::isfinite(m_best)) return false;
    const int across = m_n[1] + 1;
    m_f.resize(m_size);
    double* const f = m_f.data();
    for (int k = 0; k < m_size; ++k) f[k] = m_values[part.at + k] - m_best * weight(part, k);
    double uu = HUGE_VAL, vv = HUGE_VAL, uv = 0;
    for (int k = 2 * across; k < m_size; ++k)
      uu = std::min(uu, f[k] - 2 * f[k - across] + f[k - 2 * across]);
    if (!(uu > 0)) return false;
    for (const double* row = f; row < f + m_size; row += across)
      for (int j = 2; j < across; ++j) vv = std::min(vv, row[j] - 2 * row[j - 1] + row[j - 2]);
    if (!(vv > 0)) return false;
    for (const double* row = f + across; row < f + m_size; row += across)
      for (int j = 1; j < across; ++j)
        uv = std::max(uv, std::abs(row[j] - row[j - across] - row[j - 1] + row[j - across - 1]));
    uu *= m_n[0] * (m_n[0] - 1), vv *= m_n[1] * (m_n[1] - 1), uv *= m_n[0] * m_n[1];
    // What the mixed derivative can take away from each.
    const double rest = 1 - uv / std::sqrt(uu * vv);
    m_curvature[0] = rest * uu, m_curvature[1] = rest * vv;
    return rest > 0;
  }

  // How much the squared distance exceeds the best one at least, in a part that convex() has just
  // found to be so: by the parabola that touches the function at the point next to the best one and
  // bends no more than it does.
  double leastIn(const Part& part) const {
    double at[2], B[2][2 * kMostDegree + 1], D[2][2 * kMostDegree + 1];
    for (int i : {0, 1}) {
      if (m_n[i] > 2 * kMostDegree) return 0;
      at[i] = std::clamp((m_uv[i] - part.lo[i]) / (part.hi[i] - part.lo[i]), 0.0, 1.0);
      bernstein(m_n[i], at[i], B[i], D[i]);
    }
    double value = 0, slope[2] = {};
    for (int i = 0, k = 0; i <= m_n[0]; ++i)
      for (int j = 0; j <= m_n[1]; ++j, ++k) {
        value += m_f[k] * B[0][i] * B[1][j];
        slope[0] += m_f[k] * D[0][i] * B[1][j];
        slope[1] += m_f[k] * B[0][i] * D[1][j];
      }
    // There it is 0 by definition, and the sum is the rounding of far larger squares.
    if (contains(part, m_uv)) value = 0;
    for (int i : {0, 1}) {
      const double d = std::clamp(-slope[i] / m_curvature[i], -at[i], 1 - at[i]);
      value += d * (slope[i] + 0.5 * m_curvature[i] * d);
    }
    return value / weight(part, 0);
  }

  // The polynomials of degree n at t, and their derivatives.
  static void bernstein(int n, double t, double* B, double* D) {
    B[0] = 1;
    for (int r = 1; r <= n; ++r) {
      if (r == n)
        for (int i = 0; i <= n; ++i) D[i] = n * ((i > 0 ? B[i - 1] : 0) - (i < n ? B[i] : 0));
      B[r] = t * B[r - 1];
      for (int i = r - 1; i > 0; --i) B[i] = (1 - t) * B[i] + t * B[i - 1];
      B[0] *= 1 - t;
    }
  }

  void halve(const Part& part) {
    // A few are the rule. A valley of equal distances takes ever more, as on a surface that is a
    // mere line: the gain that counts grows with them.
    constexpr int kUsual = 128, kUntilTwice = 32;
    if (++m_halved > kUsual) m_leastGain *= std::exp2(1.0 / kUntilTwice);
    // Across the direction in which the distance changes most.
    const int across = m_n[1] + 1;
    double change[2] = {};
    for (int i = 0; i <= m_n[0]; ++i)
      for (int j = 0; j <= m_n[1]; ++j) {
        const double* x = &m_values[part.at + i * across + j];
        if (i) change[0] = std::max(change[0], std::abs(x[0] - x[-across]) * m_n[0]);
        if (j) change[1] = std::max(change[1], std::abs(x[0] - x[-1]) * m_n[1]);
      }
    const int dir = change[0] >= change[1] ? 0 : 1;

    const int tables = m_tree.rational() ? 2 : 1;
    Part left = part, right = part;
    left.at = m_values.size();
    m_values.resize(m_values.size() + tables * m_size);
    const int m = m_n[dir], step = dir == 0 ? across : 1;
    for (int table = 0; table < tables; ++table)
      for (int line = 0; line <= m_n[1 - dir]; ++line) {
        const size_t offset = table * m_size + line * (dir == 0 ? 1 : across);
        double *L = &m_values[left.at + offset], *R = &m_values[right.at + offset];
        L[0] = R[0];
        for (int r = 1; r <= m; ++r) {
          for (int k = 0; k <= m - r; ++k) R[k * step] = 0.5 * (R[k * step] + R[(k + 1) * step]);
          L[r * step] = R[0];
        }
      }
    left.hi[dir] = right.lo[dir] = 0.5 * (part.lo[dir] + part.hi[dir]);
    examine(left, false);
    examine(right, false);
  }

  const PatchTree& m_tree;
  const nq_surface* m_s;
  const double* m_P;
  double* m_uv;
  double m_best, m_leastGain = 1e-10;  // a share of the best
  int m_halved = 0;
  double* m_d2;
  int m_n[2], m_size;
  bool m_found;
  std::vector<Part> m_heap;
  std::vector<double> m_values, m_net;
  std::vector<double> m_f;  // see convex()
  double m_curvature[2] = {};
};

}  // namespace

bool nqi::closestPoint(const PatchTree& tree, const nq_surface* s, const double* P, double* uv,
                       double* d2) {
  if (tree.empty() || std::isnan(P[0] + P[1] + P[2])) return false;
  if (!Search(tree, s, P, uv, d2).run()) return false;
  // Of the two sides of a seam the smaller parameter counts.
  double d[4];
  nq_domain(s, d);
  for (int i : {0, 1})
    if ((i ? s->formv : s->formu) > 0 && uv[i] >= d[2 + i] - NQ_tol_knot) uv[i] = d[i];
  return true;
}

int rma_clspt_srf(const nq_surface* s, const double* P, int opt, double* uv) {
  if (!s || !s->first || !s->end || s->dim != 3 || !P || !uv) return -1;
  double d2 = HUGE_VAL;
  if (opt > 0) return nqi::searchNear(s, P, opt, uv, &d2) ? 0 : -1;
  return nqi::closestPoint(nqi::PatchTree(s), s, P, uv, &d2) ? 0 : -1;
}
