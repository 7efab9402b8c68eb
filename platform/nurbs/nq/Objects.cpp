#include <unordered_map>

#include "nq/Ring.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"
#include "nqInternal/fitting/PointSystem.h"
#include "nqInternal/records/Allocation.h"
#include "nqInternal/search/SpatialTree.h"
#include "nqInternal/splines/SurfaceArrays.h"

namespace nqi {

void* storeAllocate(void** store, size_t bytes) {
  auto* block = reinterpret_cast<StoreBlock*>(allocate<char>(sizeof(StoreBlock) + bytes));
  *block = {static_cast<StoreBlock*>(*store), sizeof(StoreBlock) + bytes};
  *store = block;
  return block + 1;
}
void storeRelease(void** store) {
  while (*store) {
    auto* block = static_cast<StoreBlock*>(*store);
    *store = block->next;
    release(reinterpret_cast<char*>(block), block->bytes);
  }
}

namespace {

// ---- Deleting

template <class T>
void destroyRing(T*& first) {
  T* ring = first;
  first = nullptr;
  if (!ring) return;
  if (ring->prev && ring->prev != ring) ring->prev->next = nullptr;  // a chain from here on
  while (ring) {
    T* next = ring->next == ring ? nullptr : ring->next;
    ring->next = ring->prev = nullptr;
    destroy(ring);
    ring = next;
  }
}

// The members of a list, freed with the contents that `drop` deletes.
template <class T, class Drop>
void destroyMembers(T*& first, Drop drop) {
  T* ring = first;
  first = nullptr;
  if (!ring) return;
  if (ring->prev && ring->prev != ring) ring->prev->next = nullptr;
  while (ring) {
    T* next = ring->next == ring ? nullptr : ring->next;
    drop(ring);
    release(ring);
    ring = next;
  }
}

template <class T>
void remove(T* ob) {
  unlink(ob);
  release(ob);
}

void destroyEdge(nq_tedge* edge) {
  nq_tedge* twin = edge->twin;
  if (twin && twin->twin == edge) {
    twin->twin = nullptr;
    if (!twin->crv) std::swap(twin->crv, edge->crv);  // the neighbour goes on using it
  }
  nq_delete(&edge->crv);
  nq_delete(&edge->pcrv);
  remove(edge);
}

void destroyPoints(nq_cpl* list) {
  for (nq_cpt* p = list->first; p;) {
    nq_cpt* next = p->next == list->first ? nullptr : p->next;
    nq_db_cpt(p);
    p = next;
  }
  release(list);
}

}  // namespace

void destroy(nq_ob* ob) {
  switch (ob->kind) {
    case NQ_K_BS: {
      auto* s = static_cast<nq_spline*>(ob);
      storeRelease(&s->store);
      return remove(s);
    }
    case NQ_K_CRV: {
      auto* c = static_cast<nq_curve*>(ob);
      destroyRing(c->first);
      return release(c);
    }
    case NQ_K_SRF: {
      auto* s = static_cast<nq_surface*>(ob);
      storeRelease(&s->store);
      return release(s);
    }
    case NQ_K_CRVL: {
      auto* list = static_cast<nq_crvl*>(ob);
      destroyMembers(list->first, [](nq_crvs* m) { nq_delete(&m->crv); });
      return release(list);
    }
    case NQ_K_SRFL: {
      auto* list = static_cast<nq_srfl*>(ob);
      destroyMembers(list->first, [](nq_srfs* m) { nq_delete(&m->srf); });
      return release(list);
    }
    case NQ_K_CPL:
      return destroyPoints(static_cast<nq_cpl*>(ob));
    case NQ_K_CPLL: {
      auto* list = static_cast<nq_cpll*>(ob);
      destroyMembers(list->first, [](nq_cpls* m) { nq_delete(&m->cpl); });
      return release(list);
    }
    case NQ_K_CCXH: {
      auto* h = static_cast<nq_ccxh*>(ob);
      destroyMembers(h->first, [](nq_ccx*) {});
      return release(h);
    }
    case NQ_K_CSXH: {
      auto* h = static_cast<nq_csxh*>(ob);
      destroyMembers(h->first, [](nq_csx*) {});
      return release(h);
    }
    case NQ_K_SSXH: {
      auto* h = static_cast<nq_ssxh*>(ob);
      nq_delete(&h->crvs);
      return release(h);
    }
    case NQ_K_TE:
      return destroyEdge(static_cast<nq_tedge*>(ob));
    case NQ_K_BND: {
      auto* bnd = static_cast<nq_boundary*>(ob);
      destroyRing(bnd->te);
      return remove(bnd);
    }
    case NQ_K_FACE: {
      auto* face = static_cast<nq_face*>(ob);
      destroyRing(face->bnd);
      nq_delete(&face->srf);
      return remove(face);
    }
    case NQ_K_SH: {
      auto* shell = static_cast<nq_shell*>(ob);
      destroyRing(shell->face);
      return remove(shell);
    }
    case NQ_K_MVLS: {
      auto* system = static_cast<nq_mvls*>(ob);
      delete system->system;
      return release(system);
    }
    case NQ_K_MVLS_MOD: {
      auto* mod = static_cast<nq_mvls_mod*>(ob);
      delete mod->response;
      return release(mod);
    }
    case NQ_K_SPATR: {
      auto* tree = static_cast<nq_spa_tr*>(ob);
      delete tree->patches;
      return release(tree);
    }
    case NQ_K_OSRF: {
      auto* offset = static_cast<nq_osrf*>(ob);
      nq_delete(&offset->base);
      return release(offset);
    }
    case NQ_K_PSET: {
      auto* set = static_cast<nq_pset*>(ob);
      nq_dal_dbl(&set->P, 3 * set->n);
      nq_dal_dbl(&set->N, 3 * set->n);
      nq_dal_dbl(&set->uv, 2 * set->n);
      return release(set);
    }
  }
}

// ---- Copying

namespace {

using Twins = std::unordered_map<const nq_tedge*, nq_tedge*>;

template <class T>
T* copyRecord(const T* from) {
  T* to = allocate<T>();
  *to = *from;
  return to;
}

template <class T, class Copy>
T* copyRing(T* first, Copy copy) {
  T* ring = nullptr;
  for (const T* x : Ring(first)) append(ring, copy(x));
  return ring;
}

nq_spline* copySpline(const nq_spline* from) {
  nq_spline* to = copyRecord(from);
  link<nq_spline>(to, nullptr, nullptr);
  to->store = nullptr;
  to->first = to->end = to->cur = nullptr;
  if (!from->first) return to;

  storeRaw(to, loadRaw(from));
  to->boxed = from->boxed;
  const nq_cnd* node = from->first;
  for (nq_cnd* copy = to->first; from->cur && node && copy; copy = copy->next, node = node->next)
    if (node == from->cur) to->cur = copy;
  return to;
}

nq_surface* copySurface(const nq_surface* from) {
  nq_surface* to = copyRecord(from);
  to->store = nullptr;
  to->first = to->end = nullptr;
  if (!from->first) return to;

  storeRaw(to, loadRaw(from));
  to->boxed = from->boxed;
  return to;
}

nq_tedge* copyEdge(const nq_tedge* from, Twins& twins) {
  nq_tedge* to = copyRecord(from);
  to->bnd = nullptr;
  to->crv = nq_copy(from->crv);
  to->pcrv = nq_copy(from->pcrv);
  link<nq_tedge>(to, nullptr, nullptr);
  twins[from] = to;
  return to;
}
nq_boundary* copyBoundary(const nq_boundary* from, Twins& twins) {
  nq_boundary* to = copyRecord(from);
  to->face = nullptr;
  to->te = copyRing(from->te, [&](const nq_tedge* x) { return copyEdge(x, twins); });
  for (nq_tedge* edge : Ring(to->te)) edge->bnd = to;
  link<nq_boundary>(to, nullptr, nullptr);
  return to;
}
nq_face* copyFace(const nq_face* from, Twins& twins) {
  nq_face* to = copyRecord(from);
  to->sh = nullptr;
  to->srf = nq_copy(from->srf);
  to->bnd = copyRing(from->bnd, [&](const nq_boundary* x) { return copyBoundary(x, twins); });
  for (nq_boundary* bnd : Ring(to->bnd)) bnd->face = to;
  link<nq_face>(to, nullptr, nullptr);
  return to;
}
nq_shell* copyShell(const nq_shell* from, Twins& twins) {
  nq_shell* to = copyRecord(from);
  to->face = copyRing(from->face, [&](const nq_face* x) { return copyFace(x, twins); });
  for (nq_face* face : Ring(to->face)) face->sh = to;
  link<nq_shell>(to, nullptr, nullptr);
  return to;
}

// Copied edges are twinned like their originals; one whose twin stayed behind gets its own curve.
void joinTwins(const Twins& twins) {
  for (const auto& [from, to] : twins) {
    if (!from->twin) continue;
    const auto other = twins.find(from->twin);
    to->twin = other == twins.end() ? nullptr : other->second;
    if (!to->twin && !to->crv) to->crv = nq_copy(from->twin->crv);
  }
}

nq_cpl* copyPoints(const nq_cpl* from) {
  nq_cpl* to = nq_bld_cpl(nullptr, nullptr, 0, from->dim);
  for (const nq_cpt* p : Ring(from->first)) {
    nq_cpl_app_pt(to, p->crd);
    to->last->t = p->t;
  }
  return to;
}

template <class H>
H* copyHits(const H* from) {
  H* to = copyRecord(from);
  to->first = copyRing(from->first, [](const auto* x) { return copyRecord(x); });
  return to;
}

}  // namespace

nq_ob* clone(const nq_ob* ob) {
  if (!ob) return nullptr;
  Twins twins;
  nq_ob* copy = nullptr;
  switch (ob->kind) {
    case NQ_K_BS:
      return copySpline(static_cast<const nq_spline*>(ob));
    case NQ_K_CRV: {
      auto* from = static_cast<const nq_curve*>(ob);
      auto* to = copyRecord(from);
      to->first = copyRing(from->first, copySpline);
      to->cur = nullptr;
      return to;
    }
    case NQ_K_SRF:
      return copySurface(static_cast<const nq_surface*>(ob));
    case NQ_K_CRVL: {
      auto* to = copyRecord(static_cast<const nq_crvl*>(ob));
      to->first = copyRing(to->first, [](const nq_crvs* m) {
        nq_crvs* member = copyRecord(m);
        member->crv = nq_copy(m->crv);
        return member;
      });
      return to;
    }
    case NQ_K_SRFL: {
      auto* to = copyRecord(static_cast<const nq_srfl*>(ob));
      to->first = copyRing(to->first, [](const nq_srfs* m) {
        nq_srfs* member = copyRecord(m);
        member->srf = nq_copy(m->srf);
        return member;
      });
      return to;
    }
    case NQ_K_CPL:
      return copyPoints(static_cast<const nq_cpl*>(ob));
    case NQ_K_CPLL: {
      auto* to = copyRecord(static_cast<const nq_cpll*>(ob));
      to->first = copyRing(to->first, [](const nq_cpls* m) {
        nq_cpls* member = copyRecord(m);
        member->cpl = nq_copy(m->cpl);
        return member;
      });
      return to;
    }
    case NQ_K_CCXH:
      return copyHits(static_cast<const nq_ccxh*>(ob));
    case NQ_K_CSXH:
      return copyHits(static_cast<const nq_csxh*>(ob));
    case NQ_K_SSXH: {
      auto* to = copyRecord(static_cast<const nq_ssxh*>(ob));
      to->crvs = nq_copy(to->crvs);
      return to;
    }
    case NQ_K_TE:
      copy = copyEdge(static_cast<const nq_tedge*>(ob), twins);
      break;
    case NQ_K_BND:
      copy = copyBoundary(static_cast<const nq_boundary*>(ob), twins);
      break;
    case NQ_K_FACE:
      copy = copyFace(static_cast<const nq_face*>(ob), twins);
      break;
    case NQ_K_SH:
      copy = copyShell(static_cast<const nq_shell*>(ob), twins);
      break;
    case NQ_K_SPATR: {
      auto* to = copyRecord(static_cast<const nq_spa_tr*>(ob));
      if (to->patches) to->patches = new PatchTree(*to->patches);
      return to;
    }
    case NQ_K_OSRF: {
      auto* to = copyRecord(static_cast<const nq_osrf*>(ob));
      to->base = nq_copy(to->base);
      return to;
    }
    case NQ_K_PSET: {
      auto* from = static_cast<const nq_pset*>(ob);
      return nq_bld_pnt_set(from->n, from->P, from->N, from->uv, from->w[0], from->w[1], from->w[2],
                            from->w[3]);
    }
  }
  joinTwins(twins);
  return copy;
}

}  // namespace nqi

int nq_id_object(const void* ob) { return ob ? static_cast<const nq_ob*>(ob)->kind : 0; }

namespace {

template <class T>
T* record(int kind) {
  T* ob = nqi::allocate<T>();
  ob->kind = kind;
  return ob;
}

}  // namespace

nq_ob* nq_create(int kind) {
  switch (kind) {
    case NQ_K_BS: {
      auto* s = record<nq_spline>(kind);
      s->form = -2;
      return s;
    }
    case NQ_K_CRV: {
      auto* c = record<nq_curve>(kind);
      c->form = -2;
      return c;
    }
    case NQ_K_SRF: {
      auto* s = record<nq_surface>(kind);
      s->formu = s->formv = -2;
      return s;
    }
    case NQ_K_TE: {
      auto* edge = record<nq_tedge>(kind);
      edge->mate = -1;
      return edge;
    }
    case NQ_K_CRVL:
      return record<nq_crvl>(kind);
    case NQ_K_SRFL:
      return record<nq_srfl>(kind);
    case NQ_K_CPL:
      return record<nq_cpl>(kind);
    case NQ_K_CPLL:
      return record<nq_cpll>(kind);
    case NQ_K_CSXH:
      return record<nq_csxh>(kind);
    case NQ_K_CCXH:
      return record<nq_ccxh>(kind);
    case NQ_K_SSXH:
      return record<nq_ssxh>(kind);
    case NQ_K_BND:
      return record<nq_boundary>(kind);
    case NQ_K_FACE:
      return record<nq_face>(kind);
    case NQ_K_SH:
      return record<nq_shell>(kind);
    case NQ_K_SPATR:
      return record<nq_spa_tr>(kind);
    case NQ_K_OSRF:
      return record<nq_osrf>(kind);
    case NQ_K_PSET:
      return record<nq_pset>(kind);
  }
  return nullptr;
}

// ---- Parts

namespace {

// Calls f with the first of the object's parts, whatever their type.
template <class F>
auto withParts(const nq_ob* ob, F f) -> decltype(f(static_cast<nq_spline*>(nullptr))) {
  switch (nq_id_object(ob)) {
    case NQ_K_CRV:
      return f(static_cast<const nq_curve*>(ob)->first);
    case NQ_K_CRVL:
      return f(static_cast<const nq_crvl*>(ob)->first);
    case NQ_K_SRFL:
      return f(static_cast<const nq_srfl*>(ob)->first);
    case NQ_K_CPL:
      return f(static_cast<const nq_cpl*>(ob)->first);
    case NQ_K_CPLL:
      return f(static_cast<const nq_cpll*>(ob)->first);
    case NQ_K_CCXH:
      return f(static_cast<const nq_ccxh*>(ob)->first);
    case NQ_K_CSXH:
      return f(static_cast<const nq_csxh*>(ob)->first);
    case NQ_K_BND:
      return f(static_cast<const nq_boundary*>(ob)->te);
    case NQ_K_FACE:
      return f(static_cast<const nq_face*>(ob)->bnd);
    case NQ_K_SH:
      return f(static_cast<const nq_shell*>(ob)->face);
  }
  return f(static_cast<nq_spline*>(nullptr));
}

// What a part holds, for members of lists.
nq_ob* content(nq_ob* part) { return part; }
nq_ob* content(nq_crvs* part) { return part->crv; }
nq_ob* content(nq_srfs* part) { return part->srf; }
nq_ob* content(nq_cpls* part) { return part->cpl; }
nq_ob* content(nq_cpt*) { return nullptr; }
nq_ob* content(nq_ccx*) { return nullptr; }
nq_ob* content(nq_csx*) { return nullptr; }

// At once in a ring: outlines of thousands of pieces ask for their end with each piece.
const nq_spline* lastOf(const nq_spline* first) {
  if (first && first->prev && first->prev->next == first) return first->prev;
  const nq_spline* last = nullptr;
  for (const nq_spline* s : nqi::Ring(first)) last = s;
  return last;
}

}  // namespace

int nq_count(const nq_ob* ob) {
  return withParts(ob, [](auto* first) { return nqi::length(first); });
}

nq_ob* nq_index(const nq_ob* ob, int i) {
  return withParts(ob, [i](auto* first) -> nq_ob* {
    int at = 0;
    for (auto* part : nqi::Ring(first))
      if (at++ == i) return content(part);
    return nullptr;
  });
}

int nq_domain(const nq_ob* ob, double* d) {
  switch (nq_id_object(ob)) {
    case NQ_K_BS: {
      auto* s = static_cast<const nq_spline*>(ob);
      if (!s->first || !s->end) return -1;
      d[0] = *s->first->kn;
      d[1] = *s->end->kn;
      return 0;
    }
    case NQ_K_CRV: {
      auto* c = static_cast<const nq_curve*>(ob);
      const nq_spline* last = lastOf(c->first);
      if (!last || !last->end || !c->first->first) return -1;
      d[0] = *c->first->first->kn;
      d[1] = *last->end->kn;
      return 0;
    }
    case NQ_K_SRF: {
      auto* s = static_cast<const nq_surface*>(ob);
      if (!s->first || !s->end) return -1;
      d[0] = *s->first->ku;
      d[1] = *s->first->kv;
      d[2] = *s->end->ku;
      d[3] = *s->end->kv;
      return 0;
    }
    case NQ_K_FACE:
      return nq_domain(static_cast<const nq_face*>(ob)->srf, d);
    case NQ_K_OSRF:
      return nq_domain(static_cast<const nq_osrf*>(ob)->base, d);
    case NQ_K_TE: {
      auto* edge = static_cast<const nq_tedge*>(ob);
      return nq_domain(edge->crv || !edge->twin ? edge->crv : edge->twin->crv, d);
    }
  }
  return -1;
}
