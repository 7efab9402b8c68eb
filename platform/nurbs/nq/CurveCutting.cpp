#include <cmath>

#include "nq/Ring.h"
#include "nq/nq_curve.h"
#include "nqInternal/splines/SplineArrays.h"

using nqi::SplineArrays;

namespace {

// The knot within the tolerance of t, so that cutting leaves no sliver, else t.
double snap(const SplineArrays& b, double t) {
  for (int i = 0; i <= b.n; ++i)
    if (std::abs(b.knot(i) - t) <= NQ_tol_knot) return b.knot(i);
  return t;
}

}  // namespace

nq_spline* nq_bs_div(double t, nq_spline* s) {
  double d[2];
  if (nq_domain(s, d) != 0 || !(t > d[0] + NQ_tol_knot)) return nullptr;
  if (t >= d[1] - NQ_tol_knot) return s;
  const SplineArrays b = nqi::load(s);
  t = snap(b, t);
  SplineArrays before = nqi::part(b, d[0], t), after = nqi::part(b, t, d[1]);
  before.form = after.form = 0;
  nq_spline* first = nqi::make(before);
  first->tag = s->tag;
  nqi::store(s, after);
  nqi::link<nq_spline>(first, s, nullptr);
  return first;
}

nq_curve* nq_crv_div(double t, nq_curve* c) {
  double d[2];
  if (nq_domain(c, d) != 0 || !(t > d[0] + NQ_tol_knot)) return nullptr;
  if (t >= d[1] - NQ_tol_knot) return c;
  nq_curve* before = nq_bld_crv(c->dim);
  while (nq_spline* s = c->first) {
    const double start = *s->first->kn, end = *s->end->kn;
    if (t <= start + NQ_tol_knot) break;
    nq_spline* part = s;
    if (t < end - NQ_tol_knot) {
      part = nq_bs_div(t, s);
    } else {
      c->first = s->next == s ? nullptr : s->next;
      --c->n;
    }
    nqi::unlink(part);
    nqi::append(before->first, part);
    ++before->n;
    if (part != s) break;
  }
  c->cur = nullptr;
  c->boxed = 0;
  nq_set_form_crv(c);
  nq_set_form_crv(before);
  return before;
}

nq_spline* nq_bs_trim(double t0, double t1, const nq_spline* s) {
  double d[2];
  if (nq_domain(s, d) != 0) return nullptr;
  const SplineArrays b = nqi::load(s);
  t0 = std::max(snap(b, t0), d[0]);
  t1 = std::min(snap(b, t1), d[1]);
  if (!(t1 - t0 >= NQ_tol_knot)) return nullptr;
  if (t0 == d[0] && t1 == d[1]) return nq_copy(s);
  SplineArrays part = nqi::part(b, t0, t1);
  part.form = 0;
  nq_spline* trimmed = nqi::make(part);
  trimmed->tag = s->tag;
  return trimmed;
}

nq_curve* nq_crv_trim(double t0, double t1, const nq_curve* c) {
  double d[2];
  if (nq_domain(c, d) != 0) return nullptr;
  nq_curve* trimmed = nq_bld_crv(c->dim);
  for (const nq_spline* s : nqi::Ring(c->first))
    if (nq_spline* part = nq_bs_trim(t0, t1, s)) {
      nqi::append(trimmed->first, part);
      ++trimmed->n;
    }
  if (!trimmed->first) {
    nq_delete(&trimmed);
    return nullptr;
  }
  if (t0 <= d[0] && t1 >= d[1])
    trimmed->form = c->form;
  else
    nq_set_form_crv(trimmed);
  return trimmed;
}

namespace {

int extend(nq_spline* s, double t, bool atEnd) {
  if (!s || !s->first) return -1;
  SplineArrays b = nqi::load(s);
  if (!nqi::moveEnd(b, t, atEnd)) return -1;
  b.form = -2;
  nqi::write(s, b);
  return 0;
}

}  // namespace

int nq_bs_xtd_left(nq_spline* s, double t) { return extend(s, t, false); }
int nq_bs_xtd_right(nq_spline* s, double t) { return extend(s, t, true); }
