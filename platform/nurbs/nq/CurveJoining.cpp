#include "nq/nq_curve.h"
#include "nqi/Bs.h"
#include "nqi/memory.h"
#include "nqi/ring.h"

// ---- Curves of pieces

nq_curve* nq_bld_crv(int dim) {
  auto* c = nqi::create<nq_curve>(NQ_K_CRV);
  c->dim = dim;
  return c;
}

nq_curve* nq_crv_bs(nq_spline* s) {
  if (!s) return nullptr;
  nq_curve* c = nq_bld_crv(s->dim);
  nq_crv_app_bs(c, s);
  return c;
}

int NQI_convertToCurve(nq_spline* s, nq_curve** c) {
  *c = nq_crv_bs(s);
  return *c ? 0 : -1;
}

int nq_crv_app_bs(nq_curve* c, nq_spline* s) {
  if (!c || !s) return -1;
  double shift = 0, domain[2];
  if (s->first && nq_domain(c, domain) == 0 && std::abs(*s->first->kn - domain[1]) > NQ_tol_knot)
    shift = domain[1] - *s->first->kn;
  const int form = c->first ? -2 : s->next == s || !s->next ? s->form : -2;
  while (s) {
    nq_spline* next = s->next == s ? nullptr : s->next;
    nqi::unlink(s);
    if (shift != 0) nq_bs_re_par(s, *s->first->kn + shift);
    nqi::append(c->first, s);
    ++c->n;
    s = next;
  }
  if (c->dim < 1) c->dim = c->first->dim;
  c->form = form;
  c->boxed = 0;
  return 0;
}

void NQI_deleteCurveNotBs(nq_curve** c) {
  if (!c || !*c) return;
  while (nq_spline* s = (*c)->first) {
    (*c)->first = s->next == s ? nullptr : s->next;
    nqi::unlink(s);
  }
  nq_delete(c);
}

void nq_bs_unlink(nq_spline* s) {
  if (s) nqi::unlink(s);
}

// ---- Copies

nq_spline* nq_bs_copy(const nq_spline* s) { return nq_copy(s); }
nq_curve* nq_crv_copy(const nq_curve* c) { return nq_copy(c); }

nq_spline* nq_bsl_copy(const nq_spline* ring) {
  nq_spline* copies = nullptr;
  for (const nq_spline* s : nqi::Ring(ring)) nqi::append(copies, nq_copy(s));
  return copies;
}

int nq_bs_transfer(nq_spline* from, nq_spline* to) {
  if (!from || !to || from == to) return -1;
  const nq_spline place = *to;
  nqi::storeRelease(&to->store);
  *to = *from;
  to->next = place.next;
  to->prev = place.prev;
  to->tag = place.tag;
  from->store = nullptr;
  from->first = from->end = from->cur = nullptr;
  from->n = from->boxed = 0;
  return 0;
}

void nq_db_bs(nq_spline* s) { nq_delete(&s); }
void nq_db_bs_loop(nq_spline* ring) {
  while (ring) {
    nq_spline* next = ring->next == ring ? nullptr : ring->next;
    nq_delete(&ring);
    ring = next;
  }
}

// ---- Lists of curves

nq_crvs* nq_bld_crvs(nq_crvs* next, nq_crvs* prev, nq_curve* c) {
  auto* member = nqi::allocate<nq_crvs>();
  member->crv = c;
  nqi::link(member, next, prev);
  return member;
}
nq_crvl* nq_bld_crvl(nq_curve* c) {
  auto* list = nqi::create<nq_crvl>(NQ_K_CRVL);
  nq_crvl_app_crv(list, c);
  return list;
}
int nq_crvl_app_crv(nq_crvl* list, nq_curve* c) {
  if (!list) return -1;
  nqi::append(list->first, nq_bld_crvs(nullptr, nullptr, c));
  ++list->n;
  return 0;
}
