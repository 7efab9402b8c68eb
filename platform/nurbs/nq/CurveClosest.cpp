/*
 * Finds the parameter where a curve comes nearest to a point, and where two splines come nearest
 * to each other. For a point there are two ways: a search over all spans, which needs no start
 * value, and a Newton iteration from the caller's *t, which may settle in a local minimum. The
 * public functions choose between them or fall back from one to the other. Two splines are handled
 * only by iteration from given parameters. Most functions return 0 for success and -1 for failure,
 * but the nq_cls_pt functions return 1 when a point was found.
 */
#include <algorithm>
#include <cmath>
#include <numeric>
#include <vector>

#include "nq/Ring.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"
#include "nqInternal/records/Allocation.h"
#include "nqInternal/search/SpanSearch.h"
#include "nqInternal/splines/BezierArc.h"

// Closest points of curves and the extremes of the distance between two curves.

using nqi::NearestOnCurve;
using nqi::SplineArrays;

namespace {

// Squared distance of P from the box of the points that span k depends on.
double boxDistance2(const SplineArrays& b, int k, const double* P) {
  // With positive weights a span stays inside the box of its points, so this is a lower bound for
  // its squared distance and can rule the span out.
  double d2 = 0;
  for (int c = 0; c < b.dim; ++c) {
    double low = HUGE_VAL, high = -HUGE_VAL;
    for (int i = k; i <= k + b.deg; ++i) {
      const double x = b.point(i)[c] / (b.rat ? b.point(i)[b.dim] : 1);
      low = std::min(low, x);
      high = std::max(high, x);
    }
    // Per axis this is the gap to the box, or 0 inside it. With low = 2 and high = 5, P = 1 gives
    // 1 and P = 3 gives 0.
    const double d = std::max({low - P[c], P[c] - high, 0.0});
    d2 += d * d;
  }
  return d2;
}

// Spans are tried in order of their lower bound, so a near one is likely to shrink best early.
// Because best is passed in, a result from one spline of a curve also prunes the spans of the
// next.
void search(const nq_spline* s, const double* P, NearestOnCurve& best) {
  const SplineArrays b = nqi::load(s);
  struct Span {
    int k;
    double bound;
  };
  std::vector<Span> spans;
  for (int k = 0; k < b.n; ++k)
    if (b.knot(k) < b.knot(k + 1)) spans.push_back({k, boxDistance2(b, k, P)});
  std::ranges::sort(spans, [](const Span& x, const Span& y) {
    return x.bound < y.bound || (x.bound == y.bound && x.k < y.k);
  });
  for (const Span& span : spans) {
    // The list is sorted, so once one bound cannot beat the best distance, none after it can
    // either.
    if (span.bound >= best.d2) break;
    searchSpan(b, span.k, P, best);
  }
}

int searchAll(const nq_ob* c, const double* P, double* t) {
  if (!c || !P) return -1;
  NearestOnCurve best;
  if (c->kind == NQ_K_BS && static_cast<const nq_spline*>(c)->first)
    search(static_cast<const nq_spline*>(c), P, best);
  if (c->kind == NQ_K_CRV)
    for (const nq_spline* s : nqi::Ring(static_cast<const nq_curve*>(c)->first))
      if (s->first) search(s, P, best);
  // The negated comparison treats a NaN distance as not found, just like an untouched HUGE_VAL.
  if (!(best.d2 < HUGE_VAL)) return -1;
  *t = best.t;
  return 0;
}

int dimension(const nq_ob* c) {
  switch (nq_id_object(c)) {
    case NQ_K_BS:
      return static_cast<const nq_spline*>(c)->dim;
    case NQ_K_CRV:
      if (const nq_spline* s = static_cast<const nq_curve*>(c)->first) return s->dim;
  }
  return 0;
}

// Whatever is not a spline is read as a curve here, so other kinds of object must be ruled out
// first. searchNear does that with dimension, which gives 0 for them.
bool closed(const nq_ob* c) {
  const int form = c->kind == NQ_K_BS ? static_cast<const nq_spline*>(c)->form
                                      : static_cast<const nq_curve*>(c)->form;
  return form == 1 || form == 2;
}

// Newton on the squared distance, each step shortened until it gets nearer. 0 when it ends in a
// minimum, which may be an end or a corner.
int searchNear(const nq_ob* c, const double* P, int steps, double* t) {
  const int dim = dimension(c);
  double d[2];
  if (dim < 1 || nq_domain(c, d) != 0 || !P) return -1;
  nqi::Scratch<32> out(3 * dim);
  double *D = out, *D1 = D + dim, *D2 = D1 + dim;
  // Besides returning the squared distance, this leaves the offset from P in D and the derivatives
  // in D1 and D2. The loop reads them as the values at the current parameter.
  const auto distance2 = [&](double at) {
    nq_eval1_2(at, c, D, D1, D2);
    nq_V_AmB(D, P, D, dim);
    return nq_v_dot(D, D, dim);
  };
  const bool wraps = closed(c);
  double at = std::clamp(*t, d[0], d[1]), here = distance2(at);
  if (std::isnan(here)) return -1;
  for (int i = 0; i < steps; ++i) {
    const double slope = nq_v_dot(D, D1, dim), speed2 = nq_v_dot(D1, D1, dim);
    const double bend = speed2 + nq_v_dot(D, D2, dim);
    if (!(speed2 > 0)) return -1;
    // bend is half the second derivative of the squared distance. On a circle of radius 5 by
    // angle, speed2 is 25; at (5, 0) with P = (4, 0) bend is 25 - 5 = 20 and is used. With P =
    // (-4, 0) it is 25 - 45 = -20, which would lead uphill, so speed2 replaces it.
    double step = -slope / (bend > 0.1 * speed2 ? bend : speed2);
    const double least = 0.1 * NQ_tol_knot;
    double next = at, there = here;
    for (int half = 0; half < 40; ++half, step *= 0.5) {
      next = at + step;
      // On a closed curve a step past one end continues from the other: over 0 to 10, -1 becomes
      // 9. A step longer than a whole period is still clamped afterwards.
      if (wraps && next < d[0]) next += d[1] - d[0];
      if (wraps && next > d[1]) next -= d[1] - d[0];
      next = std::clamp(next, d[0], d[1]);
      there = distance2(next);
      if (there <= here) break;
    }
    const double moved = std::abs(next - at);
    if (there <= here) {
      at = next;
      here = there;
    } else {
      distance2(at);
    }
    *t = at;
    // Stops when no shortened step gets nearer, or when the step is negligible as a parameter or
    // as a distance. A step clamped at an end has length 0 and so counts as converged.
    if (there > here || moved <= least || moved * std::sqrt(speed2) <= 1e-4 * NQ_tol_dist) return 0;
  }
  return -1;
}

}  // namespace

// A positive opt is the number of Newton steps allowed from *t. Otherwise *t is output only and
// all spans are searched.
int rma_clspt_crv(const nq_ob* c, const double* P, int opt, double* t) {
  return opt > 0 ? searchNear(c, P, opt, t) : searchAll(c, P, t);
}

int nq_cls_pt_bs(const nq_spline* s, const double* P, double* t, int* status) {
  const int found = searchAll(s, P, t) == 0;
  if (!found && status) *status = 1;
  return found;
}
int nq_cls_pt_crv(const nq_curve* c, const double* P, double* t) { return searchAll(c, P, t) == 0; }

int NQI_getClosestPoint(const nq_spline* s, const double* P, int opt, double* t) {
  // *t serves as the start value here. If the iteration fails, the full search below no longer
  // depends on it.
  if (opt == 1 && searchNear(s, P, 40, t) == 0) return 0;
  return searchAll(s, P, t);
}

int nq_md_pebs_pt_it(const double* P, const nq_tedge* edge, double* t) {
  if (!edge) return -1;
  // An edge without a curve of its own uses that of its twin.
  const nq_curve* c = edge->crv || !edge->twin ? edge->crv : edge->twin->crv;
  return searchNear(c, P, 40, t);
}

int nq_extr_bs_bs_it(const nq_spline* a, const nq_spline* b, double* t1, double* t2) {
  double da[2], db[2];
  if (nq_domain(a, da) != 0 || nq_domain(b, db) != 0 || a->dim != b->dim) return -1;
  return nqi::approach(a, da, b, db, t1, t2);
}

// The limits da and db are parameters, so an approach can be confined to parts of the splines.
// Both must have the same dimension, as only that of a is read.
int nqi::approach(const nq_spline* a, const double* da, const nq_spline* b, const double* db,
                  double* t1, double* t2) {
  const int dim = a->dim;
  nqi::Scratch<32> out(7 * dim);
  double *A = out, *A1 = A + dim, *A2 = A1 + dim, *B = A2 + dim, *B1 = B + dim, *B2 = B1 + dim;
  double* D = B2 + dim;
  double x = std::clamp(*t1, da[0], da[1]), y = std::clamp(*t2, db[0], db[1]);
  for (int step = 0; step < 50; ++step) {
    double *const As[] = {A1, A2}, *const Bs[] = {B1, B2};
    // At the right end the derivatives are taken from the left, where the curve still has a span.
    nq_eval1_n(x, a, x == da[1] ? -1 : 1, 2, A, As);
    nq_eval1_n(y, b, y == db[1] ? -1 : 1, 2, B, Bs);
    nq_V_AmB(A, B, D, dim);
    // These are half the partial derivatives of the squared distance; fy has the minus sign
    // because B is subtracted in D.
    const double fx = nq_v_dot(D, A1, dim), fy = -nq_v_dot(D, B1, dim);
    const double aa = nq_v_dot(A1, A1, dim), bb = nq_v_dot(B1, B1, dim);
    const double ab = -nq_v_dot(A1, B1, dim);
    double hx = aa + nq_v_dot(D, A2, dim), hy = bb - nq_v_dot(D, B2, dim);
    // Where the distance does not curve upwards in both directions, drop the second derivatives:
    // that step still goes downhill.
    if (!(hx > 0 && hy > 0 && hx * hy > ab * ab)) hx = aa, hy = bb;
    // A bound that the other equation pushes against is held.
    const bool holdX = (x == da[0] && fx > 0) || (x == da[1] && fx < 0);
    const bool holdY = (y == db[0] && fy > 0) || (y == db[1] && fy < 0);
    double dx = 0, dy = 0;
    if (!holdX && !holdY) {
      if (!nq_slv_2x2(hx, ab, ab, hy, -fx, -fy, &dx, &dy)) {  // parallel: move one only
        if (!(aa > 0)) return -1;
        dx = -fx / aa;
      }
    } else if (!holdX) {
      if (!(hx > 0)) return -1;
      dx = -fx / hx;
    } else if (!holdY) {
      if (!(hy > 0)) return -1;
      dy = -fy / hy;
    }
    const double nx = std::clamp(x + dx, da[0], da[1]), ny = std::clamp(y + dy, db[0], db[1]);
    // Parameter steps are multiplied by the speeds to give a length in space, comparable with the
    // distance tolerance. If both parameters are held, it is 0 and the iteration ends.
    const double moved = std::abs(nx - x) * std::sqrt(aa) + std::abs(ny - y) * std::sqrt(bb);
    x = nx;
    y = ny;
    if (std::isnan(moved)) return -1;
    // Far from the origin, the points' own rounding keeps the steps from getting shorter.
    if (moved <= std::max(1e-4 * NQ_tol_dist, 100 * NQ_tol_mach * nq_v_len(A, dim))) {
      *t1 = x;
      *t2 = y;
      // 1 tells the caller that a limit held at least one parameter, so the offset need not be
      // perpendicular to both curves.
      return holdX || holdY ? 1 : 0;
    }
  }
  return -1;
}
