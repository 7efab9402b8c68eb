// The edges become one rail, and the ball's path another. That counts if it is closed like the
// edges and as long within a fifth, and if a ball that is set beside the edges has its centre on
// it.

#include "modeldefn/fillet/rolling/RoundEdgeRail.h"

#include <limits>

#include "modeldefn/fillet/rails/ClosedRail.h"
#include "modeldefn/fillet/records/ScopedValue.h"
#include "modeldefn/fillet/records/SideSurface.h"
#include "modeldefn/fillet/rolling/CentreRail.h"
#include "modeldefn/fillet/rolling/CentreRailChain.h"
#include "modeldefn/fillet/sections/SectionAt.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"

namespace msf {
namespace {

bool isSound(const zs_msf_header* header, const SideInput (&sides)[2], const EdgeChain& chain) {
  if (chain.n < 1 || !chain.crvs || !chain.idx[0] || !chain.idx[1]) return false;
  for (int i = 0; i < chain.n; ++i) {
    const nq_curve* edge = chain.crvs[i];
    if (nq_id_object(edge) != NQ_K_CRV || edge->dim != 3) return false;
    const double length = nq_len_crv(edge, header->dist_tol);
    if (!(length > NQ_tol_dist) || !std::isfinite(length)) return false;
    for (int side : {0, 1})
      if (!entryOf(header, side, sides[side], chain.idx[side][i])) return false;
  }
  return true;
}

// Whether the first edge runs against N1 x N0.
bool runsBackwards(const zs_msf_header* header, const SideInput (&sides)[2],
                   const EdgeChain& chain) {
  const nq_curve* edge = chain.crvs[0];
  Triple P, T;
  nq_eval1_1(nqv::besideStandstill(edge, domainOf(edge).middle()), edge, P, T);
  Vector normals[2];
  for (int side : {0, 1}) {
    const zs_msf_multiSrf_srf* entry = entryOf(header, side, sides[side], chain.idx[side][0]);
    double uv[2] = {};
    rma_clspt_srf(surfaceOf(entry), P, 0, uv);
    normals[side] = orientedNormal(entry, uv).value_or(Vector());
  }
  return cross(normals[1], normals[0]) * Vector(T.xyz) < 0;
}

void zs_msf_cenRail_from_crvs(zs_msf_header* header, const SideInput (&sides)[2],
                              const EdgeChain& chain) {
  const bool reversed = runsBackwards(header, sides, chain);
  for (int k = 0; k < chain.n; ++k) {
    const int i = reversed ? chain.n - 1 - k : k;
    const double length = nq_len_crv(chain.crvs[i], header->dist_tol);
    const auto copyFrom = [&](const nq_curve* const* curves) {
      nq_curve* copy = curves ? nq_crv_copy(curves[i]) : nullptr;
      if (reversed) nq_crv_rev_dir(copy);
      nq_crv_chv_ln(copy, 0, length);
      return copy;
    };
    zs_msf_add_cenRail_piece(header, copyFrom(chain.crvs), copyFrom(chain.uv[0]),
                             copyFrom(chain.uv[1]), entryOf(header, 0, sides[0], chain.idx[0][i]),
                             entryOf(header, 1, sides[1], chain.idx[1][i]));
  }
  layEndToEnd(header->cenRail, 0);
  header->cenRail->kind = reversed ? kRoundEdgeReversed : kRoundEdge;
}

struct RailPlace {
  zs_msf_cenRail_piece* piece = nullptr;
  double t = 0, distance = std::numeric_limits<double>::max();
};

RailPlace nearestPlace(const zs_msf_cenRail* rail, const double* P) {
  RailPlace best;
  for (zs_msf_cenRail_piece* piece : *rail) {
    double t = 0, Q[3];
    if (rma_clspt_crv(piece->crv, P, 0, &t) == 0 && nq_eval1_0(t, piece->crv, Q) == 0 &&
        distance(Vector(P), Vector(Q)) < best.distance)
      best = {piece, t, distance(Vector(P), Vector(Q))};
  }
  return best;
}

// Whether a ball beside the edges has its centre on the header's rail.
bool zs_msf_cenRail_matches_crvs(zs_msf_header* header, zs_msf_cenRail* edges, double length) {
  const zs_msf_cenRail* path = header->cenRail;
  const ScopedValue rail(header->cenRail, edges);
  const ScopedValue chordType(header->chordType, 0);
  const ScopedValue law(header->radius_law, nullptr);
  const ScopedValue plainArc(header->xsectType, 0);
  for (int i = 1; i < 10; ++i) {
    const OwnedSection x = sectionAt(header, Interval{edges->u0, edges->u1}.at(i / 10.0));
    if (x && nearestPlace(path, x->centre).distance < std::max(header->dist_tol, 0.01 * length))
      return true;
  }
  return false;
}

// Lets a closed rail start beside the start of the edges.
void zs_msf_cenRail_align_start(zs_msf_cenRail* rail, const zs_msf_cenRail* edges) {
  double start[3];
  nq_set_pt_soe_crv(edges->first->crv, 0, start);
  const auto [piece, t, gap] = nearestPlace(rail, start);
  if (!piece) return;
  const Interval range = domainOf(piece->crv);
  const double margin = std::max(0.001 * range.length(), NQ_tol_knot);
  rail->first = t >= range.t1 - margin ? piece->next : piece;
  if (t > range.t0 + margin && t < range.t1 - margin) {
    auto* front = new zs_msf_cenRail_piece;
    front->crv = nq_crv_div(t, piece->crv);
    front->uv_crv0 = nq_crv_div(t, piece->uv_crv0);
    front->uv_crv1 = nq_crv_div(t, piece->uv_crv1);
    front->srf0 = piece->srf0;
    front->srf1 = piece->srf1;
    rail->append(front);
  }
  layEndToEnd(rail, 0);
}

}  // namespace

zs_msf_multiSrf_srf* entryOf(const zs_msf_header* header, int side, const SideInput& input,
                             int index) {
  if (!input.srfs || index < 0 || index >= input.nSrfs) return nullptr;
  return zs_msf_find_srf_in_multiSrf(header, input.srfs[index], side, -1);
}

int buildRoundEdgeRail(zs_msf_header* header, const SideInput (&sides)[2], const EdgeChain& chain) {
  dropOutdatedRail(header);
  if (header->cenRail) return header->cenRail->count;
  dropSections(header);
  if (header->rail_mode == kFreeRails || !isSound(header, sides, chain)) return 0;

  zs_msf_cenRail_from_crvs(header, sides, chain);
  const int edgesClosed = zs_msf_q_closed(header), kind = header->cenRail->kind;
  const double edgeLength = header->cenRail->u1;
  zs_msf_cenRail* edges = std::exchange(header->cenRail, nullptr);
  double length = 0;
  int closed = 0;
  const bool pathFits = zs_msf_cenRail_from_offsets(header, 1, &length, &closed) &&
                        closed == edgesClosed && std::abs(length - edgeLength) < 0.2 * edgeLength &&
                        zs_msf_cenRail_matches_crvs(header, edges, length);
  if (pathFits && closed) zs_msf_cenRail_align_start(header->cenRail, edges);
  keepOneRail(header, edges, !pathFits);
  header->cenRail->kind = kind;
  stampRail(header);
  return header->cenRail->count;
}

}  // namespace msf

int zs_msf_round_cenRail_bld(zs_msf_header* header, nq_ob* const* srfs0, nq_ob* const* srfs1, int n,
                             const nq_curve* const* crvs, const int* idx0,
                             const nq_curve* const* uv0, const int* idx1,
                             const nq_curve* const* uv1) {
  if (!header || !header->multiSrf[0] || !header->multiSrf[1]) return 0;
  return msf::buildRoundEdgeRail(
      header, {{header->multiSrf[0]->count, srfs0}, {header->multiSrf[1]->count, srfs1}},
      {n, crvs, {idx0, idx1}, {uv0, uv1}});
}
