/*
 * Finds where the boundary edges of side 0 pierce a tube, and which stretches of those edges near
 * it have no other edge running along them. The crossing search intersects each edge with the
 * function's own copy of the tube and keeps one best hit by u. The rim search needs no
 * intersection: it gathers edges whose boxes overlap the tube's, cuts them where other edges end,
 * and tests the middle of each stretch against the other gathered edges.
 */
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

std::optional<double> footOn(const nq_curve* curve, const double* P, double tol) {
  Triple foot;
  double t;
  // The box test, which takes the squared tolerance, spares far curves the search. The distance is
  // then measured at the parameter found, because even the closest point may lie too far off. A
  // failed search or evaluation counts as no foot.
  if (nq_box_pt_eps2(nq_box(curve), P, tol * tol) && rma_clspt_crv(curve, P, 0, &t) == 0 &&
      nq_eval1_0(t, curve, foot) == 0 && nq_v_dist(P, foot, 3) < tol)
    return t;
  return std::nullopt;
}

// The ends of a curve, and where others end between them.
std::vector<double> jointsOn(const nq_curve* curve, const std::vector<const nq_curve*>& others,
                             double tol) {
  const Interval domain = domainOf(curve);
  const auto endOf = [](const nq_curve* any, int end) {
    Triple P;
    nq_eval1_0(domainOf(any).at(end), any, P);
    return Vector(P.xyz);
  };
  const Vector ends[] = {endOf(curve, 0), endOf(curve, 1)};
  std::vector<double> joints = {domain.t0, domain.t1};
  for (const nq_curve* other : others)
    for (int end : {0, 1}) {
      const Vector P = endOf(other, end);
      // Edges that meet this one at its own ends would cut off slivers there. The test also skips
      // the curve's own ends, as `others` may contain it. On a line from 0 to 10 with tol 0.1, an
      // end at 0.15 is skipped and one at 4 becomes a joint.
      if (std::min(distance(P, ends[0]), distance(P, ends[1])) < 2 * tol) continue;
      if (const auto t = footOn(curve, Triple(P), tol)) joints.push_back(*t);
    }
  std::ranges::sort(joints);
  return joints;
}

RimPiece wholeOf(zs_msf_multiSrf_srf* entry, const BoundaryEdge& edge) {
  const Interval domain = domainOf(edge.curve);
  return {entry, edge.edge, edge.index, domain.t0, domain.t1};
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
  // Handed by address to the intersection of every edge and freed once after the loops, while each
  // edge has its own list of hits.
  nq_spa_tr* tree = nullptr;
  for (zs_msf_multiSrf_srf* entry : *header->multiSrf[0])
    for (const SideBoundary boundary(entry); const BoundaryEdge& edge : boundary.edges()) {
      nq_csxh hits{{NQ_K_CSXH}, edge.curve, srf, NQ_tol_dist, 0, nullptr};
      nq_x_crv_srf_dat(&hits, &tree);
      // The side test comes last because it extracts a section of the tube for each hit. Of hits
      // at u 0.2 and 0.7, end 0 keeps 0.2 and end 1 keeps 0.7; at equal u the first one found
      // stays.
      for (const nq_csx* hit : nqi::Ring(hits.first))
        if ((!best || (end ? hit->uv[0] > best->uv[0] : hit->uv[0] < best->uv[0])) && isWanted(hit))
          best = {{hit->uv[0], hit->uv[1]}, wholeOf(entry, edge)};
      nq_db_csxdl_eps(&hits.first);
    }
  nq_spa_tr_del(tree);
  return best;
}

std::vector<RimPiece> rimNear(const nq_surface* tube, const zs_msf_header* header) {
  std::vector<SideBoundary> boundaries;  // own the curves
  std::vector<RimPiece> edges;
  std::vector<const nq_curve*> curves;
  for (zs_msf_multiSrf_srf* entry : *header->multiSrf[0])
    for (const BoundaryEdge& edge : boundaries.emplace_back(entry).edges())
      if (nq_box_Xover(nq_box(tube), nq_box(edge.curve), 0, 3)) {
        // Both lists grow in step: one index has to name the same edge in each, or an edge would
        // be compared with itself below.
        edges.push_back(wholeOf(entry, edge));
        curves.push_back(edge.curve);
      }

  std::vector<RimPiece> rim;
  for (size_t i = 0; i < edges.size(); ++i) {
    const std::vector<double> joints = jointsOn(curves[i], curves, header->dist_tol);
    for (size_t k = 1; k < joints.size(); ++k) {
      Triple ends[2], middle;
      for (int end : {0, 1}) nq_eval1_0(joints[k - 1 + end], curves[i], ends[end]);
      nq_eval1_0((joints[k - 1] + joints[k]) / 2, curves[i], middle);
      // Measured by way of the middle, so that a closed edge, whose ends coincide, has a length
      // too. The middle of a straight stretch of length 1 is 0.5 from its ends, and the tolerance
      // at most 0.1, so an edge that only touches an end does not match.
      const double length = nq_v_dist(ends[0], middle, 3) + nq_v_dist(middle, ends[1], 3);
      // Curves that only end where a short stretch ends are not to count.
      const double tol = std::min(kFreeEndReach * header->dist_tol, length / 10);
      bool isShared = false;  // twins have one curve
      for (size_t other = 0; other < curves.size() && !isShared; ++other)
        isShared = other != i && footOn(curves[other], middle, tol);
      // Joints that coincide, as where two edges end at one point, leave stretches of no length,
      // which are dropped here.
      if (length > NQ_tol_dist && !isShared)
        rim.push_back({edges[i].entry, edges[i].edge, edges[i].index, joints[k - 1], joints[k]});
    }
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
  // Without a crossing uv keeps what it held, while the other outputs are reset.
  if (crossing) nq_V_copy(crossing->uv, uv, 2);
  return crossing.has_value();
}
