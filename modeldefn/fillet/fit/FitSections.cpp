#include "modeldefn/fillet/fit/FitSections.h"

#include <cmath>

#include "krNQ/Owned.h"
#include "modeldefn/fillet/fit/FitEstimates.h"
#include "modeldefn/fillet/gap/GapData.h"
#include "modeldefn/fillet/records/RailEval.h"
#include "modeldefn/fillet/records/SectionKinds.h"
#include "modeldefn/fillet/wall/WallSection.h"
#include "nq/nq_curve.h"

namespace msf {
namespace {

// Whether `xsectType` tells the continuities.
bool typeCounts(const zs_msf_header* header) {
  return (header->fillet_kind == kPlain || header->fillet_kind == kPanelGap) &&
         (header->rail_mode == kCentreRail || zs_msf_q_ff_freeRail(header));
}

bool onlyTouches(const zs_msf_header* header, int side) {
  if (header->fillet_kind == kProfile) return header->profile_data->cont(side) <= 0;
  return typeCounts(header) && zs_msf_q_G0_freeform_xsectType_side(side, header->xsectType);
}

// Walls are measured against their own normal, which their sections hold in `centre`.
bool hasOwnNormal(const zs_msf_header* header) {
  return header->fillet_kind == kRailWall &&
         (!header->railWall_data || header->railWall_data->pull_sign != kPullInTangentPlane);
}

bool hasBall(const zs_msf_header* header) {
  return header->fillet_kind == kPanelGap ||
         (header->rail_mode == kCentreRail &&
          (header->chordType == kBallRadius || header->chordType == kSymmetricRail));
}

// Where the radius is constant and no rail is prescribed, only the shape has to be right.
bool contactsMaySlide(const zs_msf_header* header) {
  if (header->rail_mode == kCentreRail)
    return !header->radius_law && header->chordType == kBallRadius;
  if (const zs_msf_panelGap_data* gap = header->panelGap_data; header->fillet_kind == kPanelGap)
    return !header->radius_law && gap && gap->mode == kWrap &&
           (gap->coarse == 1 || gap->coarse == 2) && gap->primary_end == kStartOfFillet;
  const zs_msf_freeRail* rail = header->freeRail;
  return header->fillet_kind == kPlain && rail && rail->has_ext_opt &&
         rail->src_kind == kFromEvenBall;
}

Vector sideNormal(const zs_msf_header* header, const zs_msf_xsection* x, int side,
                  const Probe& probe) {
  if (hasOwnNormal(header)) return unit(Vector(x->centre));
  // Where a rolling fillet only touches, as a chamfer does, it cannot have the side's normal.
  if (header->rail_mode == kCentreRail && onlyTouches(header, side)) return {};
  if (Vector radial = Vector(x->centre) - probe.point(x->ctl); hasBall(header) && makeUnit(radial))
    return radial;
  const Vector normal = orientedNormal(x->srf(side), x->uv(side)).value_or(Vector());
  const auto rail = onlyTouches(header, side) ? railFrameAt(header, side, x->u) : std::nullopt;
  if (!rail) return normal;
  const Vector own = unit(cross(probe.across(x->ctl), rail->dP));
  return own * normal < 0 ? -own : own;
}

double sideCurvature(const zs_msf_header* header, const zs_msf_xsection* x, int side,
                     const Probe& probe, const Vector& normal) {
  Vector direction = probe.across(x->ctl);
  if (header->rail_mode != kCentreRail)
    if (const auto rail = railPointAt(header, side, x->u)) direction = cross(normal, rail->dP);
  const auto S = evalSurface(surfaceOf(x->srf(side)), x->uv(side), 2);
  return S ? S->normalCurvature(direction, normal).value_or(0) : 0;
}

void placeProbes(const zs_msf_header* header, FitSections& all) {
  const int points = all.nd / 3;
  all.probes = {Probe::atSide(0, points), Probe::atSide(1, points)};
  // Profiles may differ anywhere between the sides. As many places as control points tell them.
  if (header->fillet_kind == kProfile) {
    const krNQ::OwnedSpline section(nq_Bez_get(points - 1, 0, 0));
    for (int i = 1; i < points - 1; ++i)
      all.probes.push_back(Probe::onProfile(section, double(i) / (points - 1)));
  }
  if (header->fillet_kind != kTube) return;
  const zs_msf_tube_data* tube = header->tube_data;
  if (tube->tangent()) {
    const double contact = tube->tube_w;
    all.probes[0] = Probe::onProfile(tube->tube_crv, contact);
    all.probes[1] = Probe::onProfile(tube->tube_crv, contact < 0.5 ? contact + 0.5 : contact - 0.5);
    for (double flank : {0.25, 0.75})  // these see more of a bend
      all.probes.push_back(Probe::onProfile(tube->tube_crv, std::fmod(contact + flank, 1)));
    return;
  }
  const double step = std::min(0.5, 120 / (tube->end_angle - tube->start_angle));
  all.probes.clear();
  for (int i : {0, 1, 2}) all.probes.push_back(Probe::onProfile(tube->tube_crv, i * step));
}

// Leaves out sections whose normal the fit cannot have: at a crease or a wrong contact no smooth
// surface has the section's normal, and a fit would spend its spans in vain.
void leaveOutMisfits(FitSections& all, double angle_tol) {
  const double limits[] = {2 * angle_tol, 10 * angle_tol};
  for (int i = 3; i < all.size() - 3; ++i) {
    const auto estimates = zs_msf_fit_est_side_nrm(all, i);
    for (int side = 0; side < (all.profile_mode ? 1 : 2); ++side)
      if (all.liesOn(i, side) && estimates[side] &&
          sineBetween(*estimates[side], all.normals[side][i]) > limits[side]) {
        if (all.profile_mode || all.side_flags[i] == kBothSides) all.misfits.push_back(i);
        all.side_flags[i] = kNoSide;
      }
  }
}

// Only the profiles are drawn. What lies between them is to look like them, and to follow that as
// closely would take up to three times the spans. The neighbours of a profile's section count like
// it, or the fillet would only touch it. With the sides' curvature it isn't quite the drawn one.
void weighSections(const zs_msf_profile_data* data, FitSections& all) {
  constexpr double kShareOfOthers = 0.01, kShareBeyondTangents = 0.1;
  const double share = std::max(data->cont0, data->cont1) > 1 ? kShareBeyondTangents : 1;
  std::ranges::fill(all.free_shares, kShareOfOthers);
  for (const nq_cpt* place = data->profile_obj_a->first; place; place = place->next) {
    const int own =
        int(std::ranges::lower_bound(all.u, place->crd[0] - NQ_tol_knot) - all.u.begin());
    for (int i = std::max(own - 1, 0); i < std::min(own + 2, all.size()); ++i)
      all.free_shares[i] = share;
  }
}

}  // namespace

Probe Probe::atSide(int side, int points) {
  Probe probe;
  probe.m_first = side ? points - 2 : 0;
  probe.m_last = probe.m_first + 1;
  probe.m_point[side ? probe.m_last : 0] = 1;
  probe.m_across[probe.m_first] = -1;
  probe.m_across[probe.m_last] = 1;
  return probe;
}

// A spline whose k-th control point is the k-th unit vector has the basis functions as its values.
Probe Probe::onProfile(const nq_spline* profile, double w) {
  Probe probe;
  const krNQ::OwnedSpline basis(nq_bld_bskn(profile, kMostSectionPoints, NQ_tol_knot));
  int k = 0;
  for (nq_cnd* node = basis->first; node && k < kMostSectionPoints; node = node->next)
    node->crd[probe.m_last = k++] = 1;
  nq_eval1_1(w, basis, probe.m_point, probe.m_across);
  return probe;
}

FitSections sketchOf(const FitSections& all, int n) {
  FitSections few;
  few.nd = all.nd;
  few.probes = all.probes;
  few.profile_mode = all.profile_mode;
  few.meets_normals = false;
  few.dev_normal = all.dev_normal;
  for (int next = 0; next < all.size() - 1 + n; next += n) {
    const int i = std::min(next, all.size() - 1);
    few.vectors.push_back(all.vectors[i]);
    few.u.push_back(all.u[i]);
    few.side_flags.push_back(all.side_flags[i]);
    few.free_shares.push_back(all.free_shares[i]);
    for (int side = 0; side < (all.profile_mode ? 1 : 2); ++side)
      few.normals[side].push_back(all.normals[side][i]);
  }
  return few;
}

bool meetsNormals(const zs_msf_header* header) {
  return header->fillet_kind != kTube || header->tube_data->tangent();
}

FitSections gatherSections(const zs_msf_header* header, bool verifyNormals) {
  FitSections all;
  all.nd = 3 * (zs_msf_deg_from_xsectType(header) + 1);
  all.profile_mode =
      singleSided(header) || (header->fillet_kind == kProfile && !header->multiSrf[1]);
  all.meets_normals = meetsNormals(header);
  all.dev_normal = contactsMaySlide(header);
  placeProbes(header, all);
  for (zs_msf_xsection* x : *header->xsections) {
    all.vectors.push_back(x->ctl);
    all.u.push_back(x->u);
    all.side_flags.push_back(x->srf0   ? (x->srf1 ? kBothSides : kSide0)
                             : x->srf1 ? kSide1
                                       : kNoSide);
    for (int side = 0; side < (all.profile_mode ? 1 : 2); ++side) {
      const Probe& probe = all.probes[side];
      const bool known = x->srf(side) || header->fillet_kind == kPanelGap;
      const Vector normal = known ? sideNormal(header, x, side, probe) : Vector();
      all.normals[side].push_back(normal);
      if (typeCounts(header) && zs_msf_q_G2_on_side_from_xsectType(side, header->xsectType))
        all.curvatures[side].push_back(sideCurvature(header, x, side, probe, normal));
    }
  }
  all.free_shares.assign(all.size(), 1);
  if (header->fillet_kind == kProfile) weighSections(header->profile_data, all);
  if (verifyNormals && meetsNormals(header) && !hasOwnNormal(header) && !onlyTouches(header, 0) &&
      !onlyTouches(header, 1))
    leaveOutMisfits(all, header->angle_tol);
  return all;
}

}  // namespace msf
