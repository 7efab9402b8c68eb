#include "krNQ/shells.h"

#include <algorithm>
#include <cmath>
#include <unordered_set>
#include <vector>

#include "nq/Ring.h"
#include "nq/nq_curve.h"
#include "nq/nq_topo.h"

namespace krNQ {

using nqi::Ring;

// ---- Links

namespace {

template <class F>
void forEdges(const nq_shell* shell, F f) {
  for (nq_face* face : Ring(shell->face))
    for (nq_boundary* bnd : Ring(face->bnd))
      for (nq_tedge* edge : Ring(bnd->te)) f(edge);
}

class LinkRepair {
 public:
  // A face of a sound shell may stand in another one for a while and keep its neighbours.
  LinkRepair(nq_shell* shell, bool twinsElsewhere) {
    ring(shell->face, NQ_K_FACE, [&](nq_face* face) {
      face->sh = shell;
      take(face->srf, NQ_K_SRF);
      ring(face->bnd, NQ_K_BND, [&](nq_boundary* bnd) {
        bnd->face = face;
        ring(bnd->te, NQ_K_TE, [&](nq_tedge* edge) {
          edge->bnd = bnd;
          curve(edge->crv, 3);
          curve(edge->pcrv, 2);
        });
      });
    });
    forEdges(shell, [&](nq_tedge* edge) {
      const nq_tedge* twin = edge->twin;
      if (twin && (twin == edge || twin->kind != NQ_K_TE || !(twinsElsewhere || isKnown(twin))))
        edge->twin = nullptr;
    });
    // A link that leads one way only would dangle after the first deletion.
    forEdges(shell, [](nq_tedge* edge) {
      if (!edge->twin || edge->twin->twin == edge) return;
      if (!edge->crv) edge->crv = nq_copy(nq_edge_of_te(edge->twin));
      edge->twin = nullptr;
    });
  }

 private:
  bool isKnown(const nq_ob* ob) const { return m_seen.contains(ob); }
  // False for a record of another kind or one that has its place already.
  bool accept(const nq_ob* ob, int kind) {
    return nq_id_object(ob) == kind && m_seen.insert(ob).second;
  }
  template <class T>
  void take(T*& ob, int kind) {
    if (ob && !accept(ob, kind)) ob = nullptr;
  }

  template <class T, class F>
  void ring(T*& first, int kind, F each) {
    std::vector<T*> parts;
    for (T* at = first; at && accept(at, kind); at = at->next) parts.push_back(at);
    const size_t n = parts.size();
    first = n ? parts[0] : nullptr;
    for (size_t i = 0; i < n; ++i) {
      parts[i]->next = parts[(i + 1) % n];
      parts[i]->prev = parts[(i + n - 1) % n];
    }
    for (T* part : parts) each(part);
  }

  void curve(nq_curve*& c, int dim) {
    take(c, NQ_K_CRV);
    if (!c) return;
    int n = 0;
    bool good = c->dim == dim;
    ring(c->first, NQ_K_BS, [&](const nq_spline* s) {
      good &= s->dim == dim && s->first;
      ++n;
    });
    if (good && n)
      c->n = n;
    else
      c = nullptr;
  }

  std::unordered_set<const nq_ob*> m_seen;
};

}  // namespace

void nqPtrLoopFix(nq_shell* shell) {
  if (shell) LinkRepair repair(shell, false);
}

// ---- Cleaning up

namespace {

// Deletes the elements that are not wanted.
template <class T, class F>
void dropFromRing(T*& first, F unwanted) {
  std::vector<T*> parts;
  for (T* part : Ring(first)) parts.push_back(part);
  for (T* part : parts) {
    if (!unwanted(part)) continue;
    if (part == first) first = part->next == part ? nullptr : part->next;
    nq_delete(&part);
  }
}

void giveNaturalBoundary(nq_face* face) {
  nq_face* natural = nq_face_srf(face->srf);
  if (!natural) return;
  natural->srf = nullptr;
  std::swap(natural->bnd, face->bnd);
  for (nq_boundary* bnd : Ring(face->bnd)) bnd->face = face;
  nq_delete(&natural);
}

// The (u, v) curve runs over the edge's interval, against it when reversed.
void alignInterval(nq_tedge* edge) {
  double d[2], uv[2];
  if (nq_domain(nq_edge_of_te(edge), d) != 0 || nq_domain(edge->pcrv, uv) != 0) return;
  const double from = edge->rev ? -d[1] : d[0], to = edge->rev ? -d[0] : d[1];
  if (std::abs(uv[0] - from) > NQ_tol_knot || std::abs(uv[1] - to) > NQ_tol_knot)
    nq_crv_chv_ln(edge->pcrv, from, to);
}

}  // namespace

void nqCleanupShell(nq_shell* shell) {
  if (!shell) return;
  LinkRepair repair(shell, true);
  for (nq_face* face : Ring(shell->face)) {
    for (nq_boundary* bnd : Ring(face->bnd))
      dropFromRing(bnd->te, [](const nq_tedge* edge) { return !edge->pcrv; });
    dropFromRing(face->bnd, [](const nq_boundary* bnd) { return !bnd->te; });
    if (!face->bnd && face->srf) giveNaturalBoundary(face);
  }
  forEdges(shell, alignInterval);
}

// ---- Normals

nqShellFlipNorm::~nqShellFlipNorm() {
  if (m_done) nq_sh_flipnrm(m_shell);
}
void nqShellFlipNorm::doIt() {
  if (m_done || !m_shell) return;
  nq_sh_flipnrm(m_shell);
  m_done = true;
}

}  // namespace krNQ
