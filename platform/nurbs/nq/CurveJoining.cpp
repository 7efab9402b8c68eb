/*
 * Builds, joins, splits and copies curves, each of them a ring of splines under one nq_curve.
 * Appending moves splines into the curve, while nq_bs_crv, nq_crvl_crv and nq_crv_crvl work on
 * copies and leave their source as it was. Merging loads the pieces into SplineArrays, joins them
 * there and stores the result in the first piece, after which the others are deleted.
 */
#include "nq/Ring.h"
#include "nq/nq_curve.h"
#include "nqInternal/records/Allocation.h"
#include "nqInternal/splines/SplineArrays.h"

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

// Takes over the whole ring of s, not just s. All pieces get the same shift, so that the first
// starts where the curve ends: a curve over 0..2 and a piece that starts at 5 give -3.
int nq_crv_app_bs(nq_curve* c, nq_spline* s) {
  if (!c || !s) return -1;
  double shift = 0, domain[2];
  if (s->first && nq_domain(c, domain) == 0 && std::abs(*s->first->kn - domain[1]) > NQ_tol_knot)
    shift = domain[1] - *s->first->kn;
  // Decided before the loop changes the links: only a single spline put into an empty curve hands
  // on its form.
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

// Takes the splines out of the ring first, so that nq_delete meets an empty curve. They live on,
// and the caller must hold its own pointers to them.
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

// ---- Merging

namespace {

bool meet(const nq_spline* a, const nq_spline* b) {
  nqi::Scratch<16> points(2 * a->dim);
  double *end = points, *start = end + a->dim;
  nq_set_pt_soe_bs(a, 1, end);
  nq_set_pt_soe_bs(b, 0, start);
  return nq_v_dist(end, start, a->dim) <= NQ_tol_dist;
}

// Checks everything before the first change, so -1 leaves both splines as they were.
// mergeNeighbours relies on the deletion also taking b out of its ring.
int merge(nq_spline* a, nq_spline** b) {
  if (!a || !b || !*b || a == *b || !a->first || !(*b)->first || a->dim != (*b)->dim) return -1;
  nqi::SplineArrays joined = nqi::load(a);
  nqi::join(joined, nqi::load(*b));
  nqi::store(a, joined);
  nq_delete(b);
  return 0;
}

// Merges each piece into the one before it where `joins` says so.
template <class F>
int mergeNeighbours(nq_curve* c, F joins) {
  if (!c || !c->first) return -1;
  nq_spline* a = c->first;
  while (a->next && a->next != c->first) {
    nq_spline* b = a->next;
    // After a merge a stays where it is and can take the next piece too: A, B and C that all join
    // end up as A alone.
    if (joins(a, b)) {
      if (merge(a, &b) != 0) return -1;
      --c->n;
    } else {
      a = b;
    }
  }
  // The piece it pointed at may just have been deleted.
  c->cur = nullptr;
  c->form = -2;
  c->boxed = 0;
  return 0;
}

}  // namespace

int nq_bs_merge_no_form(nq_spline* a, nq_spline** b) { return merge(a, b); }
int nq_bs_merge(nq_spline* a, nq_spline** b) {
  if (merge(a, b) != 0) return -1;
  nq_set_form_bs(a);
  return 0;
}
int nq_bs_tmerge(nq_spline* a, nq_spline** b) { return nq_bs_merge(a, b); }

nq_spline* nq_bs_from_bsl(nq_spline* ring) {
  if (!ring || !ring->first) return nullptr;
  if (!ring->next || ring->next == ring) return ring;
  // Collects all pieces and stores them once at the end. A piece without nodes or of another
  // dimension is deleted without being joined.
  nqi::SplineArrays all = nqi::load(ring);
  while (ring->next && ring->next != ring) {
    nq_spline* next = ring->next;
    if (next->first && next->dim == ring->dim) nqi::join(all, nqi::load(next));
    nq_delete(&next);
  }
  nqi::store(ring, all);
  nq_set_form_bs(ring);
  return ring;
}

nq_spline* nq_bs_crv(const nq_curve* c) {
  if (!c || !c->first) return nullptr;
  nq_spline *ring = nullptr, *group = nullptr;
  const nq_spline* last = nullptr;
  // Makes one spline of the copies gathered so far. Empty pieces never enter a group, so its first
  // piece has nodes and the result is not null.
  const auto finish = [&] {
    if (group) nqi::append(ring, nq_bs_from_bsl(group));
    group = nullptr;
  };
  for (const nq_spline* s : nqi::Ring(c->first)) {
    if (!s->first) continue;
    if (last && !meet(last, s)) finish();
    nqi::append(group, nq_copy(s));
    last = s;
  }
  finish();
  return ring;
}

int nq_crv_bs_merge(nq_curve* c, double t0) {
  if (mergeNeighbours(c, [](auto, auto) { return true; }) != 0) return -1;
  nq_set_form_bs(c->first);
  return nq_bs_re_par(c->first, t0);
}

int nq_crv_merge_bs_G1(nq_curve* c) {
  return mergeNeighbours(c, [](const nq_spline* a, const nq_spline* b) {
    return a->dim == b->dim && meet(a, b) && nq_q_bs2_G1(a, b);
  });
}

nq_curve* nq_crv_combine(nq_curve* a, nq_curve* b) {
  if (!a || !b) return nullptr;
  nq_curve* c = nq_bld_crv(a->first ? a->dim : b->dim);
  // Appending shifts b to start where a ends: 0..1 and 0..2 give 0..3.
  for (nq_curve* from : {a, b}) {
    if (from->first) nq_crv_app_bs(c, from->first);
    // The pieces belong to c now. The curves a and b remain as empty shells, which the caller
    // still has to delete.
    from->first = from->cur = nullptr;
    from->n = from->boxed = 0;
  }
  nq_set_form_crv(c);
  return c;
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
  // Saved because the assignment below overwrites the links and the tag, which must stay those of
  // the target.
  const nq_spline place = *to;
  nqi::storeRelease(&to->store);
  *to = *from;
  to->next = place.next;
  to->prev = place.prev;
  to->tag = place.tag;
  // Both splines would otherwise own, and later release, the same store.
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

// The last two arguments are ignored. Each spline yields at least one curve, so pieces are parted
// even where they join smoothly.
nq_crvl* nq_crvl_crv(nq_curve* c, double, int) {
  if (!c || !c->first) return nullptr;
  auto* list = nqi::create<nq_crvl>(NQ_K_CRVL);
  for (const nq_spline* s : nqi::Ring(c->first)) {
    // A corner is an inner knot of full multiplicity where the tangent turns.
    nq_spline* rest = nq_copy(s);
    const nqi::SplineArrays b = nqi::load(s);
    nqi::Scratch<32> tangents(2 * b.dim);
    double *before = tangents, *behind = before + b.dim;
    for (const nqi::KnotRun& run : nqi::knotRuns(b)) {
      if (run.mult < b.deg || run.t <= b.start() || run.t >= b.end()) continue;
      // The tangents on both sides come from s, since rest gets shorter with each cut.
      nq_eval1_n(run.t, s, -1, 1, nullptr, &before);
      nq_eval1_n(run.t, s, 1, 1, nullptr, &behind);
      nq_V_unit(before, before, b.dim);
      nq_V_unit(behind, behind, b.dim);
      if (nq_v_dot(before, behind, b.dim) > NQ_tol_parall) continue;
      nq_spline* part = nq_bs_div(run.t, rest);
      // nq_crv_bs takes over a whole ring, so a part still linked to rest would drag it along.
      nqi::unlink(part);
      nq_crvl_app_crv(list, nq_crv_bs(part));
    }
    nq_crvl_app_crv(list, nq_crv_bs(rest));
  }
  return list;
}

nq_curve* nq_crv_crvl(const nq_crvl* list) {
  if (!list) return nullptr;
  nq_curve* all = nullptr;
  for (const nq_crvs* member : nqi::Ring(list->first)) {
    if (!member->crv) continue;
    if (!all) all = nq_bld_crv(member->crv->dim);
    // The copies keep their own parameters; nothing is shifted here, unlike in nq_crv_app_bs.
    for (const nq_spline* s : nqi::Ring(member->crv->first)) {
      nqi::append(all->first, nq_copy(s));
      ++all->n;
    }
  }
  if (all) nq_set_form_crv(all);
  return all;
}
