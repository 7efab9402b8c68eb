/*
 * Changes splines in place so that two of them share their knots or full structure, or so that one
 * gains or loses a coordinate or its weights. Knots are either inserted directly into the node
 * lists, or both splines are loaded into arrays, made compatible there and stored back. Every
 * change of dimension or weight runs through changePoints, which rewrites all points in a new
 * layout. Unusable input gives -1.
 */
#include <algorithm>
#include <cmath>

#include "nq/Ring.h"
#include "nq/nq_curve.h"
#include "nqInternal/splines/SplineArrays.h"

// Making two splines alike; dimensions and weights.

using nqi::SplineArrays;

namespace {

// Only the dimension has to agree; degree and weights may differ.
bool alike(const nq_spline* a, const nq_spline* b) {
  return a && b && a->first && b->first && a->dim == b->dim;
}

// The first node of the inner knot within eps of t, or null.
nq_cnd* innerKnot(const nq_spline* s, double t, double eps) {
  // Comparing the kn pointers instead of the values skips nodes that share the storage of an end
  // knot, so an end is never taken for an inner knot.
  for (nq_cnd* node = s->first->next; node && node != s->end; node = node->next)
    if (node->kn != s->first->kn && node->kn != s->end->kn && std::abs(*node->kn - t) <= eps)
      return node;
  return nullptr;
}

// Gives `to` the inner knots of `from`, with their multiplicity or once.
void addKnots(const nq_spline* from, nq_spline* to, double eps, bool multiplicities) {
  const SplineArrays b = nqi::load(from);
  const std::vector<nqi::KnotRun> runs = nqi::knotRuns(b);
  // The first and last runs are left out. Writing i + 1 < size() keeps the unsigned count from
  // wrapping when there are no runs.
  for (size_t i = 1; i + 1 < runs.size(); ++i)
    nq_bs_add_knot(runs[i].t, multiplicities ? runs[i].mult : 1, to, eps);
}

}  // namespace

int nq_bs_kn_refine_eps(nq_spline* a, nq_spline* b, double eps) {
  if (!alike(a, b)) return -1;
  // Knots of b are first moved onto those of a within eps, so the insertions below meet equal
  // values. With eps 1e-6, 0.5000001 in b becomes the 0.5 of a instead of remaining as a near
  // duplicate.
  for (nq_cnd* node = b->first->next; node && node != b->end; node = node->next)
    if (const nq_cnd* same = innerKnot(a, *node->kn, eps); same && node->kn != b->end->kn)
      *node->kn = *same->kn;
  addKnots(a, b, eps, false);
  addKnots(b, a, eps, false);
  return 0;
}

int nq_bs_knmlt_compat_eps(nq_spline* a, nq_spline* b, double eps) {
  if (!alike(a, b)) return -1;
  addKnots(a, b, eps, true);
  addKnots(b, a, eps, true);
  return 0;
}

int nq_bs_compat_eps(nq_spline* a, nq_spline* b, double epsk, double) {
  if (!alike(a, b)) return -1;
  SplineArrays A = nqi::load(a), B = nqi::load(b);
  // Empty domains are refused, and the negated form refuses NaN ends as well. Up to the store
  // calls only the array copies change.
  if (!(A.start() < A.end()) || !(B.start() < B.end())) return -1;
  nqi::makeCompatible(A, B, epsk);
  nqi::store(a, A);
  nqi::store(b, B);
  return 0;
}
int nq_bs_compat(nq_spline* a, nq_spline* b) {
  return nq_bs_compat_eps(a, b, NQ_tol_knot, NQ_tol_dist);
}

// ---- Dimension and weight

namespace {

// Builds every point anew; f writes `dim` coordinates and with `rat` the weight.
template <class F>
void changePoints(nq_spline* s, int dim, int rat, F f) {
  const SplineArrays raw = nqi::loadRaw(s);
  SplineArrays b = raw;
  // In the raw arrays the weight counts as one more coordinate, so a rational spline in three
  // dimensions has points of width 4.
  b.dim = dim + rat;
  b.P.resize(size_t(b.points()) * b.dim);
  for (int i = 0; i < b.points(); ++i) f(raw.point(i), b.point(i));
  s->dim = dim;
  s->rat = rat;
  nqi::storeRaw(s, b);
}

}  // namespace

int nq_bs_dim_up(nq_spline* s, double v) {
  if (!s || !s->first) return -1;
  const int dim = s->dim, rat = s->rat;
  // The weight stays last: (x, y, w) becomes (x, y, v, w).
  changePoints(s, dim + 1, rat, [&](const double* from, double* to) {
    std::copy_n(from, dim, to);
    to[dim] = v;
    if (rat) to[dim + 1] = from[dim];
  });
  return 0;
}

int nq_bs_dim_down(nq_spline* s, int dim) {
  if (!s || !s->first || dim < 1 || dim > s->dim) return -1;
  const int old = s->dim;
  int rat = s->rat;
  // Asking for the present dimension only tries to remove the weights. That happens when all agree
  // with the first within a relative tolerance; otherwise the spline stays rational and the result
  // is still 0.
  if (dim == old) {
    if (!rat) return 0;
    for (const nq_cnd* node = s->first; node && node->crd; node = node->next)
      if (std::abs(node->crd[dim] - s->first->crd[dim]) > NQ_tol_mach10 * s->first->crd[dim])
        return 0;
    rat = 0;  // equal weights do nothing
  }
  changePoints(s, dim, rat, [&](const double* from, double* to) {
    std::copy_n(from, dim, to);
    if (rat) to[dim] = from[old];
  });
  return 0;
}

int nq_crv_dim_down(nq_curve* c, int dim) {
  if (!c || !c->first) return -1;
  // A spline with fewer than dim coordinates ends the loop with -1, before the dimension of the
  // curve is changed.
  for (nq_spline* s : nqi::Ring(c->first))
    if (nq_bs_dim_down(s, dim) != 0) return -1;
  c->dim = dim;
  c->boxed = 0;
  return 0;
}

int nq_bs_make_rat(nq_spline* s) {
  if (!s || !s->first) return -1;
  if (s->rat) return 0;
  const int dim = s->dim;
  // A weight of 1 on every point leaves the shape as it was.
  changePoints(s, dim, 1, [&](const double* from, double* to) {
    std::copy_n(from, dim, to);
    to[dim] = 1;
  });
  return 0;
}
