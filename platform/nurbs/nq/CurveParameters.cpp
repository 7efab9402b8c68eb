#include "nq/Ring.h"
#include "nq/nq_curve.h"
#include "nqInternal/records/Allocation.h"
#include "nqInternal/splines/SplineArrays.h"

namespace {

// Applies f to every knot value of a spline once.
template <class F>
void changeKnots(nq_spline* s, F f) {
  nq_cnd* node = s->first;
  while (node->prev) node = node->prev;
  for (; node; node = node->next)
    if (!node->prev || node->kn != node->prev->kn) *node->kn = f(*node->kn);
}

// Maps [from, to], which may reach beyond the spline, onto [t0, t1]; the ends are exact.
void mapKnots(nq_spline* s, double from, double to, double t0, double t1) {
  const double f = (t1 - t0) / (to - from);
  changeKnots(s, [&](double t) { return t == to ? t1 : t0 + (t - from) * f; });
}

}  // namespace

int nq_bs_chv_ln(nq_spline* s, double t0, double t1) {
  double d[2];
  if (nq_domain(s, d) != 0 || !(t0 < t1) || !(d[0] < d[1])) return -1;
  mapKnots(s, d[0], d[1], t0, t1);
  return 0;
}
int nq_bs_chv_ln01(nq_spline* s) { return nq_bs_chv_ln(s, 0, 1); }

int nq_crv_chv_ln(nq_curve* c, double t0, double t1) {
  double d[2];
  if (nq_domain(c, d) != 0 || !(t0 < t1) || !(d[0] < d[1])) return -1;
  for (nq_spline* s : nqi::Ring(c->first)) mapKnots(s, d[0], d[1], t0, t1);
  return 0;
}

int nq_bs_re_par(nq_spline* s, double t0) {
  double d[2];
  if (nq_domain(s, d) != 0) return -1;
  const double by = t0 - d[0];
  if (by != 0) changeKnots(s, [&](double t) { return t == d[0] ? t0 : t + by; });
  return 0;
}

int nq_crv_re_par(nq_curve* c, double t0) {
  if (!c || !c->first) return -1;
  for (nq_spline* s : nqi::Ring(c->first)) {
    if (nq_bs_re_par(s, t0) != 0) return -1;
    t0 = *s->end->kn;
  }
  return 0;
}

int nq_bs_rev_dir(nq_spline* s) {
  if (!s || !s->first) return -1;
  nqi::SplineArrays b = nqi::loadRaw(s);
  nqi::reverse(b);
  nqi::storeRaw(s, b);
  return 0;
}
int nq_bs_dir_rev(nq_spline* s) { return nq_bs_rev_dir(s); }

int nq_crv_rev_dir(nq_curve* c) {
  if (!c || !c->first) return -1;
  nq_spline* reversed = nullptr;
  while (nq_spline* s = c->first) {
    c->first = s->next == s ? nullptr : s->next;
    nqi::unlink(s);
    nq_bs_rev_dir(s);
    if (reversed)
      nqi::link<nq_spline>(s, reversed, nullptr);
    else
      reversed = s;
    reversed = s;
  }
  c->first = reversed;
  return 0;
}
int nq_crv_dir_rev(nq_curve* c) { return nq_crv_rev_dir(c); }

int nq_bsp_loop_right(nq_spline* s) {
  if (!s || !s->first || s->form != 2) return -1;
  nq_cnd *left = s->first, *last = s->first, *source = s->first;
  while (left->prev) left = left->prev;
  while (last->next) last = last->next;
  for (int i = 0; i < s->deg; ++i) source = source->next;  // reappears one period later
  const double step = *source->kn - *source->prev->kn;
  const int width = s->dim + (s->rat ? 1 : 0);

  nq_cnd* first = s->first->next;
  double* crd = s->first->crd;
  s->first->crd = nullptr;
  nq_V_copy(source->crd, crd, width);
  left->next->prev = nullptr;
  if (step <= 0)
    left->kn = last->kn;
  else if (left->next->kn == left->kn)
    left->kn = nqi::storeAllocate<double>(&s->store, 1);
  *left->kn = *last->kn + step;
  left->crd = crd;
  left->next = nullptr;
  left->prev = last;
  last->next = left;
  s->first = first;
  s->end = s->end->next;
  s->boxed = 0;
  return 0;
}
