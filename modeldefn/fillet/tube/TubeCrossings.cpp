#include "modeldefn/fillet/tube/TubeCrossings.h"

#include "modeldefn/fillet/records/SideBoundary.h"
#include "modeldefn/fillet/tube/TubeTrim.h"
#include "nq/nq_curve.h"
#include "nq/nq_intersect.h"
#include "nq/nq_surface.h"

std::optional<msf::TubeCrossing> msf::tubeCrossing(const nq_surface* tube,
                                                   const zs_msf_header* header, int side, int end) {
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
          best = {{hit->uv[0], hit->uv[1]}, entry, edge.edge, edge.index};
      nq_db_csxdl_eps(&hits.first);
    }
  nq_spa_tr_del(tree);
  return best;
}

int zs_msf_non_tan_tube_find_edge(const nq_surface* tube, const zs_msf_header* header, int side,
                                  int end, double* uv, zs_msf_multiSrf_srf** entry, nq_tedge** edge,
                                  int* edge_index) {
  const auto crossing = msf::tubeCrossing(tube, header, side, end);
  *entry = crossing ? crossing->entry : nullptr;
  *edge = crossing ? crossing->edge : nullptr;
  *edge_index = crossing ? crossing->index : -1;
  if (crossing) nq_V_copy(crossing->uv, uv, 2);
  return crossing.has_value();
}
