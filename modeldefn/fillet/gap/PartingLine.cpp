#include "modeldefn/fillet/gap/PartingLine.h"

#include <vector>

#include "krNQ/Owned.h"
#include "modeldefn/fillet/gap/GapData.h"
#include "modeldefn/fillet/records/Header.h"
#include "modeldefn/fillet/records/Laws.h"
#include "modeldefn/fillet/records/ScopedValue.h"
#include "modeldefn/fillet/records/SectionKinds.h"
#include "modeldefn/fillet/records/SideSurface.h"
#include "modeldefn/fillet/sections/BezierTools.h"
#include "modeldefn/fillet/sections/SectionList.h"
#include "modeldefn/fillet/services/AngleCurves.h"
#include "nq/nq_fit.h"
#include "nq/nq_surface.h"

// The edge is first built from many half circles. The parting line is looked for on the ruled
// surface between each two of them, and a cubic is fitted to the angles found.

namespace msf {
namespace {

using krNQ::OwnedSpline;

bool buildHalfCircles(zs_msf_header* header, int stations) {
  zs_msf_panelGap_data* gap = header->panelGap_data;
  const ScopedValue type(header->xsectType, kSepticArc);
  const ScopedValue mode(gap->angle_mode, kByAngle);
  const ScopedValue angle(gap->angle, 180);
  const ScopedValue law(gap->angle_law, nullptr);
  return zs_msf_construct_all_xses(header, stations, 1) == 0;
}

// The surface between two sections, which goes on beyond the half circles, to nearly a whole turn.
krNQ::OwnedSurface zs_msf_xse_pair_ruled_srf(const zs_msf_header* header, const zs_msf_xsection* a,
                                             const zs_msf_xsection* b) {
  const OwnedSpline from(zs_msf_bs_from_xse(header, a)), to(zs_msf_bs_from_xse(header, b));
  krNQ::OwnedSurface ruled(nq_srf_rule(from, to, a->u, b->u, 0));
  nq_srf_xtd_v_up(ruled, 1.95);
  return ruled;
}

// How far the section at u has to turn, in degrees.
std::optional<double> turnToPartingLine(const zs_msf_header* header, const nq_surface* ruled,
                                        double u) {
  const zs_msf_panelGap_data* gap = header->panelGap_data;
  const Interval rail = railDomain(header);
  const double draft = lawOr(gap->angle, gap->angle_law, u, rail);
  double pull[3], v, beyond;
  if (zs_msf_eval_pullVec(1, u, rail.t0, rail.t1, gap->pull, gap->pull_law, pull) != 1 ||
      zs_msf_v_at_angle(ruled, u, 1, draft, pull, &v, &beyond) != 0)
    return std::nullopt;
  Triple start, end;
  nq_eval2_1(u, 0, ruled, nullptr, nullptr, start);
  nq_eval2_1(u, v, ruled, nullptr, nullptr, end);
  const double degrees = radiansBetween(unit(Vector(start.xyz)), unit(Vector(end.xyz))) / kDegree;
  return v > 1 ? 360 - degrees : degrees;
}

struct Samples {
  std::vector<double> u, degrees;
};

// How the sections turn along the rail; none when an end has no parting line.
Samples sampleTurns(const zs_msf_header* header) {
  const zs_msf_xsection *first = header->xsections->first, *last = header->xsections->last();
  Samples samples;
  for (const zs_msf_xsection* a = first; a != last; a = a->next) {
    const bool atEnd = a == first || a->next == last;
    const double u = a == first ? a->u : a->next == last ? last->u : (a->u + a->next->u) / 2;
    const auto turn = turnToPartingLine(header, zs_msf_xse_pair_ruled_srf(header, a, a->next), u);
    if (!turn && atEnd) return {};
    if (!turn) continue;
    samples.u.push_back(u);
    samples.degrees.push_back(*turn);
  }
  return samples;
}

OwnedSpline fitCubic(Samples& samples, int u_max) {
  const int n = int(samples.u.size()), spans = std::min(std::max(50, u_max / 4), n / 4);
  OwnedSpline function(nq_bld_bs(1, nullptr, nullptr, 0, 3, spans, 0));
  nq_bs_chv_ln(function, samples.u.front(), samples.u.back());
  std::vector<double*> rows;
  for (double& degrees : samples.degrees) rows.push_back(&degrees);
  if (nq_bs_lsq_fit_1(function, n, rows.data(), samples.u.data(), nullptr, nullptr, nullptr,
                      nullptr, 0, 0) != 0)
    return {};
  return function;
}

// Binomial filter, as long as it moves a control value by a degree or more.
void smoothOutLeaps(nq_spline* function) {
  constexpr int kMostPasses = 5, kFewestPoints = 21;
  if (function->n + function->deg < kFewestPoints) return;
  for (int pass = 0; pass < kMostPasses; ++pass) {
    std::vector<double> changes;
    for (const nq_cnd* node = function->first->next; node->next; node = node->next)
      changes.push_back((node->prev->crd[0] - 2 * node->crd[0] + node->next->crd[0]) / 4);
    if (std::ranges::all_of(changes, [](double change) { return std::abs(change) < 1; })) return;
    nq_cnd* node = function->first;
    for (double change : changes) (node = node->next)->crd[0] += change;
  }
}

}  // namespace

bool zs_msf_panelGap_partingLineFun_bld(zs_msf_header* header) {
  zs_msf_panelGap_data* gap = header->panelGap_data;
  if (header->xsections || gap->angle_mode != kToPartingLine || gap->partingLineFun) return true;
  const int stations = gap->coarse == 1 ? 250 : 500;
  Samples samples = buildHalfCircles(header, stations) ? sampleTurns(header) : Samples{};
  dropSections(header);
  if (int(samples.u.size()) < stations / 2) return false;
  gap->partingLineFun = fitCubic(samples, header->fit_u_max).release();
  if (gap->partingLineFun) smoothOutLeaps(gap->partingLineFun);
  return gap->partingLineFun;
}

}  // namespace msf
