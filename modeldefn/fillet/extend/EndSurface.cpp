/*
 * Extends a fillet's surface at one end and stores the result in the header's surface list.
 * Fillets of kinds without open ends, tubes whose rail could go on, and fillets closed into a ring
 * are turned away first. The new piece is then kept as a separate member, merged into the end
 * member, or replaced by a plain continuation of that member where this comes close enough. The
 * tests for closed and free ends can also be used by themselves.
 */
#include "modeldefn/fillet/extend/EndSurface.h"

#include <array>

#include "krNQ/Owned.h"
#include "modeldefn/fillet/extend/Combine.h"
#include "modeldefn/fillet/extend/EndPiece.h"
#include "modeldefn/fillet/fit/FittedSurfaces.h"
#include "modeldefn/fillet/records/RailEval.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"
#include "nq/nq_topo.h"

using namespace msf;

namespace {

enum : int { kMerge = 0, kKeepApart = 1, kContinueOrMerge = 2 };  // values of storeMode

bool zs_msf_q_uv_at_srf_boundary(const double* uv, double tol, const zs_msf_multiSrf_srf* entry) {
  constexpr int kWellInside = 3;
  nq_face* face;
  nq_surface* srf;
  zs_msf_get_fsrf(entry, &face, &srf);
  nq_tedge* edge;
  double t;
  // With a face, its trimmed boundary decides; the edges of the surface's domain matter only
  // without one.
  if (face) return nq_act_pt_face(face, uv, tol, &edge, &t) != kWellInside;
  const auto pointAt = [&](double u, double v) {
    Triple P;
    nq_eval2_0(u, v, srf, P);
    return Vector(P.xyz);
  };
  const auto [u, v] = surfaceDomainOf(srf);
  // Each domain limit is tried with the other parameter held, and the distance is taken in space,
  // so `tol` is a length and not a parameter step.
  return std::ranges::any_of(
      std::array{pointAt(u.t0, uv[1]), pointAt(u.t1, uv[1]), pointAt(uv[0], v.t0),
                 pointAt(uv[0], v.t1)},
      [&](const Vector& Q) { return distance(Q, pointAt(uv[0], uv[1])) < tol; });
}

}  // namespace

bool msf::hasOpenEnds(const zs_msf_header* header) {
  return header->rail_mode == kCentreRail || header->fillet_kind == kPanelGap ||
         (header->fillet_kind == kTube && header->tube_data && !header->tube_data->tangent());
}

void zs_msf_q_filSrf_closed_u(const zs_msf_header* header, double tolDist, double tolAng, int* g0,
                              int* g1) {
  constexpr int kSteps = 5;
  *g0 = *g1 = header->filSrf != nullptr;
  // Both ends are tested against each other, because a short edge may lie wholly on a longer one:
  // that passes from the short side but fails from the long one.
  for (int end = 0; end < 2 && *g0; ++end) {
    const nq_surface* own = endMember(header->filSrf, end)->srf;
    const nq_surface* other = endMember(header->filSrf, !end)->srf;
    const auto [u, v] = surfaceDomainOf(own);
    const double otherU = surfaceDomainOf(other).u.at(!end);
    const krNQ::OwnedSpline edge(nq_bs_srf_u(otherU, other, nullptr));
    for (int i = 0; i <= kSteps && *g0; ++i) {
      Triple P, Q, M, N;
      double t = 0;
      nq_eval2_0normal(u.at(end), v.clamp(v.at(double(i) / kSteps)), own, 1, P, M);
      rma_clspt_crv(edge, P, 0, &t);
      nq_eval2_0normal(otherU, t, other, 1, Q, N);
      *g0 = nq_v_dist(P, Q, 3) <= tolDist;
      *g1 &= *g0 && sineBetween(Vector(M.xyz), Vector(N.xyz)) <= tolAng;
    }
  }
}

int zs_msf_q_freeRail_end_free(const zs_msf_header* header, int side, int end, double tol) {
  const zs_msf_freeRail_piece* piece = header->freeRail ? header->freeRail->first(side) : nullptr;
  if (!piece) return 0;
  // The list is closed in a ring, so the piece before the first is the last one.
  if (end) piece = piece->prev;
  const double t = domainOf(piece->uv_crv).at(end != 0);
  auto tip = piecePointAt(piece, t);
  double uv[3] = {};
  nq_eval1_0(t, piece->uv_crv, uv);
  zs_msf_multiSrf_srf* entry = piece->srf_entry;
  if (!tip || !makeUnit(tip->dP) || !zs_msf_q_uv_at_srf_boundary(uv, tol, entry)) return 0;
  // The probe goes 10/3 of tol past the tip, but a side is accepted only within 2 tol. With tol =
  // 0.003 that is 0.01 against 0.006, so the edge just left behind is not taken for a continuation
  // when the rail runs straight off it.
  const Vector beyond = tip->P + (end ? 10.0 : -10.0) / 3 * tol * tip->dP;
  return !zs_msf_pt_to_multiSrf(header, side, Triple(beyond), tol, 2 * tol, 1, &entry, uv);
}

int zs_msf_xtd_filSrf(zs_msf_header* header, int side, int storeMode, int xtype, double ext) {
  if (!header) return -1;
  if (!hasOpenEnds(header) ||
      (header->fillet_kind == kTube &&
       !zs_msf_q_freeRail_end_free(header, 0, side, kFreeEndReach * header->dist_tol)))
    return 0;
  nq_srfl* list = header->filSrf;
  if (!list) return -1;
  int closed, smoothly;
  zs_msf_q_filSrf_closed_u(header, header->dist_tol, header->angle_tol, &closed, &smoothly);
  // A reference to the list's own pointer, so that replacing S below also updates the list.
  nq_surface*& S = endMember(list, side)->srf;
  // Ends that meet in position are enough to rule out a piece, whether or not they meet smoothly.
  krNQ::OwnedSurface piece(closed ? nullptr : zs_msf_xtd_endSrf(header, S, side, xtype, ext));
  if (!piece || storeMode < kMerge || storeMode > kContinueOrMerge) return 0;
  if (storeMode == kKeepApart) {
    addAtEnd(side, list, piece.release());
    return 1;
  }
  if (storeMode == kContinueOrMerge)
    if (nq_surface* continued = combineAtEnd(side, true, S, piece, header->dist_tol)) {
      nq_delete(&S);
      S = continued;
      return 1;
    }
  return mergeAtEnd(side, &S, piece.release());
}
