// A symmetric fillet follows its rail, but may go on beyond the rail's ends. So it is split there
// first. Then trim curves are fitted as for any fillet, and those of side 0 that run along the rail
// are left out or, if asked for, replaced by the rail itself.

#include "modeldefn/fillet/trim/SymmetricTrim.h"

#include "modeldefn/fillet/rails/ClosedRail.h"
#include "modeldefn/fillet/records/Header.h"
#include "modeldefn/fillet/records/KernelLists.h"
#include "modeldefn/fillet/records/ScopedValue.h"
#include "modeldefn/fillet/records/SideSurface.h"
#include "modeldefn/fillet/sections/SectionList.h"
#include "modeldefn/fillet/trim/TrimCurves.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"

using namespace msf;
using krNQ::OwnedCurve;
using krNQ::OwnedSpline;

namespace {

// The range from the first section to the last, without a clip.
std::optional<Interval> touchableRange(zs_msf_header* header) {
  const ScopedValue sections(header->xsections, nullptr);
  std::optional<Interval> range;
  if (zs_msf_xse_add_end_xsect(header, nullptr, nullptr, -1, 0) &&
      zs_msf_xse_add_end_xsect(header, nullptr, nullptr, -1, 1))
    range = {header->xsections->first->u, header->xsections->last()->u};
  zs_msf_xsections_dbl(header);
  return range;
}

// Each piece is made to start where the one before ends.
OwnedSpline joinedRail(const zs_msf_cenRail* rail) {
  OwnedCurve joined;
  for (const zs_msf_cenRail_piece* piece : *rail) {
    OwnedSpline spline = singleSpline(piece->crv);
    if (!spline) return {};
    if (joined) nq_set_pt_soe_crv(joined, 1, spline->first->crd);
    zs_msf_crv_append_bs(joined.address(), spline.release());
  }
  return singleSpline(joined);
}

// The rail's parameter, from `least` on, of a point within maxDist that has P across from it.
std::optional<double> zs_msf_pt_on_rail_plane(const zs_msf_header* header, const Vector& P,
                                              double maxDist, double least = -INFINITY) {
  for (const zs_msf_cenRail_piece* piece : *header->cenRail) {
    double t = 0, uv[3], duv[3];
    if (rma_clspt_crv(piece->crv, Triple(P), 0, &t) != 0) continue;
    nq_eval1_1(t, piece->uv_crv0, uv, duv);
    const auto S = evalSurface(piece->srf0->srf, uv, 1);
    Vector T = S ? S->along(duv[0], duv[1]) : Vector();
    if (!makeUnit(T)) continue;
    const Vector offset = P - S->P;
    const bool inPlane =
        std::abs(offset * T) < std::max(header->dist_tol, std::sin(kDegree) * offset.length());
    if (inPlane && t >= least && offset.length() < maxDist) return t;
  }
  return std::nullopt;
}

// The two surfaces meet at u = t afterwards.
void zs_msf_srfl_split_at_pt(nq_srfl* list, double t, const double* P) {
  nq_srfs* member = memberAround(t, list);
  double uv[2] = {};
  if (!member || rma_clspt_srf(member->srf, P, 0, uv) != 0) return;
  const Interval range = surfaceDomainOf(member->srf).u;
  if (!splitMember(list, member, uv[0])) return;
  nq_srf_chv_lnu(member->srf, range.t0, t);
  nq_srf_chv_lnu(member->next->srf, t, range.t1);
}

// A copy of the fillet whose extensions are surfaces of their own, and whose surfaces have the
// rail's parameter at those ends that lie on the rail.
OwnedSurfaceList zs_msf_symm_filSrf_split_at_rail_ends(const zs_msf_header* header, double reach) {
  OwnedSurfaceList list(nq_copy(header->filSrf));
  const nq_curve* const endPieces[] = {header->cenRail->first->crv, header->cenRail->last()->crv};
  const Interval rail{domainOf(endPieces[0]).t0, domainOf(endPieces[1]).t1};
  for (int end : {0, 1}) {
    Triple P;
    nq_set_pt_soe_crv(endPieces[end], end, P);
    zs_msf_srfl_split_at_pt(list, rail.at(end), P);
  }
  const auto railAtCorner = [&](const nq_surface* srf, int end, double least) {
    const SurfaceDomain domain = surfaceDomainOf(srf);
    Triple corner;
    nq_eval2_0(domain.u.at(end), domain.v.t0, srf, corner);
    return zs_msf_pt_on_rail_plane(header, Vector(corner.xyz), reach, least);
  };
  const auto startAt = [](nq_surface* srf, double t) {
    nq_srf_chv_lnu(srf, t, surfaceDomainOf(srf).u.t1);
  };
  if (const auto t = railAtCorner(list->first->srf, 0, rail.t0)) startAt(list->first->srf, *t);
  for (const nq_srfs* member : members(list)) {
    const bool last = member->next == list->first;  // a closed rail's end must not be its start
    const auto t = railAtCorner(member->srf, 1, rail.at(last ? 0.1 : 0));
    if (!t || nq_srf_chv_lnu(member->srf, surfaceDomainOf(member->srf).u.t0, *t) != 0) continue;
    if (!last) startAt(member->next->srf, *t);
  }
  return list;
}

// How far from the rail a point may be that belongs to it: a fifth of the fillet's size.
double reachOf(const nq_srfl* filSrf) {
  double length = 0, width = 0;
  for (const nq_srfs* member : members(filSrf)) {
    double lenU, lenV;
    zs_msf_get_srf_len(member->srf, &lenU, &lenV);
    length += lenU;
    width = std::max(width, lenV);
  }
  return 0.2 * std::min(length, width);
}

void dropPiecesAlongRail(const zs_msf_header* header, double reach, nq_crvl* trims) {
  forEachTrimCurve(header, 0, trims, [&](const zs_msf_multiSrf_srf* entry, nq_curve*& trim) {
    const OwnedCurve all(std::exchange(trim, nullptr));
    for (const nq_spline* piece : piecesOf(all)) {
      double uv[3] = {}, P[3] = {};
      nq_eval1_0(domainOf(piece).middle(), piece, uv);
      nq_eval2_0(uv[0], uv[1], entry->srf, P);
      if (!zs_msf_pt_on_rail_plane(header, Vector(P), reach))
        zs_msf_crv_append_bs(&trim, nq_bs_copy(piece));
    }
  });
}

// The part of the rail in that range of u.
void appendRail(const zs_msf_header* header, Interval range, nq_crvl* trims) {
  for (const zs_msf_cenRail_piece* piece : *header->cenRail) {
    nq_crvs* member = trims->first;
    for (int i = zs_msf_srf_to_index(piece->srf0, header->multiSrf[0]); i > 0; --i)
      member = member->next;
    const OwnedCurve kept(nq_crv_trim(range.t0, range.t1, piece->uv_crv0));
    for (const nq_spline* spline : piecesOf(kept)) {
      nq_spline* copy = nq_bs_copy(spline);
      if (copy->dim > 2) nq_bs_dim_down(copy, 2);
      zs_msf_crv_append_bs(&member->crv, copy);
    }
  }
}

}  // namespace

int zs_msf_symmFil_railSpline(zs_msf_header* header, nq_spline** spline) {
  *spline = nullptr;
  if (!header || !header->cenRail) return -1;
  const auto range = touchableRange(header);
  const OwnedSpline all = joinedRail(header->cenRail);
  if (range && all) *spline = nq_bs_trim(range->t0, range->t1, all);
  return *spline ? nq_bs_chv_ln01(*spline) : -1;
}

int zs_msf_fit_trim_crvs_symmFil(zs_msf_header* header, nq_crvl** trims0, nq_crvl** trims1,
                                 int join, int addRail) {
  *trims0 = *trims1 = nullptr;
  if (!header || !header->filSrf || !header->cenRail) return -1;
  const double reach = reachOf(header->filSrf);
  const OwnedSurfaceList split = zs_msf_symm_filSrf_split_at_rail_ends(header, reach);
  const ScopedValue surfaces(header->filSrf, split.get());
  if (const int failure = zs_msf_fit_trim_crvs(header, trims0, trims1, 0)) return failure;
  dropPiecesAlongRail(header, reach, *trims0);
  zs_msf_clip_trim_crvs_to_active(header, 0, *trims0);
  zs_msf_clip_trim_crvs_to_active(header, 1, *trims1);
  const Interval range = uRangeOf(split);
  for (double turn : turnsRoundRail(header))
    if (addRail) appendRail(header, {range.t0 - turn, range.t1 - turn}, *trims0);
  if (join)
    for (nq_crvl* list : {*trims0, *trims1}) joinTrimPieces(list);
  return 0;
}
