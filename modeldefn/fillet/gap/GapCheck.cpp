/*
 * Measures how near one finished edge comes to another. The section of A at a given u is cut from
 * its fillet and from its close-out, each cut is held against every surface of B in both lists,
 * and the smallest distance wins. An infinite distance stands for "nothing found" on the way up,
 * until the function for a single u turns it into -1. The function for many places repeats this
 * over the common range of u, skips the places that fail, and gathers rows and curves for the
 * caller.
 */
#include "modeldefn/fillet/gap/GapCheck.h"

#include <array>

#include "modeldefn/fillet/gap/GapDistance.h"
#include "modeldefn/fillet/records/KernelLists.h"
#include "modeldefn/fillet/records/SideSurface.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"

// From the best of six samples of a section, the search alternates between the nearest pair of the
// section and one iso-curve of the surface, and the surface's point nearest to the section's.

using namespace msf;
using krNQ::OwnedSpline;

namespace {

// The edge and its close-out.
std::array<const nq_srfl*, 2> surfacesOf(const zs_msf_header* header) {
  // The order counts: callers use index 1 to search the close-out first and to mark its v. Without
  // a close-out the second entry is null.
  return {header->filSrf, header->panelGap_data ? header->panelGap_data->closeOut_srf : nullptr};
}

// t belongs to the curve and uv to the surface; the two points are those at these parameters.
struct Nearest {
  double distance = INFINITY;
  double t = 0, uv[2] = {};
  Vector onCurve = {}, onSurface = {};
};

Approach zs_msf_line_line_dist(const nq_spline* one, const nq_spline* other) {
  const Interval a = domainOf(one), b = domainOf(other);
  const Approach found = zs_msf_seg_seg_dist({pointAt(one, a.t0), pointAt(one, a.t1)},
                                             {pointAt(other, b.t0), pointAt(other, b.t1)});
  return {found.distance, a.at(found.t1), b.at(found.t2)};
}

// The nearest approach of two curves: at an end of either, or near t1 and t2.
Approach zs_msf_crv_crv_dist(const nq_spline* one, const nq_spline* other, double t1, double t2) {
  if (one->deg == 1 && other->deg == 1) return zs_msf_line_line_dist(one, other);
  Approach best{INFINITY};
  const auto consider = [&](double a, double b) {
    const double d = distance(pointAt(one, a), pointAt(other, b));
    if (d < best.distance) best = {d, a, b};
  };
  for (int end : {0, 1}) {
    const double a = domainOf(one).at(end), b = domainOf(other).at(end);
    double foot = 0;
    if (rma_clspt_crv(other, Triple(pointAt(one, a)), 0, &foot) == 0) consider(a, foot);
    if (rma_clspt_crv(one, Triple(pointAt(other, b)), 0, &foot) == 0) consider(foot, b);
  }
  // Works on the copies of t1 and t2, and its pair counts only if it beats those found from the
  // ends.
  if (nq_extr_bs_bs_it(one, other, &t1, &t2) >= 0) consider(t1, t2);
  return best;
}

// Each trial replaces the best only if it is nearer, so the distance can't grow from pass to pass.
Nearest zs_msf_crv_srf_dist(const nq_spline* curve, const nq_surface* srf) {
  constexpr int kSteps = 5, kMostPasses = 6, kSeededSteps = 10;
  Nearest best;
  const auto project = [&](Nearest trial, int steps) {
    trial.onCurve = pointAt(curve, trial.t);
    const Nearest given = trial;
    // A failed projection may have touched uv, so the trial goes back to the parameters it came
    // with and is still judged there.
    if (rma_clspt_srf(srf, Triple(trial.onCurve), steps, trial.uv) != 0) trial = given;
    const auto S = evalSurface(srf, trial.uv, 0);
    // Put as a negated "less than" so that a distance that is not a number is turned down as well.
    if (!S || !(distance(trial.onCurve, S->P) < best.distance)) return false;
    trial.onSurface = S->P;
    trial.distance = distance(trial.onCurve, S->P);
    best = trial;
    return true;
  };
  for (int i = 0; i <= kSteps; ++i) project({.t = domainOf(curve).at(double(i) / kSteps)}, 0);
  for (int pass = 0; pass < kMostPasses && std::isfinite(best.distance); ++pass) {
    // This curve keeps the best u and runs along v, so the partner's parameter in the pair is a v.
    const OwnedSpline iso(nq_bs_srf_u(best.uv[0], srf, nullptr));
    const Approach pair = zs_msf_crv_crv_dist(curve, iso, best.t, best.uv[1]);
    const double before = best.distance;
    // The projection has already updated the best by the time the gain is compared, so a last gain
    // below the tolerance is kept although it ends the search.
    if (!project({.t = pair.t1, .uv = {best.uv[0], pair.t2}}, kSeededSteps) ||
        before - best.distance < NQ_tol_dist)
      break;
  }
  return best;
}

// Of equal distances, the close-out's counts.
Nearest zs_msf_crv_srf_lists_dist(const nq_spline* curve, const zs_msf_header* B) {
  Nearest best;
  for (int list : {1, 0})
    for (const nq_srfs* member : members(surfacesOf(B)[list])) {
      const Nearest found = zs_msf_crv_srf_dist(curve, member->srf);
      if (!(found.distance < best.distance)) continue;
      best = found;
      // Marks the close-out: v = 0.3 there is reported as 2.3, while on the edge itself it stays
      // 0.3.
      best.uv[1] += 2 * list;
    }
  return best;
}

// The edge's iso-curve comes first and the close-out's is joined to its end. Null if no surface is
// found at u in either list.
nq_curve* zs_msf_srf_lists_iso_crv(const zs_msf_header* header, double u) {
  nq_curve* section = nullptr;
  for (const nq_srfl* list : surfacesOf(header)) {
    const nq_surface* srf = zs_msf_srf_list_find_u(u, list);
    nq_spline* iso = srf ? nq_bs_srf_u(surfaceDomainOf(srf).u.clamp(u), srf, nullptr) : nullptr;
    if (iso && section) nq_crv_app_bs(section, iso);
    if (iso && !section) section = nq_crv_bs(iso);
  }
  return section;
}

}  // namespace

int zs_msf_panelGap_check_gap_u(const zs_msf_header* A, const zs_msf_header* B, double u,
                                int display, nq_surface** srfA, double* t, void* /*unused*/,
                                double* uB, double* vB, double* pointA, double* pointB,
                                nq_curve** sectionA, nq_curve** sectionB, nq_curve** line,
                                double* distance) {
  if (!A || !B) return -1;
  Nearest best;
  // The close-out goes first here too, and wins ties because a later find must be strictly nearer.
  // A's t is not raised; srfA tells which surface it is on.
  for (int list : {1, 0}) {
    nq_surface* srf = zs_msf_srf_list_find_u(u, surfacesOf(A)[list]);
    if (!srf) continue;
    const OwnedSpline section(nq_bs_srf_u(surfaceDomainOf(srf).u.clamp(u), srf, nullptr));
    const Nearest found = zs_msf_crv_srf_lists_dist(section, B);
    if (!(found.distance < best.distance)) continue;
    best = found;
    *srfA = srf;
  }
  if (!std::isfinite(best.distance)) return -1;
  *t = best.t;
  *uB = best.uv[0];
  *vB = best.uv[1];
  store(best.onCurve, pointA);
  store(best.onSurface, pointB);
  *distance = best.distance;
  if (display != 1 && display != 2) return 0;
  if (sectionA) *sectionA = zs_msf_srf_lists_iso_crv(A, u);
  // Cut at the u of the nearest point on B, which can differ from A's u, so that the section
  // passes through that point.
  if (sectionB) *sectionB = zs_msf_srf_lists_iso_crv(B, *uB);
  if (line && display == 2)
    *line = nq_crv_line_t2pt(0, 1, Triple(best.onCurve), Triple(best.onSurface), 3);
  return 0;
}

int zs_msf_panelGap_check_gaps(const zs_msf_header* A, const zs_msf_header* B, int n, int display,
                               nq_cpl** samples, nq_crvl** sectionsA, nq_crvl** sectionsB,
                               nq_crvl** lines, double* least, double* greatest) {
  nq_crvl** const lists[] = {sectionsA, sectionsB, lines};
  for (nq_crvl** list : lists)
    if (list) *list = nullptr;
  *samples = nullptr;
  *least = 1;
  *greatest = -1;
  if (!A || !B || !A->filSrf || !B->filSrf || !A->filSrf->first || !B->filSrf->first) return 0;
  const Interval a = uRangeOf(A->filSrf), b = uRangeOf(B->filSrf);
  const Interval common{std::max(a.t0, b.t0), std::min(a.t1, b.t1)};
  for (int i = 0; i < n; ++i) {
    // Five samples lie at 0, 0.25, 0.5, 0.75 and 1 of the range. The first is set apart so that a
    // single sample doesn't divide by zero.
    double row[11] = {common.at(i ? i / (n - 1.0) : 0)};
    // Refers into the row, so the measurement fills its last column directly.
    double& distance = row[10];
    nq_surface* srf;
    krNQ::OwnedCurve curves[3];
    if (zs_msf_panelGap_check_gap_u(A, B, row[0], display, &srf, &row[1], nullptr, &row[2], &row[3],
                                    &row[4], &row[7], curves[0].address(), curves[1].address(),
                                    curves[2].address(), &distance) != 0)
      continue;
    *least = *samples ? std::min(*least, distance) : distance;
    *greatest = std::max(*greatest, distance);
    // Made only at the first success, and after the least distance is set: that line takes a null
    // list as the sign that there is no earlier value to compare with.
    if (!*samples) *samples = nq_bld_cpl(nullptr, nullptr, 0, int(std::size(row)));
    nq_cpl_app_pt(*samples, row);
    // Curves without a list to go to stay with their owners and are deleted at the end of this
    // round.
    for (int k = 0; k < 3; ++k)
      if (lists[k] && curves[k]) zs_msf_crvl_add(lists[k], curves[k].release());
  }
  return *samples ? (*samples)->n : 0;
}
