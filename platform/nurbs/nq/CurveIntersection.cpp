#include <algorithm>
#include <cmath>
#include <vector>

#include "nq/Ring.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"
#include "nqInternal/records/Allocation.h"
#include "nqInternal/splines/Bernstein.h"
#include "nqInternal/splines/BezierArc.h"

// Places where two curves come nearer than eps.
//
// Both curves are halved as Bezier arcs as long as their boxes, grown by eps, overlap. When the
// tangents of two arcs share no direction they can meet only once, and Newton finds the place. Arcs
// that run along each other go on until they are straight within eps; where they do, the whole
// stretch is followed to both ends at once, so that the arcs inside it need no further look. Arcs
// that run closely beside each other are told apart by their gap, long before their boxes are.

namespace {

using nqi::Bernstein, nqi::BezierArc;

bool near(const BezierArc& A, const BezierArc& B, double eps) {
  for (int c = 0; c < A.dim; ++c) {
    double low[2] = {HUGE_VAL, HUGE_VAL}, high[2] = {-HUGE_VAL, -HUGE_VAL};
    const BezierArc* arcs[2] = {&A, &B};
    for (int side : {0, 1})
      for (size_t i = c; i < arcs[side]->P.size(); i += A.dim) {
        low[side] = std::min(low[side], arcs[side]->P[i]);
        high[side] = std::max(high[side], arcs[side]->P[i]);
      }
    if (low[0] > high[1] + eps || low[1] > high[0] + eps) return false;
  }
  return true;
}

// About where the arc, from 0 at its start to 1, has that height along an axis beside which it
// runs; exactly at its ends.
double placeAt(const BezierArc& arc, const double* axis, double height) {
  const double start = nq_v_dot(arc.point(0), axis, arc.dim);
  const double end = nq_v_dot(arc.point(arc.deg()), axis, arc.dim), length = arc.b - arc.a;
  double f = (height - start) / (end - start), P[8], D[8];
  for (int step = 0; step < 2 && f != 0 && f != 1; ++step) {  // of Newton
    evaluate(arc, arc.a + f * length, P, D);
    f += (height - nq_v_dot(P, axis, arc.dim)) / (nq_v_dot(D, axis, arc.dim) * length);
    f = std::clamp(f, 0.0, 1.0);
  }
  return f;
}

// The arc from f to g, which may lie before f: each coordinate times the weight, the weight last.
// Control point j is the blossom of f and j times g.
std::vector<Bernstein> cut(const BezierArc& arc, double f, double g) {
  const int n = arc.deg();
  std::vector<Bernstein> columns;
  for (int c = 0; c <= arc.dim; ++c) {
    Bernstein& out = columns.emplace_back(n + 1);
    for (int j = 0; j <= n; ++j) {
      Bernstein x = arc.w;
      for (int i = 0; c < arc.dim && i <= n; ++i) x[i] *= arc.point(i)[c];
      for (int r = 1; r <= n; ++r)
        for (int i = 0; i <= n - r; ++i) x[i] = std::lerp(x[i], x[i + 1], r <= j ? g : f);
      out[j] = x[0];
    }
  }
  return columns;
}

// Whether two arcs whose tangents all lie within `turn` of an axis stay more than eps apart.
//
// Where both are abreast, let the gap be A(t) - B(s(t)) with a linear s. Any other B(s) lies off
// B(s(t)) by a way along tangents, and so does what of one arc lies beyond the other's end. So the
// distance is at least the gap's from the double cone around the axis. That holds for any s, and
// the gap of arcs that run alike hardly changes, however long they are.
bool runApart(const BezierArc& A, const BezierArc& B, const double* axis, double turn, double eps) {
  const int dim = A.dim;
  const auto range = [&](const BezierArc& arc) {
    return std::minmax(
        {nq_v_dot(arc.point(0), axis, dim), nq_v_dot(arc.point(arc.deg()), axis, dim)});
  };
  const auto [lowA, highA] = range(A);
  const auto [lowB, highB] = range(B);
  const double from = std::max(lowA, lowB), to = std::min(highA, highB);
  if (!(from < to)) return false;

  const std::vector<Bernstein> a = cut(A, placeAt(A, axis, from), placeAt(A, axis, to)),
                               b = cut(B, placeAt(B, axis, from), placeAt(B, axis, to));
  const Bernstein weights = nqi::multiply(a[dim], b[dim]);
  std::vector<Bernstein> gap;
  for (int c = 0; c < dim; ++c) {
    gap.push_back(nqi::multiply(a[c], b[dim]));
    nqi::add(gap[c], -1, nqi::multiply(b[c], a[dim]));
  }
  const auto gapAt = [&](int i, double* D) {  // returns its part along the axis
    for (int c = 0; c < dim; ++c) D[c] = gap[c][i] / weights[i];
    return nq_v_dot(D, axis, dim);
  };
  const int last = int(weights.size()) - 1;
  double D[8], across[8];
  nq_V_peq(-gapAt(last / 2, across), axis, across, dim);
  if (!nq_V_unit(across, across, dim)) return false;
  for (int i = 0; i <= last; ++i) {
    const double along = std::abs(gapAt(i, D));
    if (!(nq_v_dot(D, across, dim) * std::cos(turn) - along * std::sin(turn) > eps)) return false;
  }
  return true;
}

struct Hit {
  double t1, t2, d;
};
struct Stretch {
  Hit from, to;  // rising t1

  bool contains(const Hit& hit) const {
    const auto [low, high] = std::minmax(from.t2, to.t2);
    return hit.t1 >= from.t1 && hit.t1 <= to.t1 && hit.t2 >= low && hit.t2 <= high;
  }
};

class Search {
 public:
  explicit Search(const nq_ccxh* h) : m_c1(h->c1), m_c2(h->c2), m_eps(h->eps) {
    nq_domain(m_c1, m_d1);
    nq_domain(m_c2, m_d2);
  }

  void run(const std::vector<BezierArc>& first, const std::vector<BezierArc>& second) {
    // The most pairs of near arcs that are looked at, so that the time is bounded for any input.
    // Ordinary curves take up to ten thousand and lose hits with less; with more, odd ones only
    // take longer.
    m_pairs = 2000000 + 2000 * int(first.size() + second.size());
    double length = 0;
    for (const BezierArc& arc : first) length += chord(arc);
    const double domain = m_d1[1] - m_d1[0];
    // Longer steps pass over a second crossing; shorter ones take more time, and end a valley where
    // rounding turns the gap.
    m_valleyStep = std::min(0.02, 0.125 / std::max(first.size(), second.size())) * domain;
    m_firstStep = std::min(0.25 * m_eps / length * domain, m_valleyStep);
    const std::vector<Range> a = ranges(first), b = ranges(second);
    for (size_t i = 0; i < a.size(); ++i)
      for (size_t j = 0; j < b.size(); ++j)
        if (a[i].lo <= b[j].hi + m_eps && b[j].lo <= a[i].hi + m_eps)
          pair(first[i], second[j], kMostHalvings);
  }

  std::vector<Hit> hits() {
    for (const Stretch& s : m_stretches) {
      m_hits.push_back(s.from);
      m_hits.push_back(s.to);
    }
    std::ranges::sort(m_hits, {}, &Hit::t1);
    return m_hits;
  }

 private:
  // By this share of the domain a stretch reaches beyond its ends. Without it, an arc that ends
  // where a stretch does gives hits of its own.
  static constexpr double kSlack = 1e-7;
  // The halvings of both arcs together, to the last bit; with half of them, hits are lost.
  static constexpr int kMostHalvings = 60;
  // Radians. Arcs that turn less may run beside each other. The test CloselyBesideEachOther has
  // such arcs. With less, they are halved down to their gap; with more, which must stay below a
  // right angle, little changes.
  static constexpr double kAbreast = 0.6;
  // Radians. Such arcs may stay near beyond their ends. With less, a stretch or a crossing at a
  // tiny angle, as in the test CrossingAtATinyAngle, gives many hits; with more, steeper crossings
  // are followed for nothing.
  static constexpr double kAlike = 0.05;
  // The rounding of a gap, for each unit from the origin. With less, rounding ends a valley early
  // that lies far from there; more would hide small gaps.
  static constexpr double kRounding = 1e-15;

  // An arc's range in the first coordinate: enough to pass over most pairs of two long curves.
  struct Range {
    double lo = HUGE_VAL, hi = -HUGE_VAL;
  };
  static std::vector<Range> ranges(const std::vector<BezierArc>& arcs) {
    std::vector<Range> all;
    for (const BezierArc& arc : arcs) {
      Range& range = all.emplace_back();
      for (int i = 0; i <= arc.deg(); ++i) {
        range.lo = std::min(range.lo, arc.point(i)[0]);
        range.hi = std::max(range.hi, arc.point(i)[0]);
      }
    }
    return all;
  }

  void pair(const BezierArc& A, const BezierArc& B, int depth) {
    if (!near(A, B, m_eps) || --m_pairs < 0 || inside(A, B)) return;
    double axes[2][8];
    const double turns[2] = {tangentCone(A, axes[0]), tangentCone(B, axes[1])};
    const double angle = turns[0] + turns[1], cosine = nq_v_dot(axes[0], axes[1], A.dim);
    const double between = std::acos(std::min(1.0, std::abs(cosine)));
    if (const double turn = std::max(turns[0], turns[1]) + 0.5 * between;
        angle >= between && turn < kAbreast) {
      double axis[8];
      nq_V_ApbB(axes[0], std::copysign(1, cosine), axes[1], axis, A.dim);
      nq_V_unit(axis, axis, A.dim);
      if (runApart(A, B, axis, turn, m_eps)) return;
    }
    const double reach = flatness(A) + flatness(B);
    // With more, hits are lost that Newton doesn't reach; with less, arcs are halved for long.
    const bool straight = reach <= 0.25 * m_eps;
    if (angle < between || straight || depth == 0)
      if (settle(A, B, between, straight) || depth == 0) return;
    BezierArc left, right;
    if (chord(A) + flatness(A) >= chord(B) + flatness(B)) {
      halve(A, left, right);
      pair(left, B, depth - 1);
      pair(right, B, depth - 1);
    } else {
      halve(B, left, right);
      pair(A, left, depth - 1);
      pair(A, right, depth - 1);
    }
  }

  // A stretch takes along what runs on from its end, a valley only what lies in it as a whole.
  bool inside(const BezierArc& A, const BezierArc& B) const {
    const double slack1 = kSlack * (m_d1[1] - m_d1[0]), slack2 = kSlack * (m_d2[1] - m_d2[0]);
    const auto holds = [&](const Stretch& s, double first, double last) {  // these places of B
      const auto [low, high] = std::minmax(s.from.t2, s.to.t2);
      return A.a >= s.from.t1 - slack1 && A.b <= s.to.t1 + slack1 && first >= low - slack2 &&
             last <= high + slack2;
    };
    return std::ranges::any_of(m_stretches, [&](const Stretch& s) { return holds(s, B.b, B.a); }) ||
           std::ranges::any_of(m_valleys, [&](const Stretch& s) { return holds(s, B.a, B.b); });
  }

  // Nearest approach of two arcs that are nearly straight or cross at most once. False when it was
  // not found, so that they must be halved.
  bool settle(const BezierArc& A, const BezierArc& B, double angle, bool straight) {
    double t1 = 0.5 * (A.a + A.b), t2 = 0.5 * (B.a + B.b);
    startOn(A, B, t1, t2);
    const double da[2] = {A.a, A.b}, db[2] = {B.a, B.b};
    const int found = nqi::approach(A.s, da, B.s, db, &t1, &t2);
    if (found < 0 && std::max(chord(A), chord(B)) > m_eps) return false;
    Hit hit = at(A.s, B.s, t1, t2);
    // Newton may stop anywhere on a bent arc, as at an end where it stands still. Only boxes and
    // straight arcs can tell that there is no hit.
    if (!(hit.d < m_eps) && !straight) return false;
    // Near without meeting, and the curves get nearer in the next arcs.
    if (found == 1 && nq_extr_bs_bs_it(A.s, B.s, &t1, &t2) >= 0)
      if (const Hit nearer = at(A.s, B.s, t1, t2); nearer.d < hit.d) hit = nearer;
    if (!(hit.d < m_eps) || (angle < kAlike && follow(hit))) return true;
    for (Hit& other : m_hits)
      if (same(other, hit) || inOneValley(other, hit)) {
        if (hit.d < other.d) other = hit;
        return true;
      }
    if (angle < kAlike) addValley(hit);
    m_hits.push_back(hit);
    return true;
  }

  // Curves that cross at a tiny angle are near each other for long. What rises from the crossing on
  // both sides belongs to it.
  void addValley(const Hit& hit) {
    const Stretch& valley = m_valleys.emplace_back(valleyEnd(hit, -1), valleyEnd(hit, 1));
    std::erase_if(m_hits, [&](const Hit& other) { return valley.contains(other); });
  }
  // Until the gap shrinks or changes sides: then another crossing is near. Steps that start below
  // eps and grow by half don't pass over two, as those do that grow sixfold.
  Hit valleyEnd(Hit hit, int way) const {
    const int dim = m_c1->first->dim;
    const double end = way > 0 ? m_d1[1] : m_d1[0];
    double along[8], gap[8], before[8] = {};
    for (double step = m_firstStep; hit.t1 != end; step = std::min(1.5 * step, m_valleyStep)) {
      const Hit next = beside(nqi::stepTowards(end, hit.t1, step), hit.t2);
      if (!(next.d < m_eps)) return lastWithin(hit, next, m_eps);
      gapAt(next, along, gap);
      if (way * nq_v_dot(along, gap, dim) < 0) break;
      if (nq_v_len(before, dim) > 0 && nq_v_dot(before, gap, dim) <= 0) break;
      nq_V_copy(gap, before, dim);
      hit = next;
    }
    return hit;
  }
  // The gap from the second curve to the first, across the second, or none if rounding could make
  // it; and the way along the first.
  void gapAt(const Hit& hit, double* along, double* gap) const {
    const int dim = m_c1->first->dim;
    double P[8], Q[8], along2[8];
    nq_eval1_1(hit.t1, m_c1, P, along);
    nq_eval1_1(hit.t2, m_c2, Q, along2);
    nq_V_AmB(P, Q, gap, dim);
    nq_V_unit(along2, along2, dim);
    nq_V_ApbB(gap, -nq_v_dot(gap, along2, dim), along2, gap, dim);
    if (nq_v_len(gap, dim) <= kRounding * nq_v_len(P, dim)) std::fill_n(gap, dim, 0.0);
  }
  bool inOneValley(const Hit& a, const Hit& b) const {
    return std::ranges::any_of(
        m_valleys, [&](const Stretch& valley) { return valley.contains(a) && valley.contains(b); });
  }

  // Closest points of the chords.
  static void startOn(const BezierArc& A, const BezierArc& B, double& t1, double& t2) {
    const int n = A.deg(), m = B.deg(), dim = A.dim;
    double da[8], db[8], d[8];
    nq_V_AmB(A.point(n), A.point(0), da, dim);
    nq_V_AmB(B.point(m), B.point(0), db, dim);
    nq_V_AmB(B.point(0), A.point(0), d, dim);
    const double ab = nq_v_dot(da, db, dim);
    double x, y;
    if (nq_slv_2x2(nq_v_dot(da, da, dim), -ab, ab, -nq_v_dot(db, db, dim), nq_v_dot(d, da, dim),
                   nq_v_dot(d, db, dim), &x, &y)) {
      t1 = A.a + std::clamp(x, 0.0, 1.0) * (A.b - A.a);
      t2 = B.a + std::clamp(y, 0.0, 1.0) * (B.b - B.a);
    }
  }

  static Hit at(const nq_ob* a, const nq_ob* b, double t1, double t2) {
    double P[8], Q[8];
    nq_eval1_0(t1, a, P);
    nq_eval1_0(t2, b, Q);
    const int dim = a->kind == NQ_K_BS ? static_cast<const nq_spline*>(a)->dim
                                       : static_cast<const nq_curve*>(a)->first->dim;
    return {t1, t2, nq_v_dist(P, Q, dim)};
  }

  // A loop may pass one point twice, so the parameters must be near too: anything from the rounding
  // of Newton's to the loop's length will do.
  bool same(const Hit& x, const Hit& y) const {
    if (!(std::abs(x.t1 - y.t1) < 1e-3 * (m_d1[1] - m_d1[0])) ||
        !(std::abs(x.t2 - y.t2) < 1e-3 * (m_d2[1] - m_d2[0])))
      return false;
    double P[8], Q[8];
    nq_eval1_0(x.t1, m_c1, P);
    nq_eval1_0(y.t1, m_c1, Q);
    return nq_v_dist(P, Q, m_c1->first->dim) < m_eps;
  }

  // The distance of the first curve at t1 from the second one near t2, which moves along.
  Hit beside(double t1, double t2) const {
    double P[8];
    nq_eval1_0(t1, m_c1, P);
    if (rma_clspt_crv(m_c2, P, 20, &t2) != 0) rma_clspt_crv(m_c2, P, 0, &t2);
    return at(m_c1, m_c2, t1, t2);
  }

  // How far from `hit` the curves stay within `limit` of each other, in direction `way`. Longer
  // steps pass over gaps between two stretches, shorter ones take longer.
  Hit limitOf(const Hit& hit, int way, double limit) const {
    const double end = way > 0 ? m_d1[1] : m_d1[0];
    double step = 1e-4 * (m_d1[1] - m_d1[0]);
    Hit in = hit, out = hit;
    while (in.t1 != end) {
      out = beside(nqi::stepTowards(end, in.t1, step), in.t2);
      if (!(out.d < limit)) break;
      in = out;
      step = std::min(2 * step, 0.02 * (m_d1[1] - m_d1[0]));
    }
    return in.t1 == end ? in : lastWithin(in, out, limit);
  }
  Hit lastWithin(Hit in, Hit out, double limit) const {
    // The count ends it where a bit is more than the knot tolerance.
    for (int i = 0; i < 50 && std::abs(out.t1 - in.t1) > NQ_tol_knot; ++i) {
      const Hit middle = beside(0.5 * (in.t1 + out.t1), in.t2);
      (middle.d < limit ? in : out) = middle;
    }
    return in;
  }

  // Records the stretch around a hit if the curves run along each other there. A mere touch parts
  // gradually: most of its stretch is much farther apart than its middle. At a tenth of the way to
  // eps a parabola has a third of its width, and a stretch nearly all. Below a thousandth of the
  // curve, a crossing at a tiny angle would pass for one.
  bool follow(const Hit& hit) {
    const Hit from = limitOf(hit, -1, m_eps), to = limitOf(hit, 1, m_eps);
    const double limit = hit.d + 0.1 * (m_eps - hit.d);
    const double tight = limitOf(hit, 1, limit).t1 - limitOf(hit, -1, limit).t1;
    if (!(tight > 0.7 * (to.t1 - from.t1)) || to.t1 - from.t1 < 1e-3 * (m_d1[1] - m_d1[0]))
      return false;
    m_stretches.push_back({from, to});
    return true;
  }

  const nq_curve *m_c1, *m_c2;
  double m_eps, m_d1[2], m_d2[2];
  std::vector<Hit> m_hits;
  std::vector<Stretch> m_stretches;  // where the curves run along each other
  std::vector<Stretch> m_valleys;    // where they part from a hit
  double m_firstStep = 0;            // from a hit, to find the ends of its valley
  double m_valleyStep = 0;           // the longest, some to an arc, so that none between is missed
  int m_pairs = 0;
};

void freeHits(nq_ccxh* h) {
  while (nq_ccx* hit = h->first) {
    h->first = hit->next == hit ? nullptr : hit->next;
    nqi::unlink(hit);
    nqi::release(hit);
  }
  h->n = 0;
}

void fill(const nq_ccxh* h, nq_ccx* hit) {
  double P[8] = {}, Q[8] = {};
  const int dim = h->c1->first->dim;
  hit->ok1 = nq_eval1_0(hit->t1, h->c1, P) == 0;
  hit->ok2 = nq_eval1_0(hit->t2, h->c2, Q) == 0;
  hit->d = nq_v_dist(P, Q, dim);
  nq_V_copy(P, hit->P, std::min(dim, 3));
}

bool usable(const nq_ccxh* h) {
  return h && h->c1 && h->c2 && h->c1->first && h->c2->first && h->c1->first->first &&
         h->c2->first->first && h->c1->first->dim == h->c2->first->dim && h->c1->first->dim <= 8;
}

// Removes the hits for which `drop` is true of some hit before them.
template <class F>
int clean(nq_ccxh* h, F drop) {
  if (!h) return -1;
  std::vector<nq_ccx*> kept;
  for (nq_ccx* hit : nqi::Ring(h->first)) {
    if (std::ranges::any_of(kept, [&](const nq_ccx* other) { return drop(*other, *hit); })) {
      nqi::unlink(hit);
      nqi::release(hit);
      --h->n;
    } else {
      kept.push_back(hit);
    }
  }
  return 0;
}

}  // namespace

nq_ccxh* nq_bld_ccxh_eps(nq_curve* c1, nq_curve* c2, double eps, int opt) {
  auto* h = nqi::create<nq_ccxh>(NQ_K_CCXH);
  h->c1 = c1;
  h->c2 = c2;
  h->eps = eps > 0 ? eps : NQ_tol_dist;
  h->opt = opt;
  return h;
}

void nq_db_ccxh_eps(nq_ccxh* h) { nq_delete(&h); }

int nq_x_crv_crv_eps(nq_ccxh* h) {
  if (!h) return -1;
  freeHits(h);
  if (!usable(h)) return -1;
  Search search(h);
  const std::vector<BezierArc> first = nqi::arcsOf(h->c1), second = nqi::arcsOf(h->c2);
  search.run(first, second);
  for (const Hit& found : search.hits()) {
    auto* hit = nqi::allocate<nq_ccx>();
    hit->t1 = found.t1;
    hit->t2 = found.t2;
    fill(h, hit);
    nqi::append(h->first, hit);
    ++h->n;
  }
  return 0;
}

int nq_clean_Hcc_eps1(nq_ccxh* h) {
  if (!usable(h)) return -1;
  // The same place in space and the same place on either curve: a closed curve that starts on the
  // other one is met twice there.
  return clean(h,
               [h](const nq_ccx& a, const nq_ccx& b) { return nq_v_dist(a.P, b.P, 3) < h->eps; });
}

int nq_clean_Hcc_eps2(nq_ccxh* h) {
  if (!usable(h)) return -1;
  // Between two ends of an overlap the curves stay together; what lies between is dropped.
  std::vector<nq_ccx*> hits;
  for (nq_ccx* hit : nqi::Ring(h->first)) hits.push_back(hit);
  for (size_t i = 1; i + 1 < hits.size(); ++i) {
    const auto together = [&](const nq_ccx* a, const nq_ccx* b) {
      for (double f : {0.25, 0.5, 0.75}) {
        double P[8], Q[8], t2 = a->t2 + f * (b->t2 - a->t2);
        nq_eval1_0(a->t1 + f * (b->t1 - a->t1), h->c1, P);
        if (rma_clspt_crv(h->c2, P, 20, &t2) != 0) return false;
        nq_eval1_0(t2, h->c2, Q);
        if (!(nq_v_dist(P, Q, h->c1->first->dim) < h->eps)) return false;
      }
      return true;
    };
    if (!together(hits[i - 1], hits[i]) || !together(hits[i], hits[i + 1])) continue;
    nqi::unlink(hits[i]);
    nqi::release(hits[i]);
    hits.erase(hits.begin() + i--);
    --h->n;
  }
  return 0;
}

int nq_improve_Hcc(nq_ccxh* h) {
  if (!usable(h)) return -1;
  for (nq_ccx* hit : nqi::Ring(h->first)) {
    // On the pieces that hold the hit.
    const nq_spline* pieces[2] = {};
    const nq_curve* curves[2] = {h->c1, h->c2};
    const double t[2] = {hit->t1, hit->t2};
    for (int i : {0, 1})
      for (const nq_spline* s : nqi::Ring(curves[i]->first))
        if (!pieces[i] || t[i] >= *s->first->kn) pieces[i] = s;
    double t1 = t[0], t2 = t[1];
    if (nq_extr_bs_bs_it(pieces[0], pieces[1], &t1, &t2) < 0) continue;
    nq_ccx better = *hit;
    better.t1 = t1;
    better.t2 = t2;
    fill(h, &better);
    // An end of an overlap has no nearest approach and stays; so does what would run away.
    if (better.d < hit->d && nq_v_dist(better.P, hit->P, 3) < h->eps) *hit = better;
  }
  return 0;
}
