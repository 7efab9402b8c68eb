#include "modeldefn/fillet/tube/TubeCrossings.h"

#include "modeldefn/fillet/extend/EndSurface.h"
#include "modeldefn/fillet/records/SideBoundary.h"
#include "modeldefn/fillet/records/SideSurface.h"
#include "modeldefn/fillet/tube/TubeTrim.h"
#include "nq/nq_curve.h"
#include "nq/nq_intersect.h"
#include "nq/nq_surface.h"

namespace msf {
namespace {

// Whether the other curve passes by the middle of the first.
bool runsAlong(const nq_curve* curve, const nq_curve* other, double tol) {
  Triple middle, foot;
  double t;
  return nq_eval1_0(domainOf(curve).middle(), curve, middle) == 0 &&
         nq_box_pt_eps2(nq_box(other), middle, tol * tol) &&
         rma_clspt_crv(other, middle, 0, &t) == 0 && nq_eval1_0(t, other, foot) == 0 &&
         nq_v_dist(middle, foot, 3) < tol;
}

}  // namespace

std::optional<TubeCrossing> tubeCrossing(const nq_surface* tube, const zs_msf_header* header,
                                         int side, int end) {
  if (!tube || !header || !header->multiSrf[0]) return std::nullopt;
  krNQ::OwnedSurface srf(nq_srf_avoid_closed_single_span(tube));
  if (!srf) srf.reset(nq_srf_copy(tube));
  const auto isWanted = [&](const nq_csx* hit) {
    if (!(hit->d < NQ_tol_dist)) return false;
    if (side == kEitherSide) return true;
    const krNQ::OwnedSpline section(nq_bs_srf_u(hit->uv[0], srf, nullptr));
    return zs_msf_non_tan_tube_pt_LR(header, hit->uv, section) == side;
  };
  std::optional<TubeCrossing> best;
  nq_spa_tr* tree = nullptr;
  for (zs_msf_multiSrf_srf* entry : *header->multiSrf[0])
    for (const SideBoundary boundary(entry); const BoundaryEdge& edge : boundary.edges()) {
      nq_csxh hits{{NQ_K_CSXH}, edge.curve, srf, NQ_tol_dist, 0, nullptr};
      nq_x_crv_srf_dat(&hits, &tree);
      for (const nq_csx* hit : nqi::Ring(hits.first))
        if ((!best || (end ? hit->uv[0] > best->uv[0] : hit->uv[0] < best->uv[0])) && isWanted(hit))
          best = {{hit->uv[0], hit->uv[1]}, {entry, edge.edge, edge.index}};
      nq_db_csxdl_eps(&hits.first);
    }
  nq_spa_tr_del(tree);
  return best;
}

std::vector<RimPiece> rimNear(const nq_surface* tube, const zs_msf_header* header) {
  std::vector<SideBoundary> boundaries;  // own the curves
  std::vector<std::pair<RimPiece, const nq_curve*>> near;
  for (zs_msf_multiSrf_srf* entry : *header->multiSrf[0])
    for (const BoundaryEdge& edge : boundaries.emplace_back(entry).edges())
      if (nq_box_Xover(nq_box(tube), nq_box(edge.curve), 0, 3))
        near.push_back({{entry, edge.edge, edge.index}, edge.curve});

  std::vector<RimPiece> rim;
  for (const auto& [piece, curve] : near) {
    // Those that only end where a short edge ends are not to count.
    const double tol =
        std::min(kFreeEndReach * header->dist_tol, nq_len_crv(curve, header->dist_tol) / 10);
    if (std::ranges::none_of(near, [&](const auto& other) {
          return other.first != piece && runsAlong(curve, other.second, tol);
        }))
      rim.push_back(piece);
  }
  return rim;
}

}  // namespace msf

int zs_msf_non_tan_tube_find_edge(const nq_surface* tube, const zs_msf_header* header, int side,
                                  int end, double* uv, zs_msf_multiSrf_srf** entry, nq_tedge** edge,
                                  int* edge_index) {
  const auto crossing = msf::tubeCrossing(tube, header, side, end);
  *entry = crossing ? crossing->rim.entry : nullptr;
  *edge = crossing ? crossing->rim.edge : nullptr;
  *edge_index = crossing ? crossing->rim.index : -1;
  if (crossing) nq_V_copy(crossing->uv, uv, 2);
  return crossing.has_value();
}
