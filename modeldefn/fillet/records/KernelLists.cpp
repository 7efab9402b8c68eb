#include "modeldefn/fillet/records/KernelLists.h"

#include "modeldefn/fillet/records/SideSurface.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"

namespace msf {

void zs_msf_crvl_add(nq_crvl** list, nq_curve* crv) {
  if (*list)
    nq_crvl_app_crv(*list, crv);
  else
    *list = nq_bld_crvl(crv);
}

void zs_msf_crv_append_bs(nq_curve** crv, nq_spline* piece) {
  if (!*crv) *crv = nq_bld_crv(piece->dim);
  nqi::append((*crv)->first, piece);
  ++(*crv)->n;
  nq_boxdel(*crv);
  nq_set_form_crv_invalid(*crv);
}

krNQ::OwnedSpline singleSpline(const nq_curve* crv) {
  nq_spline* ring = nq_bs_crv(crv);
  if (nqi::length(ring) <= 1) return krNQ::OwnedSpline(ring);
  nq_db_bs_loop(ring);
  return {};
}

Interval uRangeOf(const nq_srfl* list) {
  return {surfaceDomainOf(list->first->srf).u.t0, surfaceDomainOf(list->first->prev->srf).u.t1};
}

nq_surface* zs_msf_srf_list_find_u(double u, const nq_srfl* list) {
  for (const nq_srfs* member : members(list))
    if (std::abs(surfaceDomainOf(member->srf).u.clamp(u) - u) < NQ_tol_knot) return member->srf;
  return nullptr;
}

nq_surface* surfaceNearU(double u, const nq_srfl* list) {
  return list && list->first ? zs_msf_srf_list_find_u(uRangeOf(list).clamp(u), list) : nullptr;
}

nq_srfs* memberAround(double u, const nq_srfl* list) {
  for (nq_srfs* member : members(list)) {
    const Interval range = surfaceDomainOf(member->srf).u;
    if (u > range.t0 + NQ_tol_knot && u < range.t1 - NQ_tol_knot) return member;
  }
  return nullptr;
}

bool splitMember(nq_srfl* list, nq_srfs* member, double u) {
  krNQ::OwnedSurface lower(nq_srf_copy(member->srf)), upper;
  if (nq_srf_div(u, 1, lower.address(), upper.address()) != 0 || !lower || !upper) return false;
  nq_delete(&member->srf);
  member->srf = lower.release();
  nq_bld_srfs(member->next, member, upper.release());
  ++list->n;
  return true;
}

nq_curve* edgeLine(const nq_surface* srf, int side) {
  const auto [u, v] = surfaceDomainOf(srf);
  const double start[] = {u.t0, v.at(side)}, end[] = {u.t1, v.at(side)};
  return nq_crv_line_t2pt(u.t0, u.t1, start, end, 2);
}

}  // namespace msf
