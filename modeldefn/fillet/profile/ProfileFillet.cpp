/*
 * Builds a fillet from drawn profiles: the set-up fills the header, sections are made along the
 * rails, and the later stages turn them into surfaces. The two C entry points only pack their
 * arguments into a ProfileInput for profileFillet. An aligned build goes through this twice on one
 * header: new profiles are sampled from the first result, and the second pass is built through
 * them.
 */
#include "modeldefn/fillet/profile/ProfileFillet.h"

#include "modeldefn/fillet/profile/AlignedProfiles.h"
#include "modeldefn/fillet/profile/ProfileSection.h"
#include "modeldefn/fillet/records/Header.h"
#include "modeldefn/fillet/sections/SectionFrame.h"
#include "modeldefn/fillet/stages/FoldCheck.h"
#include "modeldefn/fillet/stages/Stages.h"

namespace msf {
namespace {

constexpr int kNoSections = -2, kUpsideDown = 2;

// Whether the sections of a fillet leave a side to which they are tangent forwards here and
// backwards there, so that it would have a cusp between these.
bool turnsOver(const zs_msf_header* header) {
  // A side without a rail or with contact only in position is passed over, as its sections may
  // leave it at any angle.
  for (int side : {0, 1}) {
    if (header->freeRail->count(side) == 0 || header->profile_data->cont(side) == 0) continue;
    Vector before;
    double reachBefore = 0;  // across the rail
    for (const zs_msf_xsection* x : *header->xsections) {
      const auto frame = zs_msf_profile_rail_frame(header, x->u, side);
      const Vector leg = cv(x, side, 1) - cv(x, side);
      const double reach = frame ? leg * frame->B : 0;
      // Both signs have to flip. Round a sharp bend of the rail the leg may swing by more than a
      // right angle, but B swings with it and the reach keeps its sign. The reach starts at 0, so
      // the first section cannot report anything.
      if (leg * before < 0 && reach * reachBefore < 0) return true;
      before = leg;
      reachBefore = reach;
    }
  }
  return false;
}

int buildOnce(const ProfileInput& in, zs_msf_header** address) {
  // Only a failed set-up frees the header; after later failures it stays with the caller.
  if (const int failure = initProfile(in, address); failure < 0) {
    zs_msf_header_dbl(address);
    return failure;
  }
  zs_msf_header* header = *address;
  if (const int failure = buildSections(header, kNoSections)) return failure;
  if (turnsOver(header)) {
    dropSections(header);
    return kNoSections;
  }
  const int result =
      runStages(header, {.railsCross = 0, .atSpanLimit = 1, .endsBefore = in.extended_ends});
  // Only a new surface, result 1, is examined; 0 and failures pass through unchanged.
  return result == 1 && liesUpsideDown(header) ? kUpsideDown : result;
}

}  // namespace

int profileFillet(const ProfileInput& in, int alignMode, zs_msf_header** address) {
  zs_msf_check_abort_set_false();
  if (!alignMode) return buildOnce(in, address);

  // A copy, because the passes differ in fit and profiles and the caller's input must stay as it
  // is.
  ProfileInput pass = in;
  pass.fit.split_mode = kSplitIntoPieces;
  pass.fit.split_side = 2;  // at the changes of both sides
  // Results 0 and 2 go on to the sampling as well.
  if (const int failure = buildOnce(pass, address); failure < 0) return failure;
  // Must outlive the second pass, whose input only points to these curves.
  OwnedCurveList sampled;
  if (!sampleAlignedProfiles(*address, alignMode, sampled)) {
    dropSections(*address);
    return zs_msf_check_abort() ? kAborted : -5;
  }
  // The first pass ran with split settings of its own, so its rails go before the caller's fit
  // returns.
  dropRails(*address);
  pass.fit = in.fit;
  // When nothing was sampled, the drawn profiles serve again.
  if (sampled) pass.profiles = sampled;
  return buildOnce(pass, address);
}

}  // namespace msf

int zs_msf_profile(int count0, nq_ob* const* srfs0, const int* flips0, int count1,
                   nq_ob* const* srfs1, const int* flips1, int crvCount0, const int* idx0,
                   const nq_curve* const* crvs0, int crvCount1, const int* idx1,
                   const nq_curve* const* crvs1, int rebuild, double distTol, double angleTol,
                   int crvOpt0, int crvOpt1, int alignMode, int profileKind,
                   const nq_crvl* profiles, int cont0, double angle0, int cont1, double angle1,
                   int extendedEnds, int splitMode, int splitSide, double splitDist, int passMax,
                   int uMax, int uDegree, int joinMode, int bezSpans, zs_msf_header** header) {
  // The order follows the members of ProfileInput; the leading 2 is the number of sides.
  return msf::profileFillet(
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
      alignMode, header);
}

int zs_msf_profile_1rail(int count0, nq_ob* const* srfs0, const int* flips0, int crvCount0,
                         const int* idx0, const nq_curve* const* crvs0, int rebuild, double distTol,
                         double angleTol, int crvOpt0, int alignMode, const nq_crvl* profiles,
                         int cont0, int splitMode, int splitSide, double splitDist, int passMax,
                         int uMax, int uDegree, int joinMode, int bezSpans,
                         zs_msf_header** header) {
  return msf::profileFillet(
      msf::oneRailProfileInput(
          {count0, srfs0, flips0, crvCount0, idx0, crvs0}, rebuild, distTol, angleTol, crvOpt0,
          profiles, cont0,
          {splitMode, splitSide, splitDist, passMax, uMax, uDegree, joinMode, bezSpans}),
      alignMode, header);
}
