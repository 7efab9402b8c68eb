/*
 * Walks the ring of fitted surfaces that hangs on a header and checks or rebuilds it in u. The
 * check samples both v-ends of each surface; the other operations add knots, reverse, cut or
 * rejoin within the same ring. Cutting tags each surface that continues the one before it, and
 * rejoining goes by these tags alone, so they must survive whatever runs between the two.
 */
#include "modeldefn/fillet/stages/SurfaceLists.h"

#include <vector>

#include "modeldefn/fillet/fit/FittedSurfaces.h"
#include "modeldefn/fillet/records/SideSurface.h"
#include "nq/nq_surface.h"

using namespace msf;

namespace {

constexpr int kSplitOffTag = 103;  // of a surface that continues the one before it

nqi::Ring<nq_srfs> fittedSurfaces(const zs_msf_header* header) {
  return nqi::Ring(header && header->filSrf ? header->filSrf->first : nullptr);
}

bool railsRunTogether(const nq_surface* srf, double tol) {
  constexpr int kSamples = 5;  // in each span
  const std::vector<double> knots = distinctKnotsInU(srf);
  const Interval v = surfaceDomainOf(srf).v;
  Vector before[2];
  for (size_t span = 1; span < knots.size(); ++span)
    for (int i = 0; i < kSamples; ++i) {
      // The samples sit at 0.1, 0.3, 0.5, 0.7 and 0.9 of a span, clear of the knots, where a
      // derivative may jump.
      const double u = Interval{knots[span - 1], knots[span]}.at((i + 0.5) / kSamples);
      const double uv[2][2] = {{u, v.t0}, {u, v.t1}};
      const auto P = evalSurface(srf, uv[0], 1), Q = evalSurface(srf, uv[1], 1);
      if (!P || !Q) return false;
      Vector A = P->Su, B = Q->Su;
      if (!makeUnit(A) || !makeUnit(B)) return true;  // a rail that stands still has no direction
      if (A * before[0] < 0 || B * before[1] < 0) return false;
      before[0] = A, before[1] = B;
      // A direction across the chord between the rails. Its sign does not matter, as both tangents
      // are measured against it: opposite signs mean rails that run opposite ways. Rails within
      // tol give no usable chord.
      const Vector forwards = unit(cross(cross(P->Su, P->Sv), Q->P - P->P));
      if (distance(P->P, Q->P) > tol && (A * forwards) * (B * forwards) < 0) return false;
    }
  return true;
}

void zs_msf_split_filSrf_u(nq_srfl* list) {
  for (nq_srfs* member : nqi::Ring(list->first)) {  // new members are passed over
    member->srf->tag = 0;
    const std::vector<double> knots = distinctKnotsInU(member->srf);
    for (size_t i = 1; i + 1 < knots.size(); ++i) {
      // The cut replaces the member's surface, so its tag is carried over by hand. Knots 0, 1, 2,
      // 3 give cuts at 1 and 2 and three members tagged 0, 103, 103.
      const int tag = member->srf->tag;
      nq_surface* rest = nullptr;
      if (nq_srf_div(knots[i], 1, &member->srf, &rest) != 0 || !rest) break;
      member->srf->tag = tag;
      rest->tag = kSplitOffTag;
      member = nq_bld_srfs(member->next, member, rest);
      ++list->n;
    }
  }
}

void zs_msf_merge_filSrf_u(nq_srfl* list) {
  nq_srfs* member = list->first;
  // One step less than there are members, so the last is not merged with the first. After a merge
  // the member stays, to take the next part too: tags 0, 103, 103 end as one surface in two steps.
  for (int steps = list->n - 1; steps > 0; --steps) {
    nq_srfs* next = member->next;
    if (next->srf->tag == kSplitOffTag && nq_srf_mrg_u(&member->srf, &next->srf) == 0) {
      nq_db_srfs(next);
      --list->n;
      member->srf->tag = 0;
    } else {
      member = next;
    }
  }
}

void forEachBezierList(zs_msf_header* header, void (*work)(nq_srfl*)) {
  if (!header || !header->bez_spans) return;
  if (header->filSrf) work(header->filSrf);
  const zs_msf_panelGap_data* gap = header->panelGap_data;
  if (header->fillet_kind == kPanelGap && gap && gap->closeOut_srf) work(gap->closeOut_srf);
}

}  // namespace

int zs_msf_check_fillet_rail_dirs(const zs_msf_header* header) {
  if (!header || !header->filSrf) return 0;
  for (const nq_srfs* member : fittedSurfaces(header))
    if (!railsRunTogether(member->srf, std::max(header->dist_tol, NQ_tol_dist))) return 0;
  return 1;
}

void zs_msf_filSrf_to_bez_spans_u(zs_msf_header* header) {
  for (const nq_srfs* member : fittedSurfaces(header))
    for (double u : distinctKnotsInU(member->srf))
      nq_srf_add_knu(u, member->srf->degu, member->srf, NQ_tol_knot);
}

void zs_msf_rev_filSrf_in_u(zs_msf_header* header) {
  std::vector<nq_surface*> surfaces;
  for (const nq_srfs* member : fittedSurfaces(header)) surfaces.push_back(member->srf);
  if (surfaces.empty()) return;
  double start = surfaceDomainOf(surfaces.front()).u.t0;
  for (nq_srfs* member : fittedSurfaces(header)) {
    member->srf = surfaces.back();
    surfaces.pop_back();
    // The order of the surfaces turns round as well as each surface, so the ranges are laid out
    // anew: [0, 1] and [1, 4] become [0, 3] and [3, 4].
    const double end = start + surfaceDomainOf(member->srf).u.length();
    nq_srf_rev_dir_u(member->srf);
    nq_srf_chv_lnu(member->srf, start, end);
    start = end;
  }
}

void zs_msf_filSrf_to_bezSrfsU(zs_msf_header* header) {
  forEachBezierList(header, zs_msf_split_filSrf_u);
}

void zs_msf_filSrf_bezSrfsU_to_srf(zs_msf_header* header) {
  forEachBezierList(header, zs_msf_merge_filSrf_u);
}
