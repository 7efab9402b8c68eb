/*
 * Builds the walls that extend a panel gap's edges, and the floor between two such walls. A wall
 * is fitted along the far edges of the fillet's surfaces and handed to the gap as closeOut_srf,
 * which has to be there before the floor can be made. For the floor the far edge of each wall is
 * joined into one spline, the pair is levelled at the start and then at the end, and a ruled
 * surface is laid between them. On request that surface is fitted anew between its own edges. Lost
 * curves travel on as null owners, so one test before the fit covers every failure up to there.
 */
#include "modeldefn/fillet/gap/CloseOuts.h"

#include "modeldefn/fillet/freeform/Freeform.h"
#include "modeldefn/fillet/records/Header.h"
#include "modeldefn/fillet/records/KernelLists.h"
#include "modeldefn/fillet/records/SectionKinds.h"
#include "modeldefn/fillet/records/SideSurface.h"
#include "modeldefn/fillet/wall/RailWall.h"
#include "modeldefn/nqvalues/UsualTolerance.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"

using namespace msf;
using krNQ::OwnedCurve;
using krNQ::OwnedSpline;
using krNQ::OwnedSurface;

namespace {

// ---- The walls

FitOptions wallFitOptions(const zs_msf_header* header) {
  const zs_msf_panelGap_data* gap = header->panelGap_data;
  FitOptions fit = fitOptionsOf(header);
  fit.split_mode = kSplitIntoPieces;
  fit.split_side = 3;  // one for each piece of the rail
  fit.u_max = gap->closeOut_u_max;
  // With the edge's own degree it takes over the edge's knots too.
  fit.u_degree = gap->closeOut_u_degree == header->fit_u_degree ? 0 : gap->closeOut_u_degree;
  return fit;
}

// ---- The floor

// Null unless the surfaces' edges meet.
OwnedSpline zs_msf_closeOut_far_edge(const zs_msf_header* header) {
  if (!header || !header->panelGap_data) return {};
  OwnedCurve edges;
  for (const nq_srfs* member : members(header->panelGap_data->closeOut_srf))
    zs_msf_crv_append_bs(edges.address(),
                         nq_bs_srf_v(surfaceDomainOf(member->srf).v.t1, member->srf, nullptr));
  return singleSpline(edges);
}

// Lets both edges stop at the same parameter at that end. One that is lost becomes null.
void levelEnd(OwnedSpline (&edges)[2], int end, int mode) {
  // Any other mode passes both tests below and leaves the ends as they are.
  constexpr int kTrim = 0, kExtend = 2;
  if (!edges[0] || !edges[1]) return;
  const double ends[] = {domainOf(edges[0]).at(end), domainOf(edges[1]).at(end)};
  // An index into edges: at the end, with 5 and 7, it is 1, so mode 0 cuts edges[1] back to 5 and
  // mode 2 extends edges[0] to 7.
  const int longer = end ? ends[1] > ends[0] : ends[1] < ends[0];
  if (mode == kExtend) (end ? nq_bs_xtd_right : nq_bs_xtd_left)(edges[!longer], ends[longer]);
  if (mode != kTrim) return;
  Interval kept = domainOf(edges[longer]);
  (end ? kept.t1 : kept.t0) = ends[!longer];
  // An edge that lies wholly past the other's end has nothing left: [6, 9] cut back to 5 would be
  // [6, 5], so it becomes null. The trim reads the old edge before reset lets go of it.
  edges[longer].reset(kept.length() > 0 ? nq_bs_trim(kept.t0, kept.t1, edges[longer]) : nullptr);
}

// Changes both curves. Ends that were not levelled are not cut here: each whole edge is mapped
// linearly to the common range, so [0, 10] and [1, 9] both end up on [1, 9]. The ruling then needs
// them to agree in degree and knots.
OwnedSurface ruledBetween(nq_spline* a, nq_spline* b) {
  const Interval common{std::max(domainOf(a).t0, domainOf(b).t0),
                        std::min(domainOf(a).t1, domainOf(b).t1)};
  if (nq_bs_chv_ln(a, common.t0, common.t1) != 0 || nq_bs_chv_ln(b, common.t0, common.t1) != 0 ||
      nq_bs_compat_eps(a, b, NQ_tol_knot, NQ_tol_knot) != 0)
    return {};
  return OwnedSurface(nq_srf_rule(a, b, 0, 1, 1));
}

// A free-form fillet with straight sections between the edges of the ruled surface itself.
OwnedHeader refitted(nq_surface* ruled, double dist_tol, int u_degree, int u_max) {
  // These own the curves until freeform has returned; the rails below only borrow them.
  const OwnedCurve edges[] = {OwnedCurve(edgeLine(ruled, 0)), OwnedCurve(edgeLine(ruled, 1))};
  const nq_curve* const rails[] = {edges[0], edges[1]};
  nq_ob* const srf = ruled;
  const int zero = 0;
  zs_msf_header* header = nullptr;
  freeform({.sides = {{1, &srf, &zero, 1, &zero, &rails[0]}, {1, &srf, &zero, 1, &zero, &rails[1]}},
            .dist_tol = dist_tol,
            .angle_tol = std::numbers::pi,
            .ends = kBothEnds,
            .ff_opt = {0, 1, 0, 1},
            .xsectType = zs_msf_get_freeform_xsectType(0, 0, 0),
            .fit = {.split_mode = kSplitAtSurfaceChanges,
                    .split_side = 2,
                    .split_dist = 10 * usualTolerance(),
                    .u_max = std::clamp(u_max, 1, 200),
                    .u_degree = std::clamp(u_degree, 2, 10)}},
           &header);
  return OwnedHeader(header);
}

}  // namespace

// Takes one rail from each fillet surface. closeOut_srf is overwritten without being deleted, so
// it has to be null on entry.
bool msf::buildCloseOut(zs_msf_header* header) {
  std::vector<nq_ob*> srfs;
  std::vector<int> places;
  std::vector<const nq_curve*> rails;
  OwnedCurveList edges;
  for (const nq_srfs* member : members(header->filSrf)) {
    zs_msf_crvl_add(edges.address(), edgeLine(member->srf, 1));
    // The new curve is the last of the list, which the first one's prev points to. The list keeps
    // ownership.
    rails.push_back(edges->first->prev->crv);
    places.push_back(int(srfs.size()));
    srfs.push_back(member->srf);
  }
  const std::vector<int> flips(srfs.size());
  const int n = int(srfs.size());
  zs_msf_panelGap_data* gap = header->panelGap_data;
  zs_msf_header* built = nullptr;
  const int result =
      railWall({.side = {n, srfs.data(), flips.data(), n, places.data(), rails.data()},
                .dist_tol = header->dist_tol,
                .angle_tol = header->angle_tol,
                .radius = gap->closeOut_len,
                .radius_law = gap->closeOut_law,
                .fit = wallFitOptions(header)},
               {.draft_angle = 90, .wall_opt = 4}, &built);
  // Takes ownership before the result is looked at, so that whatever a failed call left behind is
  // deleted too.
  const OwnedHeader wall(built);
  if (result != 1) return false;
  // Lookups use one u for the fillet and its close-out, so both must start alike. If the fillet
  // starts at 2 and the wall at 0, a wall piece on [3, 5] moves to [5, 7].
  const double shift = uRangeOf(header->filSrf).t0 - uRangeOf(wall->filSrf).t0;
  for (const nq_srfs* member : members(wall->filSrf)) {
    const Interval range = surfaceDomainOf(member->srf).u;
    nq_srf_chv_lnu(member->srf, range.t0 + shift, range.t1 + shift);
  }
  // Leaves null in the wall's header, or its destructor would delete the surfaces that the gap now
  // holds.
  gap->closeOut_srf = std::exchange(wall->filSrf, nullptr);
  return true;
}

int zs_msf_panelGap_closeOut_srf(const zs_msf_header* hdr_a, const zs_msf_header* hdr_b,
                                 int start_mode, int end_mode, int refine, double dist_tol,
                                 int u_degree, int u_max, nq_surface** srf, double* dev0,
                                 double* dev1) {
  *srf = nullptr;
  *dev0 = *dev1 = 0;
  if (refine != 0 && refine != 1) return -1;
  OwnedSpline edges[] = {zs_msf_closeOut_far_edge(hdr_a), zs_msf_closeOut_far_edge(hdr_b)};
  levelEnd(edges, 0, start_mode);
  levelEnd(edges, 1, end_mode);
  OwnedSurface floor = edges[0] && edges[1] ? ruledBetween(edges[0], edges[1]) : OwnedSurface();
  if (!floor) return -1;
  const OwnedHeader refit = refine ? refitted(floor, dist_tol, u_degree, u_max) : nullptr;
  // If the fit yields nothing, the ruled surface itself is returned with deviations of 0, and the
  // result is still 0. A fitted one is copied because its header goes at the end of this function.
  if (refit && refit->filSrf) {
    *srf = nq_srf_copy(refit->filSrf->first->srf);
    *dev0 = refit->max_dev[kPositionDeviation];
    *dev1 = refit->max_dev[kPositionDeviation + 1];
  } else {
    *srf = floor.release();
  }
  return 0;
}
