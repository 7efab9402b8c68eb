#include <algorithm>
#include <cmath>

#include "nq/Ring.h"
#include "nq/nq_curve.h"
#include "nqInternal/faces/TrimLoops.h"
#include "nqInternal/records/Box.h"

namespace {

using nqi::Box;

void addPoints(Box& box, const nq_spline* s) {
  const nq_cnd* node = s->first;
  for (int i = 0; i < s->n + s->deg && node; ++i, node = node->next) box.add(node->crd, s->dim);
}

// The control points that matter for the parameters from lo to hi.
void addPoints(Box& box, const nq_surface* s, const double* lo, const double* hi) {
  const auto firstSpan = [](const nq_snd* node, nq_snd* nq_snd::*next, double* nq_snd::*kn, int n,
                            double t) {
    int first = 0;
    for (int i = 1; i < n; ++i) {
      node = node->*next;
      if (*(node->*kn) > t) break;
      first = i;
    }
    return first;
  };
  const int u0 = firstSpan(s->first, &nq_snd::nu, &nq_snd::ku, s->nsu, lo[0]);
  const int u1 = firstSpan(s->first, &nq_snd::nu, &nq_snd::ku, s->nsu, hi[0]) + s->degu;
  const int v0 = firstSpan(s->first, &nq_snd::nv, &nq_snd::kv, s->nsv, lo[1]);
  const int v1 = firstSpan(s->first, &nq_snd::nv, &nq_snd::kv, s->nsv, hi[1]) + s->degv;
  const nq_snd* row = s->first;
  for (int i = 0; i <= u1 && row; ++i, row = row->nu) {
    if (i < u0) continue;
    const nq_snd* node = row;
    for (int j = 0; j <= v1 && node; ++j, node = node->nv)
      if (j >= v0) box.add(node->crd, s->dim);
  }
}

void addFace(Box& box, const nq_face* face) {
  const double all[2] = {-HUGE_VAL, -HUGE_VAL}, end[2] = {HUGE_VAL, HUGE_VAL};
  Box trim;
  // The boxes of holes are computed as well, for threads that look at the face later.
  for (const nq_boundary* bnd : nqi::Ring(face->bnd)) {
    const nq_mmbox* uv = nq_box(bnd);
    if (!bnd->hole) trim.add(uv);
    for (const nq_tedge* edge : nqi::Ring(bnd->te)) {
      const nq_mmbox* space = nq_box(edge);
      if (!bnd->hole) box.add(space);
    }
  }
  if (!face->srf || !face->srf->first) return;
  if (trim.empty()) return addPoints(box, face->srf, all, end);
  nqi::addOpenEnds(face, trim.b.min, trim.b.max);
  addPoints(box, face->srf, trim.b.min, trim.b.max);
}

// Finds out whether `ob` has a box and fills `box`; gives back where it is cached.
template <class T>
nq_mmbox* cached(const nq_ob* ob, int*& boxed) {
  T* record = const_cast<T*>(static_cast<const T*>(ob));
  boxed = &record->boxed;
  return &record->bx;
}
nq_mmbox* cacheOf(const nq_ob* ob, int*& boxed) {
  switch (nq_id_object(ob)) {
    case NQ_K_BS:
      return cached<nq_spline>(ob, boxed);
    case NQ_K_CRV:
      return cached<nq_curve>(ob, boxed);
    case NQ_K_SRF:
      return cached<nq_surface>(ob, boxed);
    case NQ_K_TE:
      return cached<nq_tedge>(ob, boxed);
    case NQ_K_BND:
      return cached<nq_boundary>(ob, boxed);
    case NQ_K_FACE:
      return cached<nq_face>(ob, boxed);
    case NQ_K_SH:
      return cached<nq_shell>(ob, boxed);
    case NQ_K_OSRF:
      return cached<nq_osrf>(ob, boxed);
  }
  return nullptr;
}

Box compute(const nq_ob* ob) {
  Box box;
  switch (ob->kind) {
    case NQ_K_BS:
      addPoints(box, static_cast<const nq_spline*>(ob));
      break;
    case NQ_K_CRV:
      for (const nq_spline* s : nqi::Ring(static_cast<const nq_curve*>(ob)->first))
        box.add(nq_box(s));
      break;
    case NQ_K_SRF: {
      const double all[2] = {-HUGE_VAL, -HUGE_VAL}, end[2] = {HUGE_VAL, HUGE_VAL};
      if (auto* s = static_cast<const nq_surface*>(ob); s->first) addPoints(box, s, all, end);
      break;
    }
    case NQ_K_TE: {
      auto* edge = static_cast<const nq_tedge*>(ob);
      box.add(nq_box(edge->crv || !edge->twin ? edge->crv : edge->twin->crv));
      break;
    }
    case NQ_K_BND:
      for (const nq_tedge* edge : nqi::Ring(static_cast<const nq_boundary*>(ob)->te))
        box.add(nq_box(edge->pcrv));
      break;
    case NQ_K_FACE:
      addFace(box, static_cast<const nq_face*>(ob));
      break;
    case NQ_K_SH:
      for (const nq_face* face : nqi::Ring(static_cast<const nq_shell*>(ob)->face))
        box.add(nq_box(face));
      break;
    case NQ_K_OSRF: {
      auto* offset = static_cast<const nq_osrf*>(ob);
      box.add(nq_box(offset->base));
      for (int i = 0; i < 3 && !box.empty(); ++i) {
        box.b.min[i] -= std::abs(offset->d);
        box.b.max[i] += std::abs(offset->d);
      }
      break;
    }
  }
  return box;
}

}  // namespace

nq_mmbox* nq_box(const nq_ob* ob) {
  int* boxed = nullptr;
  nq_mmbox* cache = cacheOf(ob, boxed);
  if (!cache || *boxed) return cache;
  const Box box = compute(ob);
  if (box.empty()) return nullptr;
  *cache = box.b;
  *boxed = 1;
  return cache;
}

int nq_box_get(const nq_ob* ob, double min[3], double max[3]) {
  const nq_mmbox* box = nq_box(ob);
  if (!box) return -1;
  std::copy_n(box->min, 3, min);
  std::copy_n(box->max, 3, max);
  return 0;
}

void nq_boxdel(nq_ob* ob) {
  int* boxed = nullptr;
  if (cacheOf(ob, boxed)) *boxed = 0;
}

int nq_box_Xover(const nq_mmbox* a, const nq_mmbox* b, double tol, int n) {
  if (!a || !b) return 0;
  for (int i = 0; i < std::min(n, 3); ++i)
    if (a->min[i] - tol > b->max[i] + tol || b->min[i] - tol > a->max[i] + tol) return 0;
  return 1;
}

int nq_box_pt_eps2(const nq_mmbox* box, const double* P, double eps2) {
  if (!box) return 0;
  double d2 = 0;
  for (int i = 0; i < 3; ++i) {
    const double d = std::max({box->min[i] - P[i], P[i] - box->max[i], 0.0});
    d2 += d * d;
  }
  return d2 <= eps2;
}
