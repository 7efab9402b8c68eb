#include "nq/Ring.h"
#include "nq/nq_curve.h"
#include "nqInternal/records/Allocation.h"
#include "nqInternal/splines/SplineArrays.h"

int nq_q_bsp(const nq_spline* s, double epsk, double eps) {
  if (!s || !s->first) return -1;
  return nqi::classify(nqi::load(s), s->dim, s->rat, epsk, eps);
}

int nq_set_form_bs(nq_spline* s) {
  if (!s) return -1;
  return s->form = nq_q_bsp(s, NQ_tol_knot, NQ_tol_dist);
}
int nq_get_form_bs(nq_spline* s) { return s && s->form != -2 ? s->form : nq_set_form_bs(s); }

int nq_q_bs_clsd(const nq_spline* s) { return nq_q_bsp(s, NQ_tol_knot, NQ_tol_dist) >= 1; }

int nq_set_form_crv(nq_curve* c) {
  if (!c || !c->first) return -1;
  const nq_spline* last = c->first;
  if (nqi::length(c->first) == 1) return c->form = nq_set_form_bs(c->first);
  nqi::Scratch<16> points(2 * last->dim);
  double *end = points, *start = end + last->dim;
  c->form = 0;
  for (const nq_spline* s : nqi::Ring(c->first)) {
    if (s == c->first) continue;
    nq_set_pt_soe_bs(last, 1, end);
    nq_set_pt_soe_bs(s, 0, start);
    if (nq_v_dist(end, start, last->dim) > NQ_tol_dist) return c->form = -1;
    last = s;
  }
  nq_set_pt_soe_bs(last, 1, end);
  nq_set_pt_soe_bs(c->first, 0, start);
  return c->form = nq_v_dist(end, start, last->dim) <= NQ_tol_dist;
}
int nq_get_form_crv(nq_curve* c) { return c && c->form != -2 ? c->form : nq_set_form_crv(c); }

void nq_set_form_bs_value(nq_spline* s, int form) {
  if (s) s->form = form;
}
void nq_set_form_crv_value(nq_curve* c, int form) {
  if (c) c->form = form;
}
void nq_set_form_bs_invalid(nq_spline* s) { nq_set_form_bs_value(s, -2); }
void nq_set_form_crv_invalid(nq_curve* c) { nq_set_form_crv_value(c, -2); }
