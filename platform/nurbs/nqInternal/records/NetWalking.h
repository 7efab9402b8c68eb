#pragma once

#include <algorithm>

#include "nq/nq_records.h"
#include "nqInternal/records/Allocation.h"

// Walking the nodes of a surface.

namespace nqi {

// One direction of the net, so that both share their code.
struct Direction {
  nq_snd* nq_snd::*next;
  nq_snd* nq_snd::*prev;
  double* nq_snd::*kn;
};
inline constexpr Direction kU{&nq_snd::nu, &nq_snd::pu, &nq_snd::ku};
inline constexpr Direction kV{&nq_snd::nv, &nq_snd::pv, &nq_snd::kv};

inline constexpr Direction kDirections[] = {kU, kV};

// A surface that has had no knots inserted since it was built has its nodes in one grid: neighbours
// are `step` nodes apart. With a step of 0 the links are followed. Walking by steps lets the
// processor read several nodes at once.
struct Steps {
  ptrdiff_t u = 0, v = 0;
  explicit Steps(const nq_surface* s) {
    if (!s->store || static_cast<const StoreBlock*>(s->store)->next) return;
    u = s->first->nu - s->first;
    v = s->first->nv - s->first;
  }
};
template <Direction D>
const nq_snd* next(const nq_snd* node, ptrdiff_t step) {
  return step ? node + step : node->*D.next;
}

// Goes from `node`, at the start of the domain, to the node where the span of t begins; null when
// all n spans are empty. t is brought into the span, `status` becomes -1 outside the domain.
template <Direction D>
const nq_snd* findSpan(const nq_snd* node, ptrdiff_t step, int n, double& t, int side,
                       int& status) {
  const double t0 = *(node->*D.kn);
  if (!(t >= t0)) {
    if (!(t >= t0 - NQ_tol_knot)) status = -1;
    t = t0;
  }
  const double reach = side < 0 ? t - NQ_tol_knot : t + NQ_tol_knot;
  if (step && n > 4) {  // in a grid the row can be halved
    const double bound = std::min(reach, *(node[n * step].*D.kn));
    for (int rest = n; rest > 2; rest -= rest / 2)
      if (*(node[rest / 2 * step].*D.kn) < bound) node += rest / 2 * step, n -= rest / 2;
  }
  const nq_snd* found = nullptr;
  double start = t0, end = t0, from = *(node->*D.kn);
  for (; n > 0; --n) {
    const nq_snd* behind = next<D>(node, step);
    const double to = *(behind->*D.kn);
    if (to > from) {
      if (found && (side < 0 ? from >= reach : from > reach)) break;
      found = node;
      start = from;
      end = to;
    }
    node = behind;
    from = to;
  }
  if (t > end) {
    if (t > end + NQ_tol_knot) status = -1;
    t = end;
  }
  t = std::max(t, start);
  return found;
}

// The 2 m knots that the span at `node` depends on.
template <Direction D>
void gatherKnots(const nq_snd* node, ptrdiff_t step, int m, double* knots) {
  const nq_snd* at = node;
  for (int i = m - 1; i >= 0; --i) {
    knots[i] = *(at->*D.kn);
    if (i) at = step ? at - step : at->*D.prev;
  }
  at = node;
  for (int i = m; i < 2 * m; ++i) {
    at = next<D>(at, step);
    knots[i] = *(at->*D.kn);
  }
}

// Point and first partials from the given sides of the knot lines (1 above, -1 below); outputs may
// be null.
int evalSides(const nq_surface* s, double u, double v, int sideU, int sideV, double* P, double* Su,
              double* Sv);
// The length of the span at x in a direction, or of the one on the given side, with the sign that
// leads from x to its farther end.
double inward(const nq_surface* s, int dir, double x, int side = 1);
// Point, first partials and unit normal from the given sides, also of faces and offsets. Where a
// profile stands still its partial is that of a place inside, a tenth of the tolerance away: from
// there a cubic follows it best.
int evalSidesNormal(const nq_ob* ob, double u, double v, int sideU, int sideV, double tol,
                    double* P, double* Su, double* Sv, double* N);

}  // namespace nqi
