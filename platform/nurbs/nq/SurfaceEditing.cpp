/*
 * Cuts, extends and joins spline surfaces, and answers questions about their knots, poles and
 * seams. An edit typically loads the surface into SurfaceArrays, takes its lines along one
 * direction as a SplineArrays, changes them as if they were a curve, puts them back and stores the
 * result. What can be refused is checked before anything is stored, so a refused edit leaves the
 * surface as it was. In the helpers, direction 0 is u and 1 is v.
 */
#include <algorithm>
#include <cmath>

#include "nq/nq_curve.h"
#include "nq/nq_surface.h"
#include "nqInternal/records/Allocation.h"
#include "nqInternal/splines/SurfaceArrays.h"

// Cutting, extending and joining surfaces.

using nqi::SplineArrays;
using nqi::SurfaceArrays;

namespace {

bool filled(const nq_surface* s) { return s && s->first && s->end; }

// A cut within the tolerance of a knot is moved onto it, so that no sliver of a span is left
// beside the knot.
double snap(const SplineArrays& b, double t) {
  for (int i = 0; i <= b.n; ++i)
    if (std::abs(b.knot(i) - t) <= NQ_tol_knot) return b.knot(i);
  return t;
}

// Writes a surface whose shape has changed.
void storeNew(nq_surface* s, const SurfaceArrays& b) {
  nqi::store(s, b);
  nq_set_formuv(s);
  nq_set_poleuv(s);
}

// Cuts to [t0, t1], which is inside the domain; false when nothing is left.
bool cut(SurfaceArrays& b, int dir, double t0, double t1) {
  const SplineArrays lines = b.along(dir);
  t0 = std::max(snap(lines, t0), lines.start());
  t1 = std::min(snap(lines, t1), lines.end());
  // Written with a negation so that NaN is refused as well.
  if (!(t1 - t0 >= NQ_tol_knot)) return false;
  // With the full range the arrays stay untouched.
  if (t0 != lines.start() || t1 != lines.end()) b.setAlong(dir, nqi::part(lines, t0, t1));
  return true;
}

// The knots of b need no look of their own at the ends, as they equal those of a. Clamped means
// here that the outermost knots are also the ends of the domain.
bool haveSameClampedKnots(const SurfaceArrays& a, const SurfaceArrays& b, int dir) {
  return a.deg[dir] == b.deg[dir] && a.t[dir] == b.t[dir] && a.t[dir].front() == a.knot(dir, 0) &&
         a.t[dir].back() == a.knot(dir, a.n[dir]);
}

// Serves the three functions that extend a surface; atEnd chooses the upper end of the domain over
// the lower one.
int moveEnd(nq_surface* s, int dir, double t, bool atEnd) {
  if (!filled(s)) return -1;
  SurfaceArrays b = nqi::load(s);
  SplineArrays lines = b.along(dir);
  if (!nqi::moveEnd(lines, t, atEnd)) return -1;
  b.setAlong(dir, lines);
  nqi::write(s, b);
  nq_set_formuv(s);
  nq_set_poleuv(s);
  return 0;
}

}  // namespace

int nq_srf_transfer(nq_surface* from, nq_surface* to) {
  if (!from || !to || from == to) return -1;
  // The target keeps its own tag; everything else comes from the source.
  const int tag = to->tag;
  nqi::storeRelease(&to->store);
  *to = *from;
  to->tag = tag;
  // The storage now belongs to the target alone, so the source is left empty and must not point to
  // it any more.
  from->store = nullptr;
  from->first = from->end = nullptr;
  from->nsu = from->nsv = from->boxed = 0;
  return 0;
}

// Gives both surfaces the same degrees and knots in u and v. status is written only when the input
// is refused.
int nq_srf_compat(nq_surface** a, nq_surface** b, int* status) {
  if (!a || !b || !filled(*a) || !filled(*b) || (*a)->dim != (*b)->dim) {
    if (status) *status = 1;
    return -1;
  }
  SurfaceArrays A = nqi::load(*a), B = nqi::load(*b);
  // If one has weights, the other gets them too, so that both nets have points of the same kind.
  if (A.rat || B.rat) {
    nqi::makeRational(A);
    nqi::makeRational(B);
  }
  for (int dir : {0, 1}) {
    if (haveSameClampedKnots(A, B, dir)) continue;
    SplineArrays x = A.along(dir), y = B.along(dir);
    nqi::makeCompatible(x, y);
    A.setAlong(dir, x);
    B.setAlong(dir, y);
  }
  nqi::store(*a, A);
  nqi::store(*b, B);
  return 0;
}

int nq_srf_crv_knots(nq_surface* s, const nq_spline* c, int dir) {
  if (!filled(s) || !c || !c->first || dir < 0 || dir > 1) return -1;
  // Equal degree and count are taken as enough; the knots themselves are not compared.
  if (c->deg == (dir ? s->degv : s->degu) && c->n == (dir ? s->nsv : s->nsu)) return 0;
  SplineArrays b = nqi::load(c);
  const double t0 = dir ? *s->first->kv : *s->first->ku, t1 = dir ? *s->end->kv : *s->end->ku;
  if (!(b.start() < b.end()) || !(t0 < t1)) return -1;
  // The curve's knots are stretched to the domain of the surface: a knot at 0.25 of 0 to 1 becomes
  // 2 on 0 to 8.
  nqi::mapTo(b, t0, t1);
  SurfaceArrays net = nqi::load(s);
  SplineArrays lines = net.along(dir);
  for (const nqi::KnotRun& run : nqi::knotRuns(b))
    if (run.t > t0 && run.t < t1) nqi::insert(lines, run.t, run.mult);
  net.setAlong(dir, lines);
  nqi::store(s, net);
  return 0;
}

int nq_srf_knmeu(double u0, double u1, nq_surface* s) {
  if (!filled(s)) return -1;
  SurfaceArrays b = nqi::load(s);
  SplineArrays lines = b.along(0);
  const bool whole =
      std::abs(u0 - lines.start()) <= NQ_tol_knot && std::abs(u1 - lines.end()) <= NQ_tol_knot;
  if (!whole && !(u1 - u0 >= NQ_tol_knot)) return -1;
  // Clamping the whole domain turns form 2 into 1. After a real cut the form is determined anew
  // below, once the surface is stored.
  const int form = whole && lines.form == 2 ? 1 : lines.form;
  if (whole)
    nqi::clamp(lines);
  else
    lines = nqi::part(lines, u0, u1);
  b.setAlong(0, lines);
  b.form[0] = form;
  nqi::store(s, b);
  if (!whole) nq_set_formuv(s);
  return 0;
}

// Splits at t: s keeps the part below and rest gets the part above. Here dir = 1 means u and any
// other value v, unlike in the helpers.
int nq_srf_div(double t, int dir, nq_surface** s, nq_surface** rest) {
  *rest = nullptr;
  if (!s || !filled(*s) || std::isnan(t)) return -1;
  const int along = dir == 1 ? 0 : 1;
  const SurfaceArrays b = nqi::load(*s);
  const SplineArrays lines = b.along(along);
  // Nothing lies below t, so the whole surface moves to rest and *s becomes null.
  if (t <= lines.start() + NQ_tol_knot) {
    std::swap(*s, *rest);
    return 0;
  }
  // Nothing lies above t, so s stays whole and rest stays null.
  if (t >= lines.end() - NQ_tol_knot) return 0;
  SurfaceArrays below = b, above = b;
  if (!cut(below, along, lines.start(), t) || !cut(above, along, t, lines.end())) return -1;
  *rest = nqi::create<nq_surface>(NQ_K_SRF);
  (*rest)->tag = (*s)->tag;
  storeNew(*rest, above);
  storeNew(*s, below);
  return 0;
}

// Appends b to a in u. On success b is deleted, and a holds the joined surface.
int nq_srf_mrg_u(nq_surface** a, nq_surface** b) {
  if (!a || !b || !filled(*a) || !filled(*b) || *a == *b || (*a)->dim != (*b)->dim) return -1;
  SurfaceArrays A = nqi::load(*a), B = nqi::load(*b);
  if (A.rat || B.rat) {
    nqi::makeRational(A);
    nqi::makeRational(B);
  }
  // The lines in v must agree first, so that the rows of both nets have equally many points to
  // join.
  SplineArrays x = A.along(1), y = B.along(1);
  nqi::makeCompatible(x, y);
  A.setAlong(1, x);
  B.setAlong(1, y);
  x = A.along(0);
  y = B.along(0);
  // Only the ends that meet are clamped, so that the nets end exactly at the joint.
  nqi::clamp(x, false, true);
  nqi::clamp(y, true, false);
  if (A.rat) {  // the same weights on both sides of the joint
    // Scaling coordinates and weights by one factor leaves the shape alone. If a ends with weight
    // 2 and b begins with 0.5, f is 4. The factor comes from the first point of each row at the
    // joint.
    const double f = x.point(x.points() - 1)[A.dim] / y.point(0)[A.dim];
    for (double& value : y.P) value *= f;
  }
  nqi::join(x, std::move(y));
  A.setAlong(0, x);
  storeNew(*a, A);
  nq_delete(b);
  return 0;
}

int nq_srf_sub_trim(const double* lo, const double* hi, nq_surface* s) {
  if (!filled(s) || !lo || !hi) return -1;
  SurfaceArrays b = nqi::load(s);
  // The corners may come in any order, since the smaller value is taken as the start in each
  // direction.
  for (int dir : {0, 1})
    if (!cut(b, dir, std::min(lo[dir], hi[dir]), std::max(lo[dir], hi[dir]))) return -1;
  storeNew(s, b);
  return 0;
}

// The source stays as it is; the caller owns the part that is returned.
nq_surface* nq_srf_sub_uvbox(const double* lo, const double* hi, const nq_surface* s) {
  nq_surface* part = nq_srf_copy(s);
  if (nq_srf_sub_trim(lo, hi, part) != 0) nq_delete(&part);
  return part;
}

int nq_srf_xtd_u_right(nq_surface* s, double u) { return moveEnd(s, 0, u, true); }
int nq_srf_xtd_u_left(nq_surface* s, double u) { return moveEnd(s, 0, u, false); }
int nq_srf_xtd_v_up(nq_surface* s, double v) { return moveEnd(s, 1, v, true); }

// Returns a copy with a knot added in the middle of each direction that is closed and has a single
// span. Null also means that no such direction was found, so the caller then goes on with s
// itself.
nq_surface* nq_srf_avoid_closed_single_span(const nq_surface* s) {
  if (!filled(s)) return nullptr;
  const bool u = nq_n_spu_in_srf(s) == 1 && nq_q_srf_clsd_u(s);
  int spans = 0;
  for (const nq_snd* node = s->first; node != nullptr && node->nv; node = node->nv)
    spans += *node->nv->kv - *node->kv > NQ_tol_knot && *node->kv < *s->end->kv;
  const bool v = spans == 1 && nq_q_srf_clsd_v(s);
  if (!u && !v) return nullptr;
  nq_surface* copy = nq_srf_copy(s);
  double d[4];
  nq_domain(s, d);
  // The domain is ordered u0, v0, u1, v1, so a u range of 0 to 4 gets its knot at 2.
  if (u) nq_srf_add_knu(0.5 * (d[0] + d[2]), 1, copy, NQ_tol_knot);
  if (v) nq_srf_add_knv(0.5 * (d[1] + d[3]), 1, copy, NQ_tol_knot);
  return copy;
}

// ---- Questions

int nq_dom_def_srf(const nq_surface* s, double* d) { return nq_domain(s, d); }

int nq_mlt_kn_srf(const nq_snd* node, int dir) {
  if (!node) return 0;
  int n = 1;
  if (dir == 0) {
    // The pointers are compared, not the values: nodes count as the same knot only if they share
    // one stored number. The node may be any one of the run, since both sides are searched.
    for (const nq_snd* x = node; x->nu && x->nu->ku == node->ku; x = x->nu) ++n;
    for (const nq_snd* x = node; x->pu && x->pu->ku == node->ku; x = x->pu) ++n;
  } else {
    for (const nq_snd* x = node; x->nv && x->nv->kv == node->kv; x = x->nv) ++n;
    for (const nq_snd* x = node; x->pv && x->pv->kv == node->kv; x = x->pv) ++n;
  }
  return n;
}

int nq_n_spu_in_srf(const nq_surface* s) {
  int n = 0;
  if (!filled(s)) return 0;
  const nq_snd* node = s->first;
  // Steps between repeated knots add nothing: 0, 1, 1, 2 has two spans.
  for (int i = 0; i < s->nsu; ++i, node = node->nu) n += *node->nu->ku - *node->ku > NQ_tol_knot;
  return n;
}

// The answer is a set of bits: 1 for the start of u, 2 for its end, 4 for the start of v and 8 for
// its end. At a corner several can be set.
int nq_q_srf_at_pole(const double* uv, const nq_surface* s) {
  double d[4];
  if (!uv || nq_domain(s, d) != 0) return 0;
  const bool on[4] = {std::abs(uv[0] - d[0]) <= NQ_tol_knot, std::abs(uv[0] - d[2]) <= NQ_tol_knot,
                      std::abs(uv[1] - d[1]) <= NQ_tol_knot, std::abs(uv[1] - d[3]) <= NQ_tol_knot};
  // Translates the order of the bits into the edge numbers that nq_q_srf_sing takes.
  constexpr int kEdges[4] = {3, 1, 0, 2};
  int poles = 0;
  for (int i = 0; i < 4; ++i)
    if (on[i] && nq_q_srf_sing(s, kEdges[i])) poles |= 1 << i;
  return poles;
}

void nq_q_seam_P(const nq_surface* s, const double* uv, int* onU, int* onV) {
  double d[4];
  *onU = *onV = 0;
  if (!uv || nq_domain(s, d) != 0) return;
  const auto atEnd = [](double t, double a, double b) {
    return std::abs(t - a) <= NQ_tol_knot || std::abs(t - b) <= NQ_tol_knot;
  };
  *onU = atEnd(uv[0], d[0], d[2]) && nq_q_srf_clsd_u(s) != 0;
  *onV = atEnd(uv[1], d[1], d[3]) && nq_q_srf_clsd_v(s) != 0;
}

namespace {

// With knots 0, 1 and 2, t = 1.4 gives 1 downwards and 2 upwards. A t within the tolerance of a
// knot gives that knot both ways, and one outside the domain gives the nearer end.
double nearestKnot(double t, int dir, const nq_surface* s, bool down) {
  if (!filled(s)) return t;
  const nq_snd* node = s->first;
  double best = dir ? *node->kv : *node->ku;
  for (int i = 0; i < (dir ? s->nsv : s->nsu); ++i) {
    if (!down && best >= t - NQ_tol_knot) return best;
    node = dir ? node->nv : node->nu;
    const double next = dir ? *node->kv : *node->ku;
    if (down && next > t + NQ_tol_knot) return best;
    best = next;
  }
  return best;
}

}  // namespace

double nq_adjust_trim_srf_knot_down(double t, int dir, const nq_surface* s) {
  return nearestKnot(t, dir, s, true);
}
double nq_adjust_trim_srf_knot_up(double t, int dir, const nq_surface* s) {
  return nearestKnot(t, dir, s, false);
}

int nq_q_box_x_pln(const nq_mmbox* box, const double* P, const double* N) {
  if (!box || !P || !N) return 0;
  // The corners that lie farthest along N and against it.
  double low = 0, high = 0;
  // Each axis adds its smaller and its larger share, which gives the extreme corners without
  // visiting all eight. N need not have length 1, as only the signs matter.
  for (int i = 0; i < 3; ++i) {
    const double a = (box->min[i] - P[i]) * N[i], b = (box->max[i] - P[i]) * N[i];
    low += std::min(a, b);
    high += std::max(a, b);
  }
  // A box that just touches the plane counts as crossed.
  return low <= 0 && high >= 0;
}

double nq_q_vda_G2_deviation(double ka, double kb, double zero, double rmax, int, int* status) {
  if (status) *status = 0;
  // Curvatures flatter than this count as 0: rmax = 100 makes that anything below 0.01, unless
  // zero is larger.
  const double least = std::max(zero, rmax > 0 ? 1 / rmax : 0);
  if (std::abs(ka) < least) ka = 0;
  if (std::abs(kb) < least) kb = 0;
  const double sum = std::abs(ka) + std::abs(kb);
  // The difference relative to the mean size, from 0 to 2: curvatures 1 and 3 give 2 * 2 / 4 = 1,
  // and opposite signs give 2.
  return sum > 0 ? 2 * std::abs(ka - kb) / sum : 0;
}
