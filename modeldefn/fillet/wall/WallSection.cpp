/*
 * Builds the straight section of a wall at one rail parameter: a segment that starts at the rail
 * point and is as long as the wall is high there. The rail frame and height are fetched first,
 * then wallDirection tilts either the surface normal or, through draftedDirection, a pull vector.
 * A direction that can't be found comes back as an empty optional and ends as a return of 0 with a
 * null section.
 */
#include "modeldefn/fillet/wall/WallSection.h"

#include "modeldefn/fillet/records/Header.h"
#include "modeldefn/fillet/records/Laws.h"
#include "modeldefn/fillet/records/RailEval.h"

namespace msf {
namespace {

constexpr double kRightAngleCosine = 0.001754;  // within a tenth of a degree

// Towards which a wall without pull direction leans: across the rail or, for `wall_opt` 1 to 4,
// along -Su, Su, -Sv or Sv of the caller's surface. Zero when there is none.
Vector leaningDirection(int wall_opt, const RailFrame& rail) {
  if (wall_opt < 1 || wall_opt > 4) return rail.binormal();
  const zs_msf_multiSrf_srf* entry = rail.piece->srf_entry;
  const auto S = evalSurface(entry->srf, rail.uv, 1);
  if (!S) return {};
  // A transposed surface has u and v swapped, so the choice flips: option 1 takes -Su of an
  // untransposed surface and -Sv of a transposed one.
  const bool alongU = (wall_opt <= 2) != bool(entry->transposed_from);
  return (wall_opt % 2 ? -1 : 1) * unit(alongU ? S->Su : S->Sv);
}

std::optional<Vector> wallDirection(const zs_msf_header* header, double u, const RailFrame& rail) {
  const zs_msf_railWall_data* wall = header->railWall_data;
  const Interval range = railDomain(header);
  const double angle = lawOr(wall->draft_angle, wall->draft_law, u, range) * kDegree;
  if (wall->wall_kind == 0) {
    const Vector leaning = leaningDirection(wall->wall_opt, rail);
    if (leaning.length2() == 0) return std::nullopt;
    // The stored cosine and sine serve a constant angle; under a law the angle belongs to this u.
    return wall->draft_law ? std::cos(angle) * rail.N + std::sin(angle) * leaning
                           : wall->cos_draft * rail.N + wall->sin_draft * leaning;
  }
  Triple pull;
  if (zs_msf_eval_pullVec(1, u, range.t0, range.t1, wall->pull_vec, wall->pull_law, pull) != 1)
    return std::nullopt;
  if (wall->pull_sign == kPullInTangentPlane) return unit(across(Vector(pull.xyz), rail.N));
  return draftedDirection(Vector(pull.xyz), wall->pull_sign, angle, unit(rail.dP), rail.N);
}

}  // namespace

// The direction is a ruling of the cone about the pull, the one whose tangent plane holds T.
std::optional<Vector> draftedDirection(Vector pull, int pull_sign, double radians, const Vector& T,
                                       const Vector& N) {
  if (std::abs(pull_sign) == 1 && pull_sign * (pull * N) < 0) pull = -pull;
  if (std::abs(radians) < NQ_tol_mach10) return pull;
  Vector forwards = across(T, pull);
  if (!makeUnit(forwards)) return std::nullopt;
  // The forward share of the tilt. For a rail at 45 degrees to the pull both products are equal,
  // so a draft of 10 degrees gives tan 10 = 0.176, and one above 45 degrees exceeds 1, where no
  // ruling exists. Near a right angle the tangent explodes, hence the 0.
  const double lead = std::abs(std::cos(radians)) < kRightAngleCosine
                          ? 0
                          : std::tan(radians) * (pull * T) / (forwards * T);
  // Negated so that NaN is refused too.
  if (!(std::abs(lead) <= 1 - NQ_tol_mach10)) return std::nullopt;
  Vector sideways = cross(pull, forwards);
  if (pull_sign != 0 && sideways * cross(N, T) < 0) sideways = -sideways;
  return std::cos(radians) * pull +
         std::sin(radians) * (lead * forwards + std::sqrt(1 - lead * lead) * sideways);
}

}  // namespace msf

int zs_msf_xse_calc_u_railWall(const zs_msf_header* header, double u, zs_msf_xsection** out) {
  using namespace msf;
  *out = nullptr;
  if (!header) return 0;
  double height;
  const auto rail = railFrameAt(header, 0, u);
  if (!rail || !header->railWall_data || zs_msf_get_r(header, u, &height, nullptr) != 0 ||
      !(height > 0) || !std::isfinite(height))
    return 0;
  // A missing direction becomes the zero vector. Its cross product can't be made unit, and the
  // same test refuses a wall that runs along the rail itself.
  const Vector direction = wallDirection(header, u, *rail).value_or(Vector());
  Vector normal = cross(unit(rail->dP), direction);
  if (!makeUnit(normal)) return 0;
  *out = zs_msf_new_xsection(u, height, 1, rail->piece->srf_entry, nullptr, rail->uv, nullptr,
                             Triple(normal), nullptr);
  store(rail->P, (*out)->point(0));
  store(rail->P + height * direction, (*out)->point(1));
  return 1;
}
