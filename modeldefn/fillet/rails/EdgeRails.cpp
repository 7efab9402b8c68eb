/*
 * Finds out whether rails, drawn as curves in the (u, v) of their surfaces, follow a boundary, and
 * which way they run along it. Each public function first gathers the caller's arrays into Rail
 * records. Two of them then ask strictly for a natural edge that is plain and followed at an even
 * pace; the others go by boundaryDirection, which also handles the edges of faces. The flow
 * functions combine the first direction found with the flip of that rail's side.
 */
#include "modeldefn/fillet/rails/EdgeRails.h"

#include <vector>

#include "krNQ/Owned.h"
#include "modeldefn/fillet/records/SideSurface.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"

using nqv::domainOf;
using nqv::Interval;

namespace {

// A rail with what it lies on; `srf` is null when the caller's arrays name nothing.
struct Rail {
  const nq_curve* crv = nullptr;
  int index = -1;
  nq_face* face = nullptr;
  nq_surface* srf = nullptr;
};

// Unusable arrays give an empty list. A single bad rail keeps its place with a null `srf`, so the
// size still equals nRails and later tests take that rail to be off the boundary. The box is
// tested here because edgeUnder reads it unchecked.
std::vector<Rail> railsOf(int nSrfs, nq_ob* const* objects, int nRails, const int* indices,
                          const nq_curve* const* curves) {
  if (nSrfs < 1 || nRails < 1 || !objects || !indices || !curves) return {};
  std::vector<Rail> rails(nRails);
  for (int i = 0; i < nRails; ++i) {
    if (indices[i] < 0 || indices[i] >= nSrfs || !nq_box(curves[i]) || curves[i]->dim > 3) continue;
    rails[i] = {curves[i], indices[i]};
    zs_msf_get_srfobj_fsrf(objects[indices[i]], &rails[i].face, &rails[i].srf);
  }
  return rails;
}

// A straight line, run through at an even pace.
bool zs_msf_bs_q_uv_line(const nq_spline* s) {
  if (s->dim != 2) return false;
  const Interval domain = domainOf(s);
  double A[2], B[2], P[2], Q[2];
  nq_eval1_0(domain.t0, s, A);
  nq_eval1_0(domain.t1, s, B);
  for (const nq_cnd* node = s->first; node != s->end; node = node->next)
    for (int j = 1; j <= 2 * s->deg && node->kn != node->next->kn; ++j) {
      const double t = Interval{*node->kn, *node->next->kn}.at(j / (2.0 * s->deg));
      const double fraction = (t - domain.t0) / domain.length();
      nq_eval1_0(t, s, P);
      nq_V_aApbB(1 - fraction, A, fraction, B, Q, 2);
      if (!(nq_v_dist(P, Q, 2) <= NQ_tol_knot)) return false;
    }
  return true;
}

// Numbers the edges round the domain: 0 at the least v, 1 at the greatest u, 2 at the greatest v,
// 3 at the least u. Even edges thus run along u and odd ones along v, which `edge % 2` relies on
// elsewhere. The rail's whole box has to reach no further inwards than the tolerance.
int edgeUnder(const Rail& rail) {
  const nq_mmbox* box = nq_box(rail.crv);
  const auto [u, v] = nqv::surfaceDomainOf(rail.srf);
  if (box->max[1] < v.t0 + NQ_tol_knot) return 0;
  if (box->min[0] > u.t1 - NQ_tol_knot) return 1;
  if (box->min[1] > v.t1 - NQ_tol_knot) return 2;
  return box->max[0] < u.t0 + NQ_tol_knot ? 3 : -1;
}

bool zs_msf_srf_edge_q_plain(const nq_surface* srf, int edge, double a, double b) {
  const auto [u, v] = nqv::surfaceDomainOf(srf);
  const double places[] = {v.t0, u.t1, v.t1, u.t0};
  const krNQ::OwnedSpline whole(nq_bs_srf_u_v(edge % 2 == 0, places[edge], srf, nullptr));
  const krNQ::OwnedSpline part(nq_bs_trim(a, b, whole));
  if (!part || part->n > nq_n_sp_in_bs(part)) return false;
  if (!part->rat) return true;
  const double weight = part->first->crd[part->dim];
  // The tolerance is relative to the first weight: 2 and 2.000001 pass as equal.
  for (const nq_cnd* node = part->first; node; node = node->next)
    if (std::abs(node->crd[part->dim] - weight) > 1e-6 * weight) return false;
  return true;
}

// The plain edge that the rail follows at an even pace, else -1.
int zs_msf_pcrv_srf_edge(const Rail& rail) {
  if (!rail.srf || rail.crv->n != 1 || !zs_msf_bs_q_uv_line(rail.crv->first)) return -1;
  const int edge = edgeUnder(rail);
  if (edge < 0) return -1;
  const nq_mmbox* box = nq_box(rail.crv);
  // Only the stretch under the rail has to be plain; `edge % 2` picks the coordinate that runs
  // along the edge.
  return zs_msf_srf_edge_q_plain(rail.srf, edge, box->min[edge % 2], box->max[edge % 2]) ? edge
                                                                                         : -1;
}

// The following functions tell how a rail runs: 1 with the boundary, -1 against it, 0 off it.

int zs_msf_pcrv_srf_edge_dir(const Rail& rail) {
  const int edge = edgeUnder(rail);
  if (edge < 0) return 0;
  double uv[3], duv[3];
  nq_eval1_1(domainOf(rail.crv).middle(), rail.crv, uv, duv);
  // The boundary runs with rising u on edge 0 and rising v on 1, then with falling u on 2 and
  // falling v on 3. A rail on edge 2 with falling u gives 1.
  return (edge < 2 ? duv[edge % 2] > 0 : duv[edge % 2] < 0) ? 1 : -1;
}

int directionAlong(const Rail& rail, const nq_tedge* edge) {
  constexpr int kSamples = 5;
  const auto [u, v] = nqv::surfaceDomainOf(rail.srf);
  // Tells the two sides of a seam apart, which are one in space.
  const double uvTol = 0.1 * std::min(u.length(), v.length());
  int ahead = 0;
  double before = 0;
  // The samples lie at 1/6 to 5/6 of the rail, clear of its ends. One of them off the edge is
  // enough for 0.
  for (int k = 1; k <= kSamples; ++k) {
    double uv[3] = {}, onEdge[3] = {}, t = 0, P[3], Q[3];
    nq_eval1_0(domainOf(rail.crv).at(k / (kSamples + 1.0)), rail.crv, uv);
    if (rma_clspt_crv(edge->pcrv, uv, 0, &t) != 0) return 0;
    nq_eval1_0(t, edge->pcrv, onEdge);
    nq_eval2_0(uv[0], uv[1], rail.srf, P);
    nq_eval2_0(onEdge[0], onEdge[1], rail.srf, Q);
    if (!(nq_v_dist(uv, onEdge, 2) < uvTol &&
          nq_v_dist(P, Q, 3) < std::max(NQ_tol_dist, edge->tol)))
      return 0;
    // The steps vote, since one of them may cross the start of a closed edge.
    if (k > 1) ahead += t > before ? 1 : -1;
    before = t;
  }
  // Five samples cast four votes, so one step over the start of a closed edge still leaves 3
  // against 1. A tie gives -1.
  return ahead > 0 ? 1 : -1;
}

// A single edge has to hold all samples of the rail; the first one that does decides.
int zs_msf_pcrv_face_edge_dir(const Rail& rail) {
  for (const nq_boundary* loop : nqi::Ring(rail.face->bnd))
    for (const nq_tedge* edge : nqi::Ring(loop->te))
      if (const int direction = directionAlong(rail, edge)) return direction;
  return 0;
}

int boundaryDirection(const Rail& rail) {
  return !rail.srf   ? 0
         : rail.face ? zs_msf_pcrv_face_edge_dir(rail)
                     : zs_msf_pcrv_srf_edge_dir(rail);
}

// What is known of the first rail on a boundary: whether it runs with it, and whether its side is
// turned over.
struct Flow {
  bool forwards, flipped;
};
std::optional<Flow> flowOf(const std::vector<Rail>& rails, const int* flags) {
  // `rail.index` can be used below, since a direction other than 0 needs a surface, and only rails
  // with a checked index have one.
  if (flags)
    for (const Rail& rail : rails)
      if (const int direction = boundaryDirection(rail))
        return Flow{direction > 0, zs_msf_set_srf_flip(rail.face, flags[rail.index]) != 0};
  return std::nullopt;
}

}  // namespace

int zs_msf_is_rail_along_srf_edge(int nSrfs, nq_ob* const* srfObjs, int nRails,
                                  const int* railSrfIdx, const nq_curve* const* rails) {
  const std::vector<Rail> all = railsOf(nSrfs, srfObjs, nRails, railSrfIdx, rails);
  return all.size() == 1 ? zs_msf_pcrv_srf_edge(all[0]) : -1;
}

int zs_msf_is_rail_along_srf_edges(int nSrfs, nq_ob* const* srfObjs, int nRails,
                                   const int* railSrfIdx, const nq_curve* const* rails) {
  const std::vector<Rail> all = railsOf(nSrfs, srfObjs, nRails, railSrfIdx, rails);
  if (all.empty() || nRails != nSrfs) return 0;
  for (const Rail& rail : all) {
    const int edge = zs_msf_pcrv_srf_edge(rail);
    // With as many rails as surfaces and no index twice, each surface has a rail of its own.
    if (edge < 0 || std::ranges::count(all, rail.index, &Rail::index) > 1) return 0;
    if ((edge % 2 ? rail.srf->degv : rail.srf->degu) <= 1) return 0;
  }
  return 1;
}

int zs_msf_pcrv_on_srfobj_edge(int nSrfs, nq_ob* const* srfObjs, int nRails, const int* railSrfIdx,
                               const nq_curve* const* rails) {
  // Either direction counts, as -1 converts to true as well.
  return std::ranges::any_of(railsOf(nSrfs, srfObjs, nRails, railSrfIdx, rails), boundaryDirection);
}

int zs_msf_railWall_rail_flow(int nSrfs, nq_ob* const* srfObjs, const int* srfFlags, int nRails,
                              const int* railSrfIdx, const nq_curve* const* rails) {
  const auto flow = flowOf(railsOf(nSrfs, srfObjs, nRails, railSrfIdx, rails), srfFlags);
  if (!flow) return 0;
  const int* lead =
      std::find_if(srfFlags, srfFlags + nSrfs, [](int flag) { return flag != msf::kLeaveOut; });
  // The direction is turned when the rail's side is flipped otherwise than the first surface not
  // left out: a forward rail on a flipped side gives 0 if that surface's flag is 0.
  const bool inverted = lead != srfFlags + nSrfs && flow->flipped != (*lead != 0);
  return flow->forwards != inverted;
}

int zs_msf_tan_tube_rail_flow(int nSrfs, nq_ob* const* srfObjs, const int* srfFlags, int nRails,
                              const int* railSrfIdx, const nq_curve* const* rails, double c,
                              double s) {
  if (!(std::abs(s) <= NQ_tol_dist && std::abs(std::abs(c) - 1) <= NQ_tol_dist)) return 0;
  const auto flow = flowOf(railsOf(nSrfs, srfObjs, nRails, railSrfIdx, rails), srfFlags);
  // A flipped side and a negative c each turn the answer: forwards, not flipped and c = -1 give 0.
  return flow && (flow->forwards != flow->flipped) != (c < 0);
}
