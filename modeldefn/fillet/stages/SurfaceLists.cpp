#include "modeldefn/fillet/stages/SurfaceLists.h"

#include <array>
#include <vector>

#include "modeldefn/fillet/extend/Resample.h"
#include "modeldefn/fillet/fit/FittedSurfaces.h"
#include "modeldefn/fillet/records/RailEval.h"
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
      const double u = Interval{knots[span - 1], knots[span]}.at((i + 0.5) / kSamples);
      const double uv[2][2] = {{u, v.lo}, {u, v.hi}};
      const auto P = evalSurface(srf, uv[0], 1), Q = evalSurface(srf, uv[1], 1);
      if (!P || !Q) return false;
      Vector A = P->Su, B = Q->Su;
      if (!makeUnit(A) || !makeUnit(B)) return true;  // a rail that stands still has no direction
      if (A * before[0] < 0 || B * before[1] < 0) return false;
      before[0] = A, before[1] = B;
      const Vector forwards = unit(cross(cross(P->Su, P->Sv), Q->P - P->P));
      if (distance(P->P, Q->P) > tol && (A * forwards) * (B * forwards) < 0) return false;
    }
  return true;
}

// Whether the line along the rail at A passes the curve across the fillet the other way than the
// one at B, further along that curve. Where the fillet is only twisted, they turn between the two.
bool passOppositely(const nq_surface* srf, double u, Interval v, const SurfacePoint& A,
                    const SurfacePoint& B, int halvings = 6) {
  if (!(across(A.Su, unit(A.Sv)) * across(B.Su, unit(B.Sv)) < 0)) return false;
  if (halvings == 0) return true;
  const double uv[] = {u, v.at(0.5)};
  const SurfacePoint M = evalSurface(srf, uv, 1).value_or(A);
  return passOppositely(srf, u, {v.lo, uv[1]}, A, M, halvings - 1) !=
         passOppositely(srf, u, {uv[1], v.hi}, M, B, halvings - 1);
}

// Where the surface has turned over, some lines run against the others.
bool turnsOver(const nq_surface* srf, double tol) {
  constexpr int kStepsInSpan = 6, kStepsAcross = 8;
  const std::vector<double> us = samplesInU(srf, 1, kStepsInSpan);
  const Interval range = surfaceDomainOf(srf).v;
  std::array<double, kStepsAcross + 1> steps, back{};  // of each line; how far it has run back
  for (size_t i = 1; i < us.size(); ++i) {
    const Interval step{us[i - 1], us[i]};
    SurfacePoint before;
    double sign = 1, sum = 0;
    for (int j = 0; j <= kStepsAcross; ++j) {
      const Interval v{range.at((j - 1.0) / kStepsAcross), range.at(double(j) / kStepsAcross)};
      const double uv[] = {step.at(0.5), v.hi};
      const SurfacePoint S = evalSurface(srf, uv, 1).value_or(SurfacePoint{});
      if (passOppositely(srf, uv[0], v, before, S)) sign = -sign;
      before = S;
      sum += steps[j] = sign * step.length() * S.Su.length();
    }
    for (int j = 0; j <= kStepsAcross; ++j) {
      back[j] = steps[j] * sum < 0 ? back[j] + std::abs(steps[j]) : 0;
      if (back[j] > tol) return true;
    }
  }
  return false;
}

// Whether both edges go against the rails for a while, and the surface with them, as a fit does at
// a corner that it can't follow.
bool runsBack(const zs_msf_header* header, const nq_surface* srf) {
  constexpr int kStepsInSpan = 6;
  const std::vector<double> us = samplesInU(srf, 1, kStepsInSpan);
  const Interval v = surfaceDomainOf(srf).v;
  double back = 0;
  for (size_t i = 1; i < us.size(); ++i) {
    const Interval step{us[i - 1], us[i]};
    Vector move, ahead;
    for (int side : {0, 1}) {
      const double uv[] = {step.at(0.5), side ? v.hi : v.lo};
      if (const auto S = evalSurface(srf, uv, 1)) move = move + step.length() / 2 * S->Su;
      if (const auto rail = railFrameAt(header, side, uv[0])) ahead = ahead + rail->dP;
    }
    back = move * ahead < 0 ? back + move.length() : 0;
    if (back > header->dist_tol) return true;
  }
  return false;
}

void zs_msf_split_filSrf_u(nq_srfl* list) {
  for (nq_srfs* member : nqi::Ring(list->first)) {  // new members are passed over
    member->srf->tag = 0;
    const std::vector<double> knots = distinctKnotsInU(member->srf);
    for (size_t i = 1; i + 1 < knots.size(); ++i) {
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

bool msf::surfacesTurnOver(const zs_msf_header* header) {
  for (const nq_srfs* member : fittedSurfaces(header))
    if (turnsOver(member->srf, header->dist_tol)) return true;
  return false;
}

bool msf::surfacesRunBack(const zs_msf_header* header) {
  for (const nq_srfs* member : fittedSurfaces(header))
    if (runsBack(header, member->srf)) return true;
  return false;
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
  double start = surfaceDomainOf(surfaces.front()).u.lo;
  for (nq_srfs* member : fittedSurfaces(header)) {
    member->srf = surfaces.back();
    surfaces.pop_back();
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
