/*
 * Turns an aligned copy of a fitted fillet into a list of profile curves. Both sides need a rail
 * for this, so a fillet with one rail lends its own far edge to the header as side 1 for the time
 * of the call. The aligned surfaces are then cut at the caller's profiles, if there is one rail,
 * and sampled where they join and at their ends. Each profile starts as the header's own section
 * at that place and is bent to the aligned surface's directions. The side and the section type
 * that were set in the header are put back before the return.
 */
#include "modeldefn/fillet/profile/AlignedProfiles.h"

#include <cstdio>

#include "modeldefn/fillet/align/AlignData.h"
#include "modeldefn/fillet/align/EdgeAlign.h"
#include "modeldefn/fillet/fit/FittedSurfaces.h"
#include "modeldefn/fillet/profile/ProfileSection.h"
#include "modeldefn/fillet/rails/FreeRail.h"
#include "modeldefn/fillet/records/ScopedValue.h"
#include "modeldefn/fillet/records/SectionKinds.h"
#include "modeldefn/fillet/records/Settings.h"
#include "modeldefn/fillet/records/SideSurface.h"
#include "modeldefn/fillet/sections/BezierTools.h"
#include "modeldefn/fillet/sections/SectionAt.h"
#include "modeldefn/fillet/sections/SectionFrame.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"

namespace msf {
namespace {

// The fillet itself becomes side 1, with its far edge as the rail.
void zs_msf_1rail_far_edge_rail(zs_msf_header* header) {
  for (const nq_srfs* member : members(header->filSrf)) {
    // Side 1 gets copies, so taking it down again leaves filSrf whole.
    zs_msf_add_srf_to_multiSrf(header, nq_srf_copy(member->srf), 1, kOwned, 0);
    zs_msf_add_freeRail_piece(header, 1, 0, header->multiSrf[1]->last(), edgeLine(member->srf, 1));
  }
}

// Takes side 1 down again, which is right only if it was empty before. The pieces go from the tail
// of the ring, so first1 is the last to be deleted and has to be cleared afterwards.
void zs_msf_1rail_far_edge_rail_dbl(zs_msf_header* header) {
  zs_msf_freeRail* rails = header->freeRail;
  for (; rails->count1 > 0; --rails->count1) {
    zs_msf_freeRail_piece* piece = rails->first1->prev;
    nqi::unlink(piece);
    nq_delete(&piece->uv_crv);
    delete piece;
  }
  rails->first1 = nullptr;
  zs_msf_multiSrf_dbl(header, 1);
}

// The surface and u of the point of a side's edge that is nearest to P.
struct EdgePlace {
  nq_surface* srf;
  double u;
};
// The surface returned still belongs to the list passed in. The v found is dropped, since the side
// already fixes it.
EdgePlace nearestOnEdge(const nq_srfl* surfaces, int side, const Vector& P) {
  const OwnedCurveList edges(zs_msf_get_filSrf_rail(side, surfaces));
  double uv[2] = {};
  nq_surface* srf;
  zs_msf_clspt_to_filSrf_rail(side, edges, edges, surfaces, Triple(P), uv, &srf);
  return {srf, uv[0]};
}

// Splits the surfaces at the caller's profiles, so that these are sampled again.
void zs_msf_srfl_split_at_profiles(nq_srfl* aligned, const nq_crvl* profiles) {
  // All cuts are gathered before the first split, because splitting changes the list that is being
  // searched.
  std::vector<double> cuts;
  for (const nq_crvs* member : members(profiles)) {
    const auto [srf, u] = nearestOnEdge(aligned, 0, Vector(member->crv->first->first->crd));
    // Keeps a cut only between 1 and 99 percent of the surface's u range, so that no sliver is
    // split off beside a joint. At fraction 0.005 the difference is 0.495 and the cut is dropped;
    // at 0.3 it is 0.2 and the cut is kept.
    if (srf && std::abs(surfaceDomainOf(srf).u.fractionOf(u) - 0.5) < 0.49) cuts.push_back(u);
  }
  // The member is looked up anew for each u, as an earlier cut may have divided the one found
  // above.
  for (double u : cuts)
    if (nq_srfs* member = memberAround(u, aligned)) splitMember(aligned, member, u);
}

// Nothing depends on this file: if it can't be opened, the work goes on without it. An existing
// one is overwritten.
void writeForInspection(const nq_srfl* aligned) {
  FILE* file = std::fopen("msf_profile_1rail_aligned.nq", "wb");
  if (!file) return;
  nq_write(aligned, file);
  std::fclose(file);
}

// The fit may have spaced its u anew, so it only tells the rail's parameter beyond the rail.
double railParameterNear(const zs_msf_header* header, int side, const Vector& P) {
  double u, distance;
  if (zs_msf_freeRail_close_pt(header, side, Triple(P), nullptr, &u, &distance)) return u;
  return nearestOnEdge(header->filSrf, side, P).u;
}

// A profile between the sides. At one with `curved` it takes the surface's first and second
// derivative. Null on failure.
nq_spline* zs_msf_profile_from_aligned_srf(zs_msf_header* header, const nq_surface* aligned,
                                           double t, const std::array<bool, 2>& curved) {
  SurfacePoint edge[2];  // with Sv into the fillet
  OwnedSection own[2];
  for (int side : {0, 1}) {
    const double uv[] = {t, surfaceDomainOf(aligned).v.at(side)};
    edge[side] = evalSurface(aligned, uv, 2).value_or(SurfacePoint{});
    if (side) edge[side].Sv = -edge[side].Sv;
    // The two edge points may have their feet at different rail parameters, so each side gets a
    // section of its own.
    own[side] = sectionAt(header, railParameterNear(header, side, edge[side].P));
    if (!own[side]) return nullptr;
  }
  zs_msf_xsection* x = own[0].get();
  zs_msf_xse_Bez_raise_deg(x, 3);
  // Adds a straight line that is zero at side 0 and the full offset at side 1. The first end
  // stays, and the other moves onto side 1's own section.
  addBezier(x, {{}, cv(own[1].get(), 1) - cv(x, 1)});

  const int n = x->deg;
  Vector change[2];
  for (int side : {0, 1}) {
    // The end derivative, pointing into the fillet. Only its part in the tangent plane is turned
    // to the aligned direction, and it keeps its length: (3, 0, 0) turned towards y becomes (0, 3,
    // 0), a change of (-3, 3, 0).
    const Vector D = n * (cv(x, side, 1) - cv(x, side));
    const auto frame = zs_msf_profile_rail_frame(header, own[side]->u, side);
    const Vector flat = frame ? across(D, frame->N) : D;
    change[side] = flat.length() * unit(edge[side].Sv) - flat;
  }
  // A cubic with zero end points leaves the ends in place. Its derivative there is 3 * change / 3,
  // which is the change wanted.
  addBezier(x, {{}, change[0] / 3, change[1] / 3, {}});
  // Solves the Bezier end derivatives for the second and third point. With n = 5 they are P + Sv /
  // 5 and P + 2 Sv / 5 + Svv / 20. This replaces the turned tangent from above. With both sides
  // curved the points stay apart only from degree 5 up.
  for (int side : {0, 1}) {
    if (!curved[side]) continue;
    store(cv(x, side) + edge[side].Sv / n, x->point(side, 1));
    store(cv(x, side) + 2 * edge[side].Sv / n + edge[side].Svv / (n * (n - 1)), x->point(side, 2));
  }
  return bezierOf(x);
}

// Where to sample at an end of the fillet. It may reach beyond its rails, but a profile needs a
// foot on each.
std::optional<double> lastOverRails(const zs_msf_header* header, const nq_surface* aligned,
                                    int end) {
  constexpr int kHalvings = 20;
  const SurfaceDomain domain = surfaceDomainOf(aligned);
  const auto hasFeet = [&](double t) {
    for (int side : {0, 1}) {
      double P[3], u, distance;
      nq_eval2_0(t, domain.v.at(side), aligned, P);
      if (!zs_msf_freeRail_close_pt(header, side, P, nullptr, &u, &distance)) return false;
    }
    return true;
  };
  double inside = domain.u.at(!end), outside = domain.u.at(end);
  if (hasFeet(outside)) return outside;
  if (!hasFeet(inside)) return std::nullopt;
  // `inside` has feet on both rails throughout and `outside` has not, so the value returned is one
  // that was tested. With u from 0 to 8 and rails that end at 5, t goes 4, 6, 5. Twenty halvings
  // narrow the range to about a millionth.
  for (int i = 0; i < kHalvings; ++i) {
    const double t = (inside + outside) / 2;
    (hasFeet(t) ? inside : outside) = t;
  }
  return inside;
}

OwnedCurveList sampleAtJoints(zs_msf_header* header, const nq_srfl* aligned,
                              const std::array<bool, 2>& curved) {
  OwnedCurveList profiles;
  // Derivatives are taken from the surface at inner joints only; the two ends just get the turned
  // tangents.
  const auto sample = [&](const nq_surface* srf, std::optional<double> t, bool inner) {
    if (!t || zs_msf_check_abort()) return;
    if (nq_spline* profile = zs_msf_profile_from_aligned_srf(
            header, srf, *t, {inner && curved[0], inner && curved[1]}))
      zs_msf_crvl_add(profiles.address(), nq_crv_bs(profile));
  };
  const nq_surface *first = aligned->first->srf, *last = aligned->first->prev->srf;
  sample(first, lastOverRails(header, first, 0), false);
  // Each later member is sampled at its start, so three members give two joints and, with both
  // ends, at most four profiles.
  for (const nq_srfs* member = aligned->first->next; member != aligned->first;
       member = member->next)
    sample(member->srf, surfaceDomainOf(member->srf).u.t0, true);
  if (!header->profile_data->profile_state) sample(last, lastOverRails(header, last, 1), false);
  return profiles;
}

// The alignment's sections are those of a rolling fillet with these continuities.
OwnedSurfaceList alignAlong(zs_msf_header* header, int alignMode,
                            const std::array<bool, 2>& curved) {
  const ScopedValue type(header->xsectType, curved[0]   ? (curved[1] ? kG2OnBothSides : kG2OnSide0)
                                            : curved[1] ? kG2OnSide1
                                                        : kCubicArc);
  const int codes[] = {kUnaligned, alignMode, kUnaligned};
  OwnedSurfaceList aligned;
  if (zs_msf_eAlign(header, codes, header->fit_u_degree, header->fit_join_mode, header->bez_spans,
                    aligned.address()) < 0)
    aligned.reset();
  return aligned;
}

}  // namespace

bool sampleAlignedProfiles(zs_msf_header* header, int alignMode, OwnedCurveList& profiles) {
  const zs_msf_profile_data* data = header->profile_data;
  const std::array curved{alignMode == kCurvedAsEdges && data->cont0 >= 2,
                          alignMode == kCurvedAsEdges && data->cont1 >= 2};
  // Has to be read before the far edge is added, which makes count1 non-zero.
  const bool oneRail = header->freeRail->count1 == 0;
  if (oneRail) zs_msf_1rail_far_edge_rail(header);
  const OwnedSurfaceList aligned = alignAlong(header, alignMode, curved);
  if (aligned && oneRail) {
    zs_msf_srfl_split_at_profiles(aligned, data->profile_list);
    writeForInspection(aligned);
  }
  // With fewer than two surfaces, `profiles` stays as the caller passed it.
  if (aligned && aligned->n >= 2) profiles = sampleAtJoints(header, aligned, curved);
  // Runs after a failed alignment too, so there must be no early return between adding side 1 and
  // this line.
  if (oneRail) zs_msf_1rail_far_edge_rail_dbl(header);
  // An abort also counts as failure, since the list may then lack some joints.
  return aligned && !zs_msf_check_abort();
}

}  // namespace msf
