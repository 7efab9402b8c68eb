#include "nqInternal/intersection/CurveSurface.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <memory>

#include "krNQ/Owned.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"
#include "nqInternal/search/NearestPoint.h"
#include "nqInternal/splines/BezierArc.h"

// Arcs of the curve and patches of the surface are halved as long as they may meet and until both
// turn little. From then on the height of the curve above the surface is a function of t, of which
// also the slope is known: its sign changes are crossings, its extremes near zero are touches. So
// a tangential touch is found as exactly as a crossing. Each such pair costs three local searches,
// a hit some ten more, and a stretch along the surface about a hundred.

namespace nqi {
namespace {

struct Stroke {
  BezierArc arc;
  int depth = 0;
  double reach = 0, length = 0, axis[3] = {}, angle = 0;
  bool even;  // all weights alike: then the parameter runs along the chord, up to `reach`
  std::unique_ptr<Stroke> half[2];

  explicit Stroke(BezierArc from, int depth) : arc(std::move(from)), depth(depth) {
    reach = flatness(arc);
    length = chord(arc) + reach;
    angle = tangentCone(arc, axis);
    even = std::ranges::all_of(arc.w, [this](double w) { return w == arc.w[0]; });
  }
  void split() {
    if (half[0]) return;
    BezierArc left, right;
    halve(arc, left, right);
    half[0] = std::make_unique<Stroke>(std::move(left), depth + 1);
    half[1] = std::make_unique<Stroke>(std::move(right), depth + 1);
  }
};

// Cuts what is left of a way from a to b to where it passes from low to high. False when nothing
// is left.
bool cut(double a, double b, double low, double high, double& from, double& to) {
  if (a == b) return a >= low && a <= high;
  const double x = (low - a) / (b - a), y = (high - a) / (b - a);
  from = std::max(from, std::min(x, y));
  to = std::min(to, std::max(x, y));
  return from <= to;
}

// The part of an arc, from 0 to 1, that comes nearer than r to the box; more than that, since the
// chord stands for the arc. False when none does.
bool clip(const Stroke& stroke, const nq_mmbox& box, double r, double& from, double& to) {
  const double *A = stroke.arc.point(0), *B = stroke.arc.point(stroke.arc.deg());
  r += stroke.reach;
  from = 0, to = 1;
  for (int c = 0; c < 3; ++c)
    if (!cut(A[c], B[c], box.min[c] - r, box.max[c] + r, from, to)) return false;
  return true;
}

// True when the lines of a patch turn by more than about a right angle, as in a ring or a screw's
// flank. However flat it is, a point may then have several feet on it.
bool winds(const PatchTree& tree, const PatchTree::Node& node, double eps) {
  constexpr double kLeastCosine = 0.7;  // between a leg of the net and the chord of its line
  const int width = tree.degree(1) + 1;
  for (int dir : {0, 1})
    for (int line : {0, tree.degree(1 - dir)}) {
      const auto pointAt = [&](int i, double* P) {
        const double* Q = tree.points(node) + 4 * (dir ? line * width + i : i * width + line);
        nq_V_aA(1 / Q[3], Q, P, 3);
      };
      double A[3], B[3], chord[3], leg[3];
      pointAt(0, A);
      pointAt(tree.degree(dir), B);
      nq_V_AmB(B, A, chord, 3);
      for (int i = 1; i <= tree.degree(dir); ++i, nq_V_copy(B, A, 3)) {
        pointAt(i, B);
        nq_V_AmB(B, A, leg, 3);
        const double length = nq_v_len(leg, 3);
        if (length > eps && nq_v_dot(leg, chord, 3) <= kLeastCosine * length * nq_v_len(chord, 3))
          return true;
      }
    }
  return false;
}

// The surface below (or above) a point of the curve.
struct Foot {
  double t, uv[2];
  double height, slope;  // along the normal; by t
  double aside;          // how far the point lies beyond the surface's edge
  double speed;          // of the curve
  double leaving;        // the slope of `aside`
  double normal[3];      // of the surface
  Crossing crossing() const { return {t, {uv[0], uv[1]}, gap()}; }
  double gap() const {
    const double d = std::hypot(height, aside);  // below this it is what the search leaves
    return d > 1e-4 * NQ_tol_dist ? d : 0;
  }
  bool within(double eps) const { return std::abs(height) <= eps && aside <= eps; }
};

const Foot& nearer(const Foot& a, const Foot& b) {
  return std::abs(a.height) < std::abs(b.height) ? a : b;
}

class Meeting {
 public:
  Meeting(const nq_ob* c, const nq_surface* s, PatchTree& tree, double eps, bool ray, double offset)
      : m_c(c), m_s(s), m_tree(tree), m_eps(eps), m_ray(ray), m_offset(offset) {
    nq_domain(c, m_d);
    const nq_mmbox& box = tree[0].box;
    m_eps = std::min(eps, nq_v_dist(box.min, box.max, 3));
    m_rounding = 1e-7 * m_eps + 1e-15 * (nq_v_len(box.min, 3) + nq_v_len(box.max, 3));
  }

  Crossings run() {
    std::vector<BezierArc> arcs = arcsOf(m_c);
    // Far more than curves take as a rule: only to end on input that makes no sense.
    m_pairs = 100000 + 1000 * int(arcs.size());
    m_looks = 20000 + 100 * int(arcs.size());
    for (BezierArc& arc : arcs) {
      Stroke stroke(std::move(arc), 0);
      pair(stroke, 0);
    }
    Crossings all;
    m_arc = nullptr;
    std::ranges::sort(m_hits, {}, &Crossing::t);
    mergeTouches();
    for (Stretch& grazed : m_grazed)
      if (!hitIn(grazed.front().t, grazed.back().t)) m_along.push_back(std::move(grazed));
    for (const Crossing& hit : m_hits)
      if (!stretchAt(hit.t)) all.single.push_back(hit);
    all.along = std::move(m_along);
    std::ranges::sort(all.along, {}, [](const Stretch& s) { return s.front().t; });
    return all;
  }

 private:
  // Halvings after which parameters have no digits left to tell the halves apart.
  static constexpr int kPatchDepth = 40, kArcDepth = 48;
  // A curve that rises more steeply (2 degrees) crosses, also a surface so small that it never gets
  // farther than eps from it.
  static constexpr double kSteep = 0.03;
  // Heights below this share of eps are what rounding and the searches leave.
  static constexpr double kNoise = 1e-3;
  static constexpr int kSamples = 20;  // that tell the shape of a stretch

  // Where a curve clings to the surface, as at a touch of higher order, the sign of its height is
  // noise: hits between which it does not part from the surface are one, in their middle.
  void mergeTouches() {
    std::vector<Crossing> kept;
    for (size_t i = 0, j; i < m_hits.size(); i = j) {
      Crossing hit = m_hits[i];
      for (j = i + 1; j < m_hits.size(); ++j) {
        const Foot foot = footAt(0.5 * (m_hits[j - 1].t + m_hits[j].t), hit.uv);
        if (!(std::abs(foot.height) <= 1e-6 * m_eps && foot.aside <= m_eps)) break;
      }
      if (j > i + 1) {
        const Foot middle = footAt(0.5 * (hit.t + m_hits[j - 1].t), hit.uv);
        hit = middle.crossing();
      }
      kept.push_back(hit);
    }
    m_hits = std::move(kept);
  }

  // The part of an arc that passes the patch's own box, a thin one along its mean normal. That of
  // the axes holds much more of a slanting patch, where other parts of the surface may be nearer.
  // With room, so that an extreme at the rim of the patch lies inside. False when there is none.
  bool clipToPatch(const Stroke& stroke, const PatchTree::Node& node, double size, double& from,
                   double& to) const {
    const double *A = stroke.arc.point(0), *B = stroke.arc.point(stroke.arc.deg());
    double axes[3][3], low, high;
    nq_V_copy(node.axis, axes[0], 3);
    nq_V_basis_3d(axes[0], axes[1], axes[2]);
    from = 0, to = 1;
    for (const double* axis : axes) {
      m_tree.reach(node, axis, low, high);
      const double r = (axis == axes[0] ? 0.01 : 0.1) * size + m_eps + stroke.reach;
      if (!cut(nq_v_dot(A, axis, 3), nq_v_dot(B, axis, 3), low - r, high + r, from, to))
        return false;
    }
    return true;
  }

  void pair(Stroke& stroke, int i) {
    double from, to;
    if (!clip(stroke, m_tree[i].box, m_eps, from, to) || --m_pairs < 0) return;
    if (inStretch(stroke.arc.a, stroke.arc.b)) return;
    const auto patches = [&] {
      const int child = m_tree.children(i);
      pair(stroke, child);
      pair(stroke, child + 1);
    };
    const auto arcs = [&] {
      stroke.split();
      pair(*stroke.half[0], i);
      pair(*stroke.half[1], i);
    };
    if (m_tree[i].points < 0) return patches();
    const PatchTree::Node& node = m_tree.normals(i);
    const double size = nq_v_dist(node.box.min, node.box.max, 3);
    // At a fold the normals never agree, but what is smaller than eps has no details that count.
    const bool arcMay = stroke.depth < kArcDepth,
               patchMay = node.depth < kPatchDepth && size > m_eps;
    // The chord stands for the arc when that is finer than a tenth of the patch.
    if ((stroke.even ? stroke.reach : stroke.length) > 0.1 * size + m_eps && arcMay) return arcs();
    // Below half a radian together, the height has one extreme at most as a rule.
    if (stroke.angle + node.angle > 0.5 && std::max(stroke.length, size) > m_eps) {
      if (patchMay && (node.angle >= stroke.angle || !arcMay)) return patches();
      if (arcMay) return arcs();
    }
    if (patchMay && winds(m_tree, node, m_eps)) return patches();
    if (!stroke.even)
      from = 0, to = 1;
    else if (!clipToPatch(stroke, node, size, from, to))
      return;
    const double a = stroke.arc.a, b = stroke.arc.b;
    m_arc = &stroke.arc;
    look(from > 0 ? a + from * (b - a) : a, to < 1 ? a + to * (b - a) : b, node);
  }

  // Evaluates the arc at hand where that will do: a long curve takes a while to find its spans.
  void pointAt(double t, int side, double* C, double* T) const {
    if (m_arc && t >= m_arc->a && t <= m_arc->b)
      evaluate(*m_arc, t, C, T);
    else
      nq_eval1_n(t, m_c, side, 1, C, &T);
  }

  Foot footAt(double t, const double* start, int side = 1) const {
    Foot foot{t, {start[0], start[1]}, 0, 0, 0, 0, 0, {}};
    double C[3], T[3], P[3], *N = foot.normal, d2;
    pointAt(t, side, C, T);
    searchNear(m_s, C, 40, foot.uv, &d2);
    nq_eval2_0normal(foot.uv[0], foot.uv[1], m_s, 1, P, N);
    nq_V_AmB(C, P, P, 3);
    foot.height = nq_v_dot(P, N, 3);
    nq_V_peq(-foot.height, N, P, 3);
    foot.aside = nq_v_len(P, 3);
    foot.leaving = foot.aside > 0 ? nq_v_dot(T, P, 3) / foot.aside : 0;
    foot.height -= m_offset;
    foot.slope = nq_v_dot(T, N, 3);
    foot.speed = nq_v_len(T, 3);
    return foot;
  }

  // The part of the patch that seems to lie below the middle of the arc.
  void startOn(const PatchTree::Node& node, double t, double* uv) const {
    double C[3], P[3], Su[3], Sv[3], d[2];
    for (int i : {0, 1}) uv[i] = 0.5 * (node.lo[i] + node.hi[i]);
    pointAt(t, 1, C, P);
    nq_eval2_1(uv[0], uv[1], m_s, P, Su, Sv);
    nq_V_AmB(C, P, C, 3);
    tangentStep(C, Su, Sv, d);
    for (int i : {0, 1}) uv[i] = std::clamp(uv[i] + d[i], node.lo[i], node.hi[i]);
  }

  // Whether the foot may lie on the patch or beside it, as its normal tells.
  static bool isBeside(const PatchTree::Node& node, const Foot& foot) {
    constexpr double kMostTurn = 0.5;
    return nq_v_dot(foot.normal, node.axis, 3) >= std::cos(std::min(node.angle + kMostTurn, M_PI));
  }

  // The foot at t if the patch still has the nearest one there. Where another sheet gets nearer on
  // the way from the middle, as that on which a ray begins, the last foot before it does.
  Foot lastBeside(const PatchTree::Node& node, const Foot& middle, double t, int side) const {
    const Foot end = footAt(t, middle.uv, side);
    if (isBeside(node, end) || !isBeside(node, middle)) return end;
    constexpr int kHalvings = 10;
    Foot in = middle, out = end;
    for (int i = 0; i < kHalvings; ++i) {
      const Foot next = footAt(0.5 * (in.t + out.t), in.uv);
      (isBeside(node, next) ? in : out) = next;
    }
    // The search may only have strayed on the long way from the middle.
    if (const Foot again = footAt(t, in.uv, side); isBeside(node, again)) return again;
    // Through a pole the normal changes at once, but the curve is on the surface there.
    const double way = std::abs(out.t - in.t) * in.speed;
    return std::max(in.gap(), out.gap()) <= way + m_eps ? end : in;
  }

  // The curve from a to b against one patch, above which it turns little.
  void look(double a, double b, const PatchTree::Node& node) {
    if (inStretch(a, b) || --m_looks < 0) return;
    double start[2];
    const double t = 0.5 * (a + b);
    startOn(node, t, start);
    const Foot middle = footAt(t, start);
    const Foot from = lastBeside(node, middle, a, 1), to = lastBeside(node, middle, b, -1);
    for (const Foot* foot : {&middle, &from, &to}) {
      const Stretch* along = foot->within(m_eps) ? follow(*foot) : nullptr;
      if (!along) continue;
      const Crossing &first = along->front(), &last = along->back();
      if (from.t < first.t) between(from, footAt(first.t, first.uv));
      if (to.t > last.t) between(footAt(last.t, last.uv), to);
      return;
    }
    between(from, middle);
    between(middle, to);
    if (m_ray) return;
    if (from.t == m_d[0] && from.within(m_eps)) add(from);
    if (to.t == m_d[1] && to.within(m_eps)) add(to);
  }

  // A Newton step to the surface's edge from the end that lies farther beyond it, else the middle.
  Foot towardsRim(const Foot& a, const Foot& b) const {
    const Foot &out = a.aside > b.aside ? a : b, &in = a.aside > b.aside ? b : a;
    const double t = out.t - out.aside / out.leaving;
    return footAt(t > a.t && t < b.t ? t : 0.5 * (a.t + b.t), in.uv);
  }

  // True when the cubic with the heights and slopes of both ends may turn twice and reach the
  // surface on the way, as its control points tell.
  bool wavers(const Foot& a, const Foot& b) const {
    const double third = (b.t - a.t) / 3;
    const double first = a.height + third * a.slope, second = b.height - third * b.slope;
    const auto [low, high] = std::minmax({a.height, first, second, b.height});
    return a.slope * b.slope > 0 && (second - first) * a.slope < 0 && low < m_eps &&
           high > -m_eps && high - low > kNoise * m_eps;
  }

  // Crossings and touches of a stretch, cut so that the slope changes its sign at most once.
  void between(const Foot& a, const Foot& b, int cuts = 4) {
    if (std::isnan(a.height + b.height)) return;
    // Beyond the surface's edge the height is that above a tangent plane which turns with the foot:
    // it may change its sign there and so hide a crossing. A cut at the edge parts the two.
    const double length = (b.t - a.t) * std::max(a.speed, b.speed);
    const bool beyond = std::max(a.aside, b.aside) > m_eps;
    if (cuts > 0 && (beyond ? a.gap() + b.gap() < length + 2 * m_eps : wavers(a, b))) {
      const Foot middle = beyond ? towardsRim(a, b) : footAt(0.5 * (a.t + b.t), nearer(a, b).uv);
      between(a, middle, cuts - 1);
      between(middle, b, cuts - 1);
    } else {
      uncut(a, b);
    }
    if (glidesOff(a, b) && !hitIn(a.t, b.t)) touchRim(a, b);
    if (glidesOff(b, a) && !hitIn(a.t, b.t)) touchRim(b, a);
  }

  bool hitIn(double from, double to) const {
    return std::ranges::any_of(m_hits, [&](const Crossing& x) { return x.t >= from && x.t <= to; });
  }

  // Where an arc was halved right on the surface, rounding may hide the change of sign from both.
  bool isOn(const Foot& foot) const { return std::abs(foot.height) <= m_rounding; }

  void uncut(const Foot& a, const Foot& b) {
    if (isOn(a)) add(a);
    if (isOn(b)) add(b);
    if (a.height * b.height < 0) return cross(a, b);
    if (!(a.height * a.slope < 0 && b.height * b.slope > 0)) return;
    const double fall = 2 * std::max(std::abs(a.slope), std::abs(b.slope)) * (b.t - a.t);
    if (std::min(std::abs(a.height), std::abs(b.height)) > fall + m_eps) return;
    // The lowest point: where the slope passes zero.
    Foot low = a, high = b, best = nearer(a, b);
    for (int i = 0; i < 60 && high.t - low.t > 1e-15 * std::abs(high.t); ++i) {
      double f = i % 3 == 2 ? 0.5 : low.slope / (low.slope - high.slope);
      f = std::clamp(f, 0.001, 0.999);
      const Foot next = footAt(low.t + f * (high.t - low.t), nearer(low, high).uv);
      if (next.height * a.height <= 0) {
        cross(a, next);
        cross(next, b);
        return;
      }
      if (std::abs(next.height) < std::abs(best.height)) best = next;
      if (std::abs(next.slope) * (b.t - a.t) < 1e-9 * m_eps) break;
      (next.slope * a.slope > 0 ? low : high) = next;
    }
    if (best.within(m_eps)) add(best);
  }

  // The foot at t, searched from the nearer one's. A height beyond both is that of another sheet as
  // a rule.
  Foot footBetween(const Foot& a, const Foot& b, double t) const {
    const Foot &near = nearer(a, b), &far = &near == &a ? b : a;
    const Foot foot = footAt(t, near.uv);
    return std::abs(foot.height) > std::abs(far.height) ? nearer(foot, footAt(t, far.uv)) : foot;
  }

  void cross(Foot a, Foot b) {
    if (a.height == 0) return add(a);
    if (b.height == 0) return add(b);
    if (a.height * b.height > 0) return;
    for (int i = 0; i < 80; ++i) {
      // Newton from the nearer end where that stays inside, else the middle.
      const Foot& near = nearer(a, b);
      double t = near.slope != 0 ? near.t - near.height / near.slope : a.t;
      if (!(t > a.t && t < b.t) || i % 5 == 4) t = 0.5 * (a.t + b.t);
      if (t <= a.t || t >= b.t) break;
      const Foot next = footBetween(a, b, t);
      const bool exact = std::abs(next.height) <= 1e-15 + 1e-7 * m_eps;
      (next.height * a.height > 0 ? a : b) = next;
      if (exact) break;
    }
    Foot hit = nearer(a, b);
    if (hit.aside > 1e-4 * m_eps) return passRim(hit);
    // A jump from one side to the other, as where the nearest sheet changes, is no crossing.
    if (!hit.within(m_eps)) return;
    if (std::abs(hit.height) <= std::max(kNoise * m_eps, 0.01 * NQ_tol_dist)) hit.height = 0;
    add(hit);
  }

  // The curve crosses the tangent plane beyond the surface's edge. At a flat angle it comes nearest
  // well before that, above the edge: golden-section search for that place.
  void passRim(const Foot& beyond) {
    if (beyond.aside * std::abs(beyond.slope) > 2 * m_eps * beyond.speed) return;
    constexpr double kGolden = 0.381966;
    const double reach = 3 * beyond.aside / beyond.speed;
    double low = std::max(beyond.t - reach, m_d[0]), high = std::min(beyond.t + reach, m_d[1]);
    Foot best = beyond;
    for (int i = 0; i < 50 && (high - low) * beyond.speed > 1e-3 * m_eps; ++i) {
      const bool up = high - best.t > best.t - low;
      Foot next = footAt(best.t + kGolden * ((up ? high : low) - best.t), best.uv);
      if (next.gap() < best.gap()) std::swap(best, next);
      (next.t < best.t ? low : high) = next.t;
    }
    if (best.within(m_eps)) add(best);
  }

  // A curve that touches the surface on its edge may go on in the tangent plane there. Its height
  // then has neither a change of sign nor an extreme.
  bool glidesOff(const Foot& above, const Foot& beyond) const {
    return above.aside <= m_eps && std::abs(above.height) > m_eps && beyond.aside > m_eps &&
           std::abs(beyond.height) <= m_eps;
  }
  void touchRim(Foot above, Foot beyond) {
    for (int i = 0; i < 60 && std::abs(beyond.t - above.t) * above.speed > 1e-3 * m_eps; ++i) {
      const Foot middle = footAt(0.5 * (above.t + beyond.t), above.uv);
      (middle.aside > 1e-4 * m_eps ? beyond : above) = middle;
    }
    if (above.within(m_eps)) add(above);
  }

  void add(const Foot& foot) {
    if (foot.aside > m_eps) return;
    const double d = foot.gap();
    double P[3], Q[3], D[3];
    pointAt(foot.t, 1, P, D);
    const double speed = nq_v_len(D, 3);
    for (Crossing& hit : m_hits) {
      const double way = std::abs(hit.t - foot.t);
      if (way * speed > 4 * m_eps && way > 1e-6 * (m_d[1] - m_d[0])) continue;
      nq_eval1_0(hit.t, m_c, Q);
      if (nq_v_dist(P, Q, 3) > m_eps) continue;
      if (d < hit.d) hit = foot.crossing();
      return;
    }
    m_hits.push_back(foot.crossing());
  }

  const Stretch* stretchAt(double t) const {
    const double slack = 1e-7 * (m_d[1] - m_d[0]);
    for (const Stretch& s : m_along)
      if (t >= s.front().t - slack && t <= s.back().t + slack) return &s;
    return nullptr;
  }

  bool inStretch(double a, double b) const {
    const Stretch* s = stretchAt(a);
    return s && s == stretchAt(b);
  }

  // The way from a foot until the curve is farther than eps from the surface, in steps of up to a
  // fiftieth of the curve.
  Stretch track(const Foot& foot, int way) const {
    const double end = way > 0 ? m_d[1] : m_d[0], most = 0.02 * (m_d[1] - m_d[0]);
    double step = 0.01 * most;
    Foot in = foot, out = foot;
    Stretch path;
    while (in.t != end) {
      const double next = stepTowards(end, in.t, step);
      out = footAt(next, in.uv, next == m_d[1] ? -1 : 1);
      if (!out.within(m_eps)) break;
      in = out;
      path.push_back(in.crossing());
      step = std::min(2 * step, most);
    }
    if (in.t == end) return path;
    for (int i = 0; i < 50 && std::abs(out.t - in.t) > 1e-9 * (m_d[1] - m_d[0]); ++i) {
      const Foot middle = footAt(0.5 * (in.t + out.t), in.uv);
      (middle.within(m_eps) ? in : out) = middle;
    }
    path.push_back(in.crossing());
    return path;
  }

  // The stretch around a foot if the curve runs along the surface there.
  const Stretch* follow(const Foot& foot) {
    if (const Stretch* known = stretchAt(foot.t)) return known;
    if (std::abs(foot.slope) > 3 * kSteep * foot.speed) return nullptr;
    for (const auto& [from, to] : m_passed)
      if (foot.t >= from && foot.t <= to) return nullptr;
    Stretch near = track(foot, -1);
    std::ranges::reverse(near);
    near.push_back(foot.crossing());
    std::ranges::copy(track(foot, 1), std::back_inserter(near));
    const std::vector<Foot> feet = sample(near);
    const bool along = runsAlong(near, feet);
    if (along && !(m_ray && riseOf(feet) > kNoise * m_eps)) {
      m_along.push_back(std::move(near));
      return &m_along.back();
    }
    m_passed.push_back({near.front().t, near.back().t});
    if (along) m_grazed.push_back(std::move(near));
    return nullptr;
  }

  // Feet at even steps.
  std::vector<Foot> sample(const Stretch& near) const {
    std::vector<Foot> feet;
    for (int i = 0; i < kSamples; ++i) {
      const double t = std::lerp(near.front().t, near.back().t, (i + 0.5) / kSamples);
      const auto way = [t](const Crossing& x) { return std::abs(x.t - t); };
      feet.push_back(footAt(t, std::ranges::min_element(near, {}, way)->uv));
    }
    return feet;
  }

  static double riseOf(const std::vector<Foot>& feet) {
    const auto [lowest, highest] = std::ranges::minmax(feet, {}, &Foot::height);
    return highest.height - lowest.height;
  }

  // Every crossing and touch has a way around it that is within eps. A stretch differs by the shape
  // of its distance, which is no ramp or parabola up to eps.
  bool runsAlong(const Stretch& near, const std::vector<Foot>& feet) const {
    double length = 0;
    for (const Foot& x : feet) length += x.speed * (near.back().t - near.front().t) / kSamples;
    if (!(length > 4 * m_eps) || riseOf(feet) > kSteep * length) return false;

    // A curve that stays until it or the surface ends runs along.
    const auto cutOff = [&](const Crossing& end, const Foot& inner) {
      if (end.t == m_d[0] || end.t == m_d[1]) return true;
      return footAt(end.t, end.uv).aside > 0.9 * m_eps && inner.aside < 0.4 * m_eps;
    };
    if (cutOff(near.front(), feet[3]) && cutOff(near.back(), feet[kSamples - 4])) return true;

    // So does one whose distance is level for the most part: a power below the sixth is not.
    const double least = std::ranges::min(feet, {}, &Foot::gap).gap();
    const auto level = [&](const Foot& x) { return x.gap() <= std::lerp(least, m_eps, 0.1); };
    if (std::ranges::count_if(feet, level) >= 0.7 * kSamples) return true;

    // So does one whose distance wavers, more often than a cubic does.
    int turns = 0;
    for (int i = 2; i < kSamples; ++i)
      turns += (feet[i].height - feet[i - 1].height) * (feet[i - 1].height - feet[i - 2].height) <
               -nq_pow(kNoise * m_eps, 2);
    return turns >= 3;
  }

  const nq_ob* m_c;
  const nq_surface* m_s;
  PatchTree& m_tree;
  double m_eps, m_rounding, m_d[2];
  bool m_ray;
  double m_offset;
  int m_pairs = 0, m_looks = 0;  // what is left; a small part of it is the rule
  const BezierArc* m_arc = nullptr;
  std::vector<Crossing> m_hits;
  std::vector<Stretch> m_along;
  std::vector<Stretch> m_grazed;  // by a ray: they count unless it crosses or touches there
  std::vector<std::pair<double, double>> m_passed;  // within eps, but no stretches
};

// Whether the curve stays near the surface on the way from a crossing to a place that is only near.
// A flat crossing beside a crease comes as near to the part behind that, many eps farther on.
bool isBeside(const nq_ob* c, const nq_surface* s, double eps, const Crossing& a,
              const Crossing& b) {
  if (!(std::min(a.d, b.d) == 0 && std::max(a.d, b.d) > 0)) return false;
  double P[3], uv[2], d2;
  nq_V_copy((a.d == 0 ? a : b).uv, uv, 2);
  nq_eval1_0(0.5 * (a.t + b.t), c, P);
  searchNear(s, P, 40, uv, &d2);
  return d2 <= eps * eps;
}

// Puts what was found on neighbouring parts of a surface together: on the crease between them both
// find the same.
void join(const nq_ob* c, const nq_surface* s, double eps, Crossings& all) {
  std::ranges::sort(all.single, {}, &Crossing::t);
  std::vector<Crossing> kept;
  for (const Crossing& hit : all.single) {
    double P[3], Q[3], D[3];
    nq_eval1_1(hit.t, c, P, D);
    if (!kept.empty()) nq_eval1_0(kept.back().t, c, Q);
    const bool isNew = kept.empty() || nq_v_dist(P, Q, 3) > eps ||
                       (hit.t - kept.back().t) * nq_v_len(D, 3) > 4 * eps;
    if (isNew && (kept.empty() || !isBeside(c, s, eps, kept.back(), hit)))
      kept.push_back(hit);
    else if (hit.d < kept.back().d)
      kept.back() = hit;
  }
  all.single = std::move(kept);

  std::ranges::sort(all.along, {}, [](const Stretch& s) { return s.front().t; });
  double d[2];
  nq_domain(c, d);
  std::vector<Stretch> whole;
  for (Stretch& s : all.along)
    if (!whole.empty() && s.front().t <= whole.back().back().t + 1e-5 * (d[1] - d[0]))
      whole.back().insert(whole.back().end(), s.begin(), s.end());
    else
      whole.push_back(std::move(s));
  all.along = std::move(whole);
  std::erase_if(all.single, [&all](const Crossing& hit) {
    return std::ranges::any_of(all.along, [&hit](const Stretch& s) {
      return hit.t >= s.front().t && hit.t <= s.back().t;
    });
  });
}

// Heights are smooth functions only without creases, so the cells between these are searched one by
// one. A part of the surface is halved until a single cell is left or the curve passes it by: that
// costs little more than the cells that the curve comes near.
class CellSearch {
 public:
  CellSearch(const nq_ob* c, double eps, bool ray, double offset)
      : m_c(c), m_eps(eps), m_ray(ray), m_offset(offset) {
    for (BezierArc& arc : arcsOf(c)) m_strokes.emplace_back(std::move(arc), 0);
  }

  Crossings run(const nq_surface* s, const std::array<std::vector<double>, 2>& creases) {
    double d[4];
    nq_domain(s, d);
    Cells whole;
    for (int dir : {0, 1}) {
      m_cuts[dir] = creases[dir];
      m_cuts[dir].insert(m_cuts[dir].begin(), d[dir]);
      m_cuts[dir].push_back(d[2 + dir]);
      whole.from[dir] = 0, whole.to[dir] = m_cuts[dir].size() - 1;
    }
    divide(s, whole);
    Crossings all;
    for (auto& [cell, found] : m_found) {
      std::ranges::move(found.single, std::back_inserter(all.single));
      std::ranges::move(found.along, std::back_inserter(all.along));
    }
    return all;
  }

 private:
  struct Cells {
    size_t from[2], to[2];  // in m_cuts
    size_t count(int dir) const { return to[dir] - from[dir]; }
  };

  void divide(const nq_surface* part, const Cells& cells) {
    if (cells.count(0) == 1 && cells.count(1) == 1) return search(part, cells);
    const int dir = cells.count(1) > cells.count(0);
    for (bool upper : {false, true}) {
      Cells half = cells;
      (upper ? half.from : half.to)[dir] = cells.from[dir] + cells.count(dir) / 2;
      const double lo[2] = {m_cuts[0][half.from[0]], m_cuts[1][half.from[1]]},
                   hi[2] = {m_cuts[0][half.to[0]], m_cuts[1][half.to[1]]};
      const krNQ::OwnedSurface piece(nq_srf_sub_uvbox(lo, hi, part));
      if (piece && comesNear(piece)) divide(piece, half);
    }
  }

  bool comesNear(const nq_surface* piece) {
    const nq_mmbox* box = nq_box(piece);
    const double reach = m_eps + std::abs(m_offset);
    return box && std::ranges::any_of(m_strokes, [&](Stroke& x) { return passes(x, *box, reach); });
  }

  // Whether an arc may come nearer than r to the box.
  static bool passes(Stroke& stroke, const nq_mmbox& box, double r) {
    constexpr int kMostHalvings = 10;
    double from, to;
    if (!clip(stroke, box, r, from, to)) return false;
    const double size = nq_v_dist(box.min, box.max, 3);
    if (stroke.reach <= 0.1 * size + r || stroke.depth >= kMostHalvings) return true;
    stroke.split();
    return passes(*stroke.half[0], box, r) || passes(*stroke.half[1], box, r);
  }

  void search(const nq_surface* cell, const Cells& at) {
    PatchTree patches(cell, m_offset);
    if (!patches.empty())
      m_found[{at.from[0], at.from[1]}] = Meeting(m_c, cell, patches, m_eps, m_ray, m_offset).run();
  }

  const nq_ob* m_c;
  double m_eps;
  bool m_ray;
  double m_offset;
  std::vector<Stroke> m_strokes;
  std::vector<double> m_cuts[2];  // the ends of each direction and its creases
  std::map<std::pair<size_t, size_t>, Crossings> m_found;
};

}  // namespace

Crossings meet(const nq_ob* c, const nq_surface* s, PatchTree& tree, double eps, bool ray,
               double offset) {
  if (tree.empty()) return {};
  const std::array<std::vector<double>, 2>& creases = tree.creases(s);
  if (creases[0].empty() && creases[1].empty()) return Meeting(c, s, tree, eps, ray, offset).run();

  Crossings all = CellSearch(c, eps, ray, offset).run(s, creases);
  join(c, s, eps, all);
  return all;
}

}  // namespace nqi
