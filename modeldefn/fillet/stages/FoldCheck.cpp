#include "modeldefn/fillet/stages/FoldCheck.h"

#include <array>
#include <vector>

#include "modeldefn/fillet/extend/Resample.h"
#include "modeldefn/fillet/records/RailEval.h"
#include "modeldefn/fillet/records/SectionKinds.h"
#include "modeldefn/fillet/records/SideSurface.h"
#include "modeldefn/fillet/stages/SelfCrossing.h"

namespace msf {
namespace {

constexpr int kStepsInSpan = 6, kStepsAcross = 8;

nqi::Ring<nq_srfs> surfacesOf(const zs_msf_header* header) {
  return nqi::Ring(header->filSrf ? header->filSrf->first : nullptr);
}

// Whether the line along the rail at A passes the curve across the fillet the other way than the
// one at B, further along that curve. Where the fillet is only twisted, they turn between the two.
bool passOppositely(const nq_surface* srf, double u, Interval v, const SurfacePoint& A,
                    const SurfacePoint& B, int halvings = 6) {
  if (!(across(A.Su, unit(A.Sv)) * across(B.Su, unit(B.Sv)) < 0)) return false;
  if (halvings == 0) return true;
  const double uv[] = {u, v.at(0.5)};
  const SurfacePoint M = evalSurface(srf, uv, 1).value_or(A);
  return passOppositely(srf, u, {v.t0, uv[1]}, A, M, halvings - 1) !=
         passOppositely(srf, u, {uv[1], v.t1}, M, B, halvings - 1);
}

// Where the surface has turned over, some lines run against the others.
bool turnsOver(const nq_surface* srf, double tol) {
  const std::vector<double> us = samplesInU(srf, 1, kStepsInSpan);
  const Interval range = surfaceDomainOf(srf).v;
  std::array<double, kStepsAcross + 1> steps, back{};  // of each line; how far it has run back
  for (size_t i = 1; i < us.size(); ++i) {
    const Interval step{us[i - 1], us[i]};
    SurfacePoint before;
    double sign = 1, sum = 0;
    for (int j = 0; j <= kStepsAcross; ++j) {
      const Interval v{range.at((j - 1.0) / kStepsAcross), range.at(double(j) / kStepsAcross)};
      const double uv[] = {step.at(0.5), v.t1};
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
  const std::vector<double> us = samplesInU(srf, 1, kStepsInSpan);
  const Interval v = surfaceDomainOf(srf).v;
  double back = 0;
  for (size_t i = 1; i < us.size(); ++i) {
    const Interval step{us[i - 1], us[i]};
    Vector move, ahead;
    for (int side : {0, 1}) {
      const double uv[] = {step.at(0.5), side ? v.t1 : v.t0};
      if (const auto S = evalSurface(srf, uv, 1)) move = move + step.length() / 2 * S->Su;
      if (const auto rail = railFrameAt(header, side, uv[0])) ahead = ahead + rail->dP;
    }
    back = move * ahead < 0 ? back + move.length() : 0;
    if (back > header->dist_tol) return true;
  }
  return false;
}

// Whether the surfaces lie on a side now with their front, now with their back, for more than the
// tolerance each. The side's faces may be oriented unequally.
bool changesFaces(const zs_msf_header* header, int side) {
  constexpr int kSteps = 64;  // at least, as a span may be as long as the rail
  double lengths[2] = {};
  Vector normal;
  for (const nq_srfs* member : surfacesOf(header)) {
    const std::vector<double> us = samplesInU(member->srf, kSteps, kStepsInSpan);
    const Interval v = surfaceDomainOf(member->srf).v;
    for (size_t i = 1; i < us.size(); ++i) {
      const Interval step{us[i - 1], us[i]};
      const double uv[] = {step.at(0.5), side ? v.t1 : v.t0};
      const auto S = evalSurface(member->srf, uv, 1);
      const auto rail = railFrameAt(header, side, uv[0]);
      if (!S || !rail) continue;
      normal = rail->N * normal < 0 ? -rail->N : rail->N;
      lengths[cross(S->Su, S->Sv) * normal > 0] += step.length() * S->Su.length();
    }
  }
  return std::min(lengths[0], lengths[1]) > header->dist_tol;
}

bool isTangent(const zs_msf_header* header, int side) {
  return header->fillet_kind == kProfile
             ? header->profile_data->cont(side) != 0
             : !zs_msf_q_G0_freeform_xsectType_side(side, header->xsectType);
}

}  // namespace

bool surfacesTurnOver(const zs_msf_header* header) {
  for (const nq_srfs* member : surfacesOf(header))
    if (turnsOver(member->srf, header->dist_tol)) return true;
  return false;
}

bool liesUpsideDown(const zs_msf_header* header) {
  if (surfacesTurnOver(header)) return true;
  if (header->rail_mode != kFreeRails ||
      (header->fillet_kind != kPlain && header->fillet_kind != kProfile))
    return false;
  for (const nq_srfs* member : surfacesOf(header))
    if (runsBack(header, member->srf)) return true;
  for (int side : {0, 1})
    if (isTangent(header, side) && changesFaces(header, side)) return true;
  // Sections that are kept to one side may have to run back to the other rail.
  const zs_msf_freeRail* rail = header->freeRail;
  return (rail->side0 || rail->side1) && crossThemselves(header->filSrf);
}

}  // namespace msf
