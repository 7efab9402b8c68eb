/*
 * Brings a header for a profile fillet into line with one set of inputs. The two global functions
 * only pack their arguments into a ProfileInput for initProfile, which builds the sides that are
 * missing, sets the tolerances and then keeps or rebuilds the rails together with their profiles.
 * That order matters, because orienting the profiles looks up their ends on the side surfaces,
 * within the header's tolerance, and on the rails. When a rebuild fails, rails and profile data
 * are dropped together.
 */
#include "modeldefn/fillet/profile/ProfileSetUp.h"

#include "modeldefn/fillet/profile/ProfileSection.h"
#include "modeldefn/fillet/profile/ProfileSync.h"
#include "modeldefn/fillet/rails/FreeRail.h"
#include "modeldefn/fillet/records/Header.h"
#include "modeldefn/fillet/records/KernelLists.h"
#include "modeldefn/fillet/records/SideSurface.h"
#include "nq/nq_curve.h"

namespace msf {
namespace {

constexpr int kBadSides = -1, kBadProfiles = -4;

// ---- The profiles

// A polynomial copy; null unless the curve is one spline in space with equal weights.
krNQ::OwnedSpline polynomialCopy(const nq_curve* crv) {
  const nq_spline* given = crv && crv->n == 1 ? crv->first : nullptr;
  if (!given || !given->first || given->dim != 3 || given->rat == -1) return {};
  krNQ::OwnedSpline copy(nq_bld_bskn(given, 3, NQ_tol_knot));
  nq_cnd* to = copy->first;
  // Both node lists are walked in step, so the copy must have a node for each one of `given`.
  for (const nq_cnd* node = given->first; node; node = node->next, to = to->next) {
    // The negated <= also refuses a weight that is not a number.
    if (given->rat && !(std::abs(node->crd[3] - given->first->crd[3]) <= NQ_tol_dist)) return {};
    store(Vector(node->crd), to->crd);
  }
  return copy;
}

bool liesOn(const zs_msf_header* header, int side, const double* P) {
  zs_msf_multiSrf_srf* entry;
  double uv[2];
  return zs_msf_pt_to_multiSrf(header, side, P, header->dist_tol, header->dist_tol, 0, &entry, uv);
}

// Whether the profile has to be turned round to start on side 0; nothing when it does not join the
// sides.
std::optional<bool> runsBackwards(const zs_msf_header* header, int sides,
                                  const nq_spline* profile) {
  Triple start, end;
  nq_set_pt_soe_bs(profile, 0, start);
  nq_set_pt_soe_bs(profile, 1, end);
  const bool startsOn0 = liesOn(header, 0, start), endsOn0 = liesOn(header, 0, end);
  // With one side, exactly one end may lie on it: a start off it and an end on it give true, so
  // the profile is turned; both or neither give nothing.
  if (sides == 1) return startsOn0 != endsOn0 ? std::optional(endsOn0) : std::nullopt;
  if (!(startsOn0 && liesOn(header, 1, end)) && !(endsOn0 && liesOn(header, 1, start)))
    return std::nullopt;
  // Both ends may lie on both sides, so the rails decide.
  double distances[2], u;
  // A rail without a foot counts as infinitely far, so the other one decides. A start 0.2 from
  // rail 0 and 5 from rail 1 keeps the profile's direction, as does a tie.
  for (int side : {0, 1})
    if (!zs_msf_freeRail_close_pt(header, side, start, nullptr, &u, &distances[side]))
      distances[side] = INFINITY;
  if (std::isinf(std::min(distances[0], distances[1]))) return std::nullopt;
  return distances[1] < distances[0];
}

// Copies over [0, 1] that start on side 0; null when one is refused.
OwnedCurveList zs_msf_profiles_orient(const zs_msf_header* header, const ProfileInput& in) {
  OwnedCurveList oriented;
  for (const nq_crvs* member : members(in.profiles)) {
    krNQ::OwnedSpline profile = polynomialCopy(member->crv);
    const auto backwards = profile ? runsBackwards(header, in.sideCount, profile) : std::nullopt;
    if (!backwards) return {};
    // Turned before the domain is set, so that the copy ends up over [0, 1] whichever way it ran.
    if (*backwards) nq_bs_rev_dir(profile);
    nq_bs_chv_ln01(profile);
    zs_msf_crvl_add(oriented.address(), nq_crv_bs(profile.release()));
  }
  return oriented;
}

// Compares the lists pairwise in their given order, so the same curves in another order count as
// changed. Equal counts keep `other` from running out, and the first spline is enough because
// zs_msf_profiles_orient makes curves of one.
bool zs_msf_profiles_same(const nq_crvl* a, const nq_crvl* b) {
  if (!a || !b || a->n != b->n) return false;
  const nq_crvs* other = b->first;
  for (const nq_crvs* member : members(a)) {
    if (nq_q_bs_same(member->crv->first, other->crv->first, NQ_tol_dist) != 1) return false;
    other = other->next;
  }
  return true;
}

// ---- The rails

bool sameContinuity(const Continuity& asked, int cont, double angle) {
  // The angle matters only at a fixed angle: for cont 1, asking for 10 degrees where 20 are stored
  // changes nothing.
  return asked.cont == cont && (cont != kAtFixedAngle || !differs(asked.angle, angle));
}

// Compares options, continuities and profiles, but not the rail curves in `in.sides`. The sync
// fills `profile_list`, so that tells whether the rails got that far. The profiles come last,
// since orienting them makes copies and needs the rails found by the first test. If they are
// refused, the null list counts as different and buildRails reports the failure.
bool railsAreCurrent(const zs_msf_header* header, const ProfileInput& in) {
  const zs_msf_freeRail* rails = header->freeRail;
  const zs_msf_profile_data* data = header->profile_data;
  return rails && data && data->profile_list && rails->crv_opt0 == in.crv_opt[0] &&
         rails->crv_opt1 == in.crv_opt[1] && data->profile_kind == in.kind &&
         header->extended_ends == in.extended_ends &&
         sameContinuity(in.meets[0], data->cont0, data->angle0) &&
         sameContinuity(in.meets[1], data->cont1, data->angle1) &&
         zs_msf_profiles_same(zs_msf_profiles_orient(header, in), data->profile);
}

// 0 when done.
int buildRails(zs_msf_header* header, const ProfileInput& in) {
  dropRails(header);
  header->extended_ends = in.extended_ends;
  zs_msf_freeRail_init(header, in.crv_opt[0], in.crv_opt[1], 0, nullptr, 0, 0, 0, 0);
  for (int side = 0; side < in.sideCount; ++side)
    if (!addRailPieces(header, side, in.sides[side])) return kBadSides;
  // Only now, since runsBackwards measures to rails that must have their pieces.
  OwnedCurveList profiles = zs_msf_profiles_orient(header, in);
  if (!profiles) return kBadProfiles;
  zs_msf_init_profileDat(header, in.kind, profiles.release(), in.meets[0].cont, in.meets[0].angle,
                         in.meets[1].cont, in.meets[1].angle);
  const int synced = in.sideCount == 2 ? zs_msf_freeRail_sync_to_profiles(header)
                                       : zs_msf_freeRail_sync_to_profiles_1rail(header);
  // An abort outranks the result of the sync, so that a sync cut short is not blamed on the
  // profiles.
  return zs_msf_check_abort() ? kAborted : synced == 0 ? 0 : kBadProfiles;
}

}  // namespace

// The second side gets the same constants in every call, because railsAreCurrent compares both
// sides.
ProfileInput oneRailProfileInput(const SideInput& side, int reset, double dist_tol,
                                 double angle_tol, int crv_opt, const nq_crvl* profiles, int cont,
                                 const FitOptions& fit) {
  return {1,        {side, {}},   reset,  dist_tol, angle_tol, {crv_opt, 0}, kChordalPlacement,
          profiles, {{cont}, {}}, kNoEnd, fit};
}

int initProfile(const ProfileInput& in, zs_msf_header** address) {
  if (!address) return kBadSides;
  const bool existed = *address;
  const double centralK[] = {0.5, 0.5};
  if (!existed) *address = zs_msf_header_bld(kFreeRails, 0, 0, 0, centralK, 0);
  zs_msf_header* header = *address;
  header->fillet_kind = kProfile;
  // Dropped sides are built again by the loop below, which leaves those still present alone.
  if (in.reset || flipsDiffer(header, in.sides)) dropSides(header);
  for (int side = 0; side < in.sideCount; ++side)
    if (!header->multiSrf[side] && !addSideSurfaces(header, side, in.sides[side])) return kBadSides;
  setTolerances(header, in.dist_tol, in.angle_tol);
  // Without rails, the next call cannot take them for current and builds anew. The fit options are
  // not set after a failure.
  if (const int failure = railsAreCurrent(header, in) ? 0 : buildRails(header, in)) {
    dropRails(header);
    zs_msf_profile_data_dbl(header);
    return failure;
  }
  setFitOptions(header, in.fit);
  return existed;
}

}  // namespace msf

int zs_msf_init_profile(int count0, nq_ob* const* srfs0, const int* flips0, int count1,
                        nq_ob* const* srfs1, const int* flips1, int crvCount0, const int* idx0,
                        const nq_curve* const* crvs0, int crvCount1, const int* idx1,
                        const nq_curve* const* crvs1, int rebuild, double distTol, double angleTol,
                        int crvOpt0, int crvOpt1, int profileKind, const nq_crvl* profiles,
                        int cont0, double angle0, int cont1, double angle1, int extendedEnds,
                        int splitMode, int splitSide, double splitDist, int passMax, int uMax,
                        int uDegree, int joinMode, int bezSpans, zs_msf_header** header) {
  // The braces fill ProfileInput, SideInput and FitOptions by position, so a member moved or added
  // there has to be matched here.
  return msf::initProfile(
      {2,
       {{count0, srfs0, flips0, crvCount0, idx0, crvs0},
        {count1, srfs1, flips1, crvCount1, idx1, crvs1}},
       rebuild,
       distTol,
       angleTol,
       {crvOpt0, crvOpt1},
       profileKind,
       profiles,
       {{cont0, angle0}, {cont1, angle1}},
       extendedEnds,
       {splitMode, splitSide, splitDist, passMax, uMax, uDegree, joinMode, bezSpans}},
      header);
}

int zs_msf_init_profile_1rail(int count0, nq_ob* const* srfs0, const int* flips0, int crvCount0,
                              const int* idx0, const nq_curve* const* crvs0, int rebuild,
                              double distTol, double angleTol, int crvOpt0, const nq_crvl* profiles,
                              int cont0, int splitMode, int splitSide, double splitDist,
                              int passMax, int uMax, int uDegree, int joinMode, int bezSpans,
                              zs_msf_header** header) {
  return msf::initProfile(
      msf::oneRailProfileInput(
          {count0, srfs0, flips0, crvCount0, idx0, crvs0}, rebuild, distTol, angleTol, crvOpt0,
          profiles, cont0,
          {splitMode, splitSide, splitDist, passMax, uMax, uDegree, joinMode, bezSpans}),
      header);
}
