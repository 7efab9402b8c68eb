#include <algorithm>
#include <cmath>

#include "nq/Ring.h"
#include "nq/nq_curve.h"
#include "nqInternal/records/Allocation.h"
#include "nqInternal/records/KnotCells.h"
#include "nqInternal/splines/SplineArrays.h"

using nqi::SplineArrays;

// ---- Insertion through the nodes

int nq_bs_add_knot(double t, int mult, nq_spline* s, double eps) {
  if (!s || !s->first || !s->end) return 0;
  SplineArrays b = nqi::load(s);
  int at = 0;
  const int added = nqi::insert(b, t, mult, eps, &at);
  if (added) {
    nq_cnd* left = s->first;
    for (int i = s->deg; i < at; ++i) left = left->next;
    const int width = b.stride();
    auto* node = nqi::storeAllocate<nq_cnd>(&s->store, added);
    auto* crd = nqi::storeAllocate<double>(&s->store, size_t(added) * width);
    for (int i = 0; i < added; ++i, ++node) {
      node->crd = crd + i * width;
      node->prev = left;
      node->next = left->next;
      left->next = node;
      if (node->next) node->next->prev = node;
    }
    s->n += added;
    std::vector<double**> cells;
    nq_cnd* first = s->first;
    while (first->prev) first = first->prev;
    for (nq_cnd* n = first; n; n = n->next) cells.push_back(&n->kn);
    nqi::assignCells(cells, b.t, &s->store);
    nqi::write(s, b);
  }
  // The first node of the nearest knot within eps, for a t outside the nearer end.
  s->cur = s->first;
  if (t >= *s->end->kn - eps) {
    if (s->form != 2) s->cur = s->end;
  } else {
    for (nq_cnd* node = s->first->next; node != s->end; node = node->next)
      if (node->kn != s->cur->kn && std::abs(*node->kn - t) < std::abs(*s->cur->kn - t))
        s->cur = node;
  }
  return added;
}
int nq_bs_add_kn(double t, int mult, nq_spline* s) {
  return nq_bs_add_knot(t, mult, s, NQ_tol_knot);
}
int nq_bs_ins_kn(double t, int mult, nq_spline* s) { return nq_bs_add_kn(t, mult, s); }

void nq_db_cnd(nq_cnd* node, int) {
  if (!node) return;
  if (node->next) node->next->prev = node->prev;
  if (node->prev) node->prev->next = node->next;
  node->next = node->prev = nullptr;
}

nq_cnd* nq_cnd_bs_right(const nq_spline* s) {
  if (!s || !s->end) return nullptr;
  nq_cnd* node = s->end;
  for (int i = 1; i < s->deg && node->next; ++i) node = node->next;
  return node;
}
nq_cnd* NQI_getLastNode(const nq_spline* s) { return nq_cnd_bs_right(s); }

// ---- Bezier form

int nq_bs_Bez_spans(nq_spline* s) {
  if (!s || !s->first) return -1;
  SplineArrays b = nqi::load(s);
  nqi::bezier(b);
  if (b.form == 2) b.form = 1;
  nqi::store(s, b);
  return 0;
}

nq_spline* nq_bs_sp_to_Bez(const nq_spline* s, nq_spline* reuse) {
  if (!s || !s->first || !s->cur) return nullptr;
  const nq_cnd* node = s->cur;
  while (node != s->end && node->next && node->next->kn == node->kn) node = node->next;
  if (node == s->end || !node->next) return nullptr;
  nq_spline span = *s;  // a view of the nodes that count there
  span.first = const_cast<nq_cnd*>(node);
  span.n = 1;
  span.form = 0;
  const SplineArrays b = nqi::part(nqi::load(&span), *node->kn, *node->next->kn);
  if (!reuse) reuse = nqi::make(b);
  nqi::store(reuse, b);
  reuse->form = 0;
  return reuse;
}

namespace {

// Keeps one side of a single span by de Casteljau's steps; the knots stay.
int split(double at, nq_spline* s, bool left) {
  if (!s || !s->first || s->n != 1) return -1;
  SplineArrays b = nqi::load(s);
  const int m = b.deg, width = b.stride();
  for (int r = 1; r <= m; ++r)
    for (int k = 0; k <= m - r; ++k) {
      // The points that stay behind are those of the part that is kept.
      const int i = left ? m - k : k;
      double* to = b.point(i);
      const double* from = b.point(left ? i - 1 : i + 1);
      for (int c = 0; c < width; ++c)
        to[c] = left ? (1 - at) * from[c] + at * to[c] : (1 - at) * to[c] + at * from[c];
    }
  b.form = -2;
  nqi::write(s, b);
  return 0;
}

}  // namespace

int nq_Bez01_spl_l(double s, nq_spline* b) { return split(s, b, true); }
int nq_Bez01_spl_r(double s, nq_spline* b) { return split(s, b, false); }

int nq_bs_pow_to_Bez(nq_spline* s) {
  if (!s || !s->first || s->n != 1) return -1;
  SplineArrays b = nqi::load(s);
  const SplineArrays power = b;
  const int m = b.deg;
  for (int i = 0; i <= m; ++i)
    for (int c = 0; c < b.stride(); ++c) {
      double sum = 0;
      for (int k = 0; k <= i; ++k) sum += nq_binom(i, k) / nq_binom(m, k) * power.point(k)[c];
      b.point(i)[c] = sum;
    }
  b.form = -2;
  nqi::write(s, b);
  return 0;
}

// ---- Degree

nq_spline* nq_bs_deg_up(const nq_spline* s) {
  if (!s || !s->first) return nullptr;
  SplineArrays b = nqi::load(s);
  nqi::elevate(b, b.deg + 1);
  nq_spline* raised = nqi::make(b);
  raised->tag = s->tag;
  return raised;
}

nq_spline* nq_bs_Bez_up_deg(nq_spline* s) {
  if (!s || !s->first) return nullptr;
  SplineArrays b = nqi::load(s);
  nqi::elevate(b, b.deg + 1);
  nqi::store(s, b);
  return s;
}

// ---- Ends and counts

int nq_bs_mek(nq_spline* s, int end) {
  if (!s || !s->first) return -1;
  SplineArrays b = nqi::load(s);
  const bool start = end != 2 && !nqi::clamped(b, false), stop = end != 1 && !nqi::clamped(b, true);
  if (!start && !stop) return 0;
  nqi::clamp(b, start, stop);
  nqi::store(s, b);
  return 0;
}

int nq_q_bs_msek(const nq_spline* s, int end) {
  if (!s || !s->first) return 0;
  const nq_cnd* node = end ? s->end : s->first;
  for (int i = 1; i < s->deg && node; ++i) {
    const nq_cnd* next = end ? node->next : node->prev;
    if (!next || std::abs(*next->kn - *node->kn) > NQ_tol_knot) return 0;
    node = next;
  }
  return 1;
}
int nq_q_bs_mek(const nq_spline* s) { return nq_q_bs_msek(s, 0) && nq_q_bs_msek(s, 1); }

int nq_n_sp_in_bs(const nq_spline* s) {
  int n = 0;
  if (s && s->first)
    for (const nq_cnd* node = s->first; node != s->end; node = node->next)
      n += *node->next->kn - *node->kn > NQ_tol_knot;
  return n;
}
int nq_n_sp_in_crv(const nq_curve* c) {
  int n = 0;
  if (c)
    for (const nq_spline* s : nqi::Ring(c->first)) n += nq_n_sp_in_bs(s);
  return n;
}

int nq_q_bs_at_knot(double t, const nq_spline* s) {
  if (!s || !s->first) return 0;
  for (const nq_cnd* node = s->first;; node = node->next) {
    if (std::abs(*node->kn - t) <= NQ_tol_knot) return 1;
    if (node == s->end) return 0;
  }
}
