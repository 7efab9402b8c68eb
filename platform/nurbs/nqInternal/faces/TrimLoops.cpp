#include "nqInternal/faces/TrimLoops.h"

#include <algorithm>
#include <cmath>

#include "nq/Ring.h"
#include "nq/nq_curve.h"
#include "nqInternal/records/Allocation.h"

// The even-odd rule along a line of one constant parameter. A piece of a curve whose box lies to
// one side counts by its ends alone; the others are halved in Bezier form (de Casteljau). A test is
// linear in the number of edges, and only the spans that the line meets are looked into.

namespace nqi {
namespace {

// Turns the B-spline points of a span, `width` values each, into its Bezier points. `kn` are the 2
// m knots around it.
void toBezier(int m, const double* kn, int width, double* P) {
  const double t0 = kn[m - 1], t1 = kn[m];
  if (kn[0] == t0 && kn[2 * m - 1] == t1) return;
  Scratch<48> in((m + 1) * width), work((m + 1) * width);
  std::copy_n(P, (m + 1) * width, static_cast<double*>(in));
  for (int j = 0; j <= m; ++j) {  // the blossom of t0 m - j times and t1 j times
    std::copy_n(static_cast<double*>(in), (m + 1) * width, static_cast<double*>(work));
    for (int r = 1; r <= m; ++r) {
      const double x = r <= j ? t1 : t0;
      for (int i = 0; i <= m - r; ++i) {
        const double left = kn[i + r - 1], f = (x - left) / (kn[i + m] - left);
        for (int c = 0; c < width; ++c) {
          double& value = work[i * width + c];
          value += f * (work[(i + 1) * width + c] - value);
        }
      }
    }
    std::copy_n(static_cast<double*>(work), width, P + j * width);
  }
}

// An end of a spline in the plane; of a clamped one it is a control point.
void endPoint(const nq_spline* s, bool atEnd, double* P) {
  const nq_cnd* node = atEnd ? s->end : s->first;
  const double* kn = node->kn;
  bool clamped = true;
  for (int i = 1; i < s->deg && clamped; ++i) {
    node = atEnd ? node->next : node->prev;
    clamped = node && node->kn == kn;
  }
  if (clamped)
    nq_V_copy(atEnd ? node->crd : s->first->crd, P, 2);
  else
    nq_set_pt_soe_bs(s, atEnd, P);
}

// Walks along a loop and looks at its curves in ever smaller pieces where they come near a line.
class Walk {
 public:
  // All crossings with the line.
  Walk(int dir, double value, std::vector<LineHit>& hits)
      : m_dir(dir), m_across(1 - dir), m_hits(&hits) {
    m_P[dir] = value;
  }
  // The number of crossings with the line of constant v from uv to greater u.
  explicit Walk(const double* uv) : m_dir(1), m_across(0), m_P{uv[0], uv[1]} {}

  // `closed`: the loop's end is joined to its start.
  void run(const nq_boundary* bnd, bool closed) {
    double first[2] = {}, last[2] = {};
    bool any = false;
    for (const nq_tedge* edge : Ring(bnd->te)) {
      if (!edge->pcrv) continue;
      for (const nq_spline* s : Ring(edge->pcrv->first)) {
        if (!s->first || !s->end || s->dim != 2) continue;
        double ends[2][2];
        endPoint(s, false, ends[0]);
        endPoint(s, true, ends[1]);
        m_edge = nullptr;
        if (any)
          line(last, ends[0]);
        else
          nq_V_copy(ends[0], first, 2);
        any = true;
        m_edge = edge;
        spline(s, ends);
        nq_V_copy(ends[1], last, 2);
      }
    }
    m_edge = nullptr;
    if (any && closed) line(last, first);
  }

  bool on() const { return m_on; }
  bool odd() const { return m_odd; }

 private:
  static constexpr int kDepth = 60;

  void line(const double* A, const double* B) {
    if (A[0] == B[0] && A[1] == B[1]) return;
    const double P[4] = {A[0], A[1], B[0], B[1]};
    piece(P, 1, 2, 0, 1, 0);
  }

  // The curve begins and ends exactly in `ends`, and each span where the one before ended: so a
  // line through a joint is crossed once or not at all.
  void spline(const nq_spline* s, const double (*ends)[2]) {
    const nq_mmbox* box = m_hits ? nullptr : nq_box(s);
    if (box && (box->max[1] < m_P[1] - NQ_tol_knot || box->min[1] > m_P[1] + NQ_tol_knot ||
                box->max[0] < m_P[0] - NQ_tol_knot))
      return;
    if (box && box->min[0] > m_P[0] + NQ_tol_knot) {
      m_odd ^= (ends[0][1] > m_P[1]) != (ends[1][1] > m_P[1]);
      return;
    }
    const int m = s->deg, width = 2 + s->rat;
    Scratch<32> points((m + 1) * width);
    Scratch<16> knots(2 * m);
    double joint[2] = {ends[0][0], ends[0][1]};
    bool known = true;
    for (const nq_cnd* node = s->first; node != s->end; node = node->next) {
      if (!(*node->kn < *node->next->kn)) continue;
      const nq_cnd* at = node;
      double lo = HUGE_VAL, hi = -HUGE_VAL, farthest = -HUGE_VAL;
      for (int i = 0; i <= m; ++i, at = at->next) {
        farthest = std::max(farthest, at->crd[m_across]);
        lo = std::min(lo, at->crd[m_dir]);
        hi = std::max(hi, at->crd[m_dir]);
      }
      const bool behind = !m_hits && farthest < m_P[m_across] - NQ_tol_knot;
      if (behind || hi < m_P[m_dir] - NQ_tol_knot || lo > m_P[m_dir] + NQ_tol_knot) {
        known = false;
        continue;
      }
      at = node;
      for (int i = 0; i <= m; ++i, at = at->next) {
        const double w = s->rat ? at->crd[2] : 1;
        double* P = points + i * width;
        P[0] = w * at->crd[0];
        P[1] = w * at->crd[1];
        if (s->rat) P[2] = w;
      }
      at = node;
      for (int i = m - 1; i >= 0; --i, at = at->prev ? at->prev : at) knots[i] = *at->kn;
      at = node;
      for (int i = m; i < 2 * m; ++i) knots[i] = *(at = at->next)->kn;
      toBezier(m, knots, width, points);

      const auto pin = [&](double* P, const double* to) {
        for (int c : {0, 1}) P[c] = s->rat ? to[c] * P[2] : to[c];
      };
      double* end = points + m * width;
      if (known) pin(points, joint);
      if (isLast(node, s)) pin(end, ends[1]);
      for (int c : {0, 1}) joint[c] = s->rat ? end[c] / end[2] : end[c];
      known = true;
      piece(points, m, width, *node->kn, *node->next->kn, 0);
    }
  }
  static bool isLast(const nq_cnd* node, const nq_spline* s) {
    return node->next->kn == s->end->kn;
  }

  void piece(const double* P, int m, int width, double t0, double t1, int depth) {
    double lo[2] = {HUGE_VAL, HUGE_VAL}, hi[2] = {-HUGE_VAL, -HUGE_VAL};
    double start = 0, end = 0;
    for (int i = 0; i <= m; ++i)
      for (int c : {0, 1}) {
        const double x = width == 3 ? P[i * width + c] / P[i * width + 2] : P[i * width + c];
        lo[c] = std::min(lo[c], x);
        hi[c] = std::max(hi[c], x);
        if (c == m_dir && i == 0) start = x;
        if (c == m_dir && i == m) end = x;
      }
    const double value = m_P[m_dir];
    const bool crosses = (start > value) != (end > value);
    // Damaged curves may seem to lie everywhere: the number of pieces is bounded.
    const bool tiny = depth == kDepth || --m_piecesLeft < 0 ||
                      !(std::max(hi[0] - lo[0], hi[1] - lo[1]) > kTiny) ||
                      (m_hits && hi[m_dir] - lo[m_dir] <= 1e-15 * (1 + std::abs(value)));
    if (m_hits) {
      if (hi[m_dir] <= value || lo[m_dir] > value) return;
      if (tiny) {
        if (crosses)
          m_hits->push_back(
              {0.5 * (lo[m_across] + hi[m_across]), end > value ? 1 : -1, m_edge, 0.5 * (t0 + t1)});
        return;
      }
    } else {
      const double tol = NQ_tol_knot;
      if (m_on || hi[1] < value - tol || lo[1] > value + tol || hi[0] < m_P[0] - tol) return;
      if (lo[0] > m_P[0] + tol) {
        m_odd ^= crosses;
        return;
      }
      if (tiny) {
        m_on = true;
        return;
      }
    }

    Scratch<64> halves(2 * (m + 1) * width);
    double *L = halves, *R = L + (m + 1) * width;
    std::copy_n(P, (m + 1) * width, R);
    for (int r = 0; r <= m; ++r) {
      std::copy_n(R, width, L + r * width);
      for (int i = 0; i < (m - r) * width; ++i) R[i] = 0.5 * (R[i] + R[i + width]);
    }
    const double middle = 0.5 * (t0 + t1);
    piece(L, m, width, t0, middle, depth + 1);
    piece(R, m, width, middle, t1, depth + 1);
  }

  static constexpr double kTiny = 1e-10;  // a tenth of NQ_tol_knot: such a piece is a point
  const int m_dir, m_across;
  double m_P[2] = {};
  std::vector<LineHit>* m_hits = nullptr;
  const nq_tedge* m_edge = nullptr;
  bool m_odd = false, m_on = false;
  int m_piecesLeft = 100000;
};

// False without curves.
bool ends(const nq_boundary* bnd, double* first, double* last) {
  const nq_curve *from = nullptr, *to = nullptr;
  for (const nq_tedge* edge : Ring(bnd->te))
    if (edge->pcrv && edge->pcrv->first && edge->pcrv->dim == 2) {
      if (!from) from = edge->pcrv;
      to = edge->pcrv;
    }
  if (!from) return false;
  nq_set_pt_soe_crv(from, 0, first);
  nq_set_pt_soe_crv(to, 1, last);
  return true;
}

Side locate(const nq_boundary* bnd, const double* uv, const Periods& periods) {
  const nq_mmbox* box = nq_box(bnd);
  if (!box) return Side::kOutside;
  // On a closed surface the loop may lie around another image of the point.
  Side found = Side::kOutside;
  for (int i : {0, -1, 1})
    for (int j : {0, -1, 1}) {
      if ((i && !periods.of[0]) || (j && !periods.of[1])) continue;
      const double P[2] = {uv[0] + i * periods.of[0], uv[1] + j * periods.of[1]};
      if (!(P[0] >= box->min[0] - NQ_tol_knot && P[0] <= box->max[0] + NQ_tol_knot &&
            P[1] >= box->min[1] - NQ_tol_knot && P[1] <= box->max[1] + NQ_tol_knot))
        continue;
      Walk walk(P);
      walk.run(bnd, true);
      if (walk.on()) return Side::kOn;
      if (walk.odd()) found = Side::kInside;
    }
  return found;
}

// The nearest curve on the line across the direction in which loops run around: inside is to the
// left of it.
Side locateByNearest(const nq_boundary* first, bool all, const double* uv, int dir,
                     const Periods& periods) {
  const int across = 1 - dir;
  const double period = periods.of[dir], around = periods.of[across];
  std::vector<LineHit> hits;
  for (const nq_boundary* bnd : Ring(first)) {
    if (const nq_mmbox* box = nq_box(bnd)) {
      const double lowest = std::ceil((box->min[dir] - uv[dir]) / period);
      for (int k = 0; k < 4; ++k) {
        const double value = uv[dir] + (lowest + k) * period;
        if (value <= box->max[dir]) crossLine(bnd, dir, value, hits);
      }
    }
    if (!all) break;
  }
  double above = HUGE_VAL, below = HUGE_VAL;
  int wayAbove = 0, wayBelow = 0;
  for (const LineHit& hit : hits) {
    double up = hit.at - uv[across], down = -up;
    if (around > 0) {
      up -= std::floor(up / around) * around;
      down -= std::floor(down / around) * around;
      if (std::min(up, down) <= NQ_tol_knot) return Side::kOn;
    } else if (std::abs(up) <= NQ_tol_knot) {
      return Side::kOn;
    }
    if (up >= 0 && up < above) above = up, wayAbove = hit.way;
    if (down >= 0 && down < below) below = down, wayBelow = hit.way;
  }
  // Towards greater u the left side lies at greater v; towards greater v at smaller u.
  const int left = dir == 0 ? 1 : -1;
  if (wayAbove || wayBelow) {
    const bool useAbove = wayAbove && (above <= below || !wayBelow);
    return (useAbove ? -wayAbove : wayBelow) * left > 0 ? Side::kInside : Side::kOutside;
  }
  return Side::kOutside;
}

}  // namespace

void crossLine(const nq_boundary* bnd, int dir, double value, std::vector<LineHit>& hits) {
  const nq_mmbox* box = bnd ? nq_box(bnd) : nullptr;
  if (!box || !(value >= box->min[dir] && value <= box->max[dir])) return;
  double first[2], last[2];
  if (!ends(bnd, first, last)) return;
  // A loop that runs around the surface has no closing line.
  const bool closed = wrapDirection(bnd, Periods(bnd->face ? bnd->face->srf : nullptr)) < 0;
  Walk(dir, value, hits).run(bnd, closed);
}

Periods::Periods(const nq_surface* s) {
  double d[4];
  if (nq_domain(s, d) != 0) return;
  if (s->formu > 0) of[0] = d[2] - d[0];
  if (s->formv > 0) of[1] = d[3] - d[1];
  std::copy_n(d, 2, low);
}

void Periods::bringInside(double* uv) const {
  for (int c : {0, 1})
    if (of[c] > 0 && (uv[c] < low[c] || uv[c] > low[c] + of[c]))
      uv[c] -= std::floor((uv[c] - low[c]) / of[c]) * of[c];
}

int wrapDirection(const nq_boundary* bnd, const Periods& periods) {
  double first[2], last[2];
  if (!(periods.of[0] > 0 || periods.of[1] > 0) || !ends(bnd, first, last)) return -1;
  for (int dir : {0, 1})
    if (periods.of[dir] > 0 && std::abs(last[dir] - first[dir]) > 0.5 * periods.of[dir]) return dir;
  return -1;
}

Side locate(const nq_boundary* bnd, const double* uv) {
  const Periods periods(bnd->face ? bnd->face->srf : nullptr);
  const int wrap = wrapDirection(bnd, periods);
  return wrap < 0 ? locate(bnd, uv, periods) : locateByNearest(bnd, false, uv, wrap, periods);
}

Side locate(const nq_face* face, const double* uv) {
  const Periods periods(face->srf);
  if (std::isnan(uv[0] + uv[1])) return Side::kOutside;
  if (!face->bnd) {
    double d[4];
    const bool inside = nq_domain(face->srf, d) == 0 && uv[0] >= d[0] && uv[0] <= d[2] &&
                        uv[1] >= d[1] && uv[1] <= d[3];
    return inside ? Side::kInside : Side::kOutside;
  }
  for (const nq_boundary* bnd : Ring(face->bnd))
    if (const int wrap = wrapDirection(bnd, periods); wrap >= 0)
      return locateByNearest(face->bnd, true, uv, wrap, periods);
  bool odd = false;
  for (const nq_boundary* bnd : Ring(face->bnd)) {
    const Side side = locate(bnd, uv, periods);
    if (side == Side::kOn) return side;
    odd ^= side == Side::kInside;
  }
  return odd ? Side::kInside : Side::kOutside;
}

bool trimBox(const nq_face* face, double* lo, double* hi) {
  lo[0] = lo[1] = HUGE_VAL;
  hi[0] = hi[1] = -HUGE_VAL;
  const auto add = [&](const double* P) {
    for (int c : {0, 1}) lo[c] = std::min(lo[c], P[c]), hi[c] = std::max(hi[c], P[c]);
  };
  for (const nq_boundary* bnd : Ring(face->bnd))
    for (const nq_tedge* edge : Ring(bnd->te)) {
      if (!edge->pcrv || edge->pcrv->dim != 2) continue;
      for (const nq_spline* s : Ring(edge->pcrv->first)) {
        double P[2];
        for (int end : {0, 1}) {
          nq_set_pt_soe_bs(s, end, P);
          add(P);
        }
        if (s->deg == 1) {
          for (const nq_cnd* node = s->first; node; node = node->next) add(node->crd);
          continue;
        }
        for (int c : {0, 1}) {
          const double D[2] = {1.0 - c, double(c)};
          nq_bs_pt* extremes = nullptr;
          int err = 0;
          nq_ext_dir_bs(D, s, &extremes, &err);
          for (const nq_bs_pt* x : Ring(extremes)) {
            nq_eval1_0(x->t, s, P);
            add(P);
          }
          nq_db_bs_pt(extremes);
        }
      }
    }
  if (!(lo[0] <= hi[0])) return false;
  addOpenEnds(face, lo, hi);
  return true;
}

void addOpenEnds(const nq_face* face, double* lo, double* hi) {
  const Periods periods(face->srf);
  int loops = 0, across = 0;
  for (const nq_boundary* bnd : Ring(face->bnd))
    if (const int around = wrapDirection(bnd, periods); around >= 0) ++loops, across = 1 - around;
  // Two loops bound a face on both sides; on a torus it may pass the seam between them.
  double d[4];
  if (loops % 2 == 0 && !(loops && periods.of[across] > 0)) return;
  if (nq_domain(face->srf, d) != 0) return;
  lo[across] = std::min(lo[across], d[across]);
  hi[across] = std::max(hi[across], d[2 + across]);
}

}  // namespace nqi
