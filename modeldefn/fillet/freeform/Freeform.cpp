// Rails, sections and surfaces are stages. A call compares its arguments with the header's and
// drops only the stages that a change touches, so that dragging one value costs little.

#include "modeldefn/fillet/freeform/Freeform.h"

#include <array>
#include <utility>

#include "modeldefn/fillet/freeform/PassingRail.h"
#include "modeldefn/fillet/rails/FreeRail.h"
#include "modeldefn/fillet/rails/FreeRailSync.h"
#include "modeldefn/fillet/records/Header.h"
#include "modeldefn/fillet/records/Laws.h"
#include "modeldefn/fillet/records/RailEval.h"
#include "modeldefn/fillet/records/SectionKinds.h"
#include "modeldefn/fillet/sections/BezierTools.h"
#include "modeldefn/fillet/sections/SectionFrame.h"
#include "modeldefn/fillet/sections/SectionList.h"
#include "modeldefn/fillet/stages/FoldCheck.h"
#include "modeldefn/fillet/stages/Stages.h"

namespace msf {
namespace {

// Compares the options that the rails were built with. The drawn curves themselves aren't
// compared, so new curves under the same options need `reset`. Rails with an `align_crv` set count
// as out of date whatever the arguments are.
bool railsAreCurrent(const zs_msf_header* header, const FreeformInput& in) {
  const zs_msf_freeRail* rail = header->freeRail;
  return rail && header->extended_ends == in.ends && rail->crv_opt0 == in.crv_opt[0] &&
         rail->crv_opt1 == in.crv_opt[1] && std::ranges::equal(rail->ff_opt, in.ff_opt) &&
         !rail->align_crv0 && !rail->align_crv1;
}

// Starts again from nothing and syncs the two sides once both have their pieces. On false the rail
// is left half built, and the caller has to drop it.
bool buildRails(zs_msf_header* header, const FreeformInput& in) {
  dropRails(header);
  header->extended_ends = in.ends;
  zs_msf_freeRail_init(header, in.crv_opt[0], in.crv_opt[1], 0, nullptr, in.ff_opt[0], in.ff_opt[1],
                       in.ff_opt[2], in.ff_opt[3]);
  for (int side : {0, 1})
    if (!addRailPieces(header, side, in.sides[side])) return false;
  zs_msf_freeRail_sync(header);
  return true;
}

// Turns the caller's wish for one side into the code kept in the rail. 0 leaves the sections to
// head for the other rail, 1 and 2 bind them to a side of this one, and 3 and 4 are the same two
// sides along the iso-lines. With mode 2 and fallback 1, a rail that follows an iso-line and has
// code 1 gives 3, and one that follows none gives 1. If neither rule applies, `otherwise` decides,
// which is what the passing of the other rail suggests.
int sideCode(const zs_msf_header* header, int side, const Leaving& leaving, int otherwise) {
  constexpr int kAtRightAngles = 1, kAlongIsoLines = 2;
  const bool iso = leaving.mode == kAlongIsoLines && zs_msf_freeRail_collinear(header, side);
  const int mode = leaving.mode == kAlongIsoLines ? leaving.fallback : leaving.mode;
  if (!iso && mode != kAtRightAngles) return otherwise;
  const int code = leaving.code ? leaving.code : zs_msf_freeRail_side(header, side);
  return iso && code ? code + 2 : code;
}

using Codes = std::array<int, 2>;
// A copy of both codes, taken so that they can be compared after `setDirections` has overwritten
// them.
Codes sideCodes(const zs_msf_header* header) {
  return {header->freeRail->side0, header->freeRail->side1};
}

// Chooses the directions in which the sections leave both rails.
Codes setDirections(zs_msf_header* header, const FreeformInput& in, Passing passing) {
  // Sections that are tangent on one side only turn with the chord and needn't keep to a side.
  const bool tangent = !zs_msf_q_G0_freeform_xsectType_side(0, header->xsectType) &&
                       !zs_msf_q_G0_freeform_xsectType_side(1, header->xsectType);
  zs_msf_freeRail* rail = header->freeRail;
  for (int side : {0, 1}) {
    const PassingRail other = tangent ? passingRail(header, side, passing) : PassingRail{};
    (side ? rail->side1 : rail->side0) = sideCode(header, side, in.leaving[side], other.code);
    store(other.away, rail->away[side]);
  }
  // Kept in the rail so that the next call can repeat the choice on which `buildEachWay` settled.
  rail->passing = int(passing);
  return sideCodes(header);
}

void setShape(zs_msf_header* header, const FreeformInput& in) {
  constexpr int kG1 = 8, kG2 = 9;
  const int type = in.xsectType == kG1   ? zs_msf_get_freeform_xsectType(1, 1, 0)
                   : in.xsectType == kG2 ? zs_msf_get_freeform_xsectType(2, 2, 0)
                                         : in.xsectType;
  const double centralK[] = {in.centralK ? in.centralK[0] : 0, in.centralK ? in.centralK[1] : 0};
  zs_msf_freeRail* rail = header->freeRail;
  // Has to be asked before the lines below overwrite the old values it compares with.
  const bool sameShape = zs_msf_xsectType_centralK_compat(
      type, header->xsectType, centralK, header->centralK, in.shoulder, rail->shoulder, 0, 0);
  rail->shoulder = in.shoulder;
  header->xsectType = type;
  std::ranges::copy(centralK, header->centralK);
  // Repeats the directions with the stored `passing`. If the codes come out as before, the
  // sections still fit and stay. If not, or if the shape is another, the sections go and the
  // directions return to `kIgnored`, from where `buildEachWay` tries its ways afresh.
  const Codes before = sideCodes(header);
  if (!sameShape || setDirections(header, in, Passing(rail->passing)) != before) {
    dropSections(header);
    setDirections(header, in, Passing::kIgnored);
  }
  // Existing sections keep the mode they were built with. Otherwise a repeated call would set the
  // shoulder mode again after the shoulder test had refused it.
  if (!header->xsections) header->xsect_mode = in.shoulder ? kShoulderMode : 0;
}

// Returns 1 if the header existed, 0 if it is new, and a negative number on failure or abort. A
// failure leaves the header in *address, possibly without rails, and freeing it is left to the
// caller.
int initFreeform(const FreeformInput& in, zs_msf_header** address) {
  if (!address) return -1;
  const bool existed = *address;
  if (!existed) *address = zs_msf_header_bld(kFreeRails, 0, 0, 0, nullptr, 0);
  zs_msf_header* header = *address;
  // Once the sides are dropped, the loop below adds their surfaces again. Sides that are still
  // there keep theirs.
  if (in.reset || flipsDiffer(header, in.sides)) dropSides(header);
  for (int side : {0, 1})
    if (!header->multiSrf[side] && !addSideSurfaces(header, side, in.sides[side])) return -1;
  setTolerances(header, in.dist_tol, in.angle_tol);
  // Half-built rails carry the new options already and could pass for current in the next call, so
  // they are dropped.
  if (!railsAreCurrent(header, in) && !buildRails(header, in)) {
    dropRails(header);
    return -1;
  }
  if (zs_msf_check_abort()) return kAborted;
  setShape(header, in);
  setFitOptions(header, in.fit);
  return existed;
}

// Whether every section can have a shoulder, and the other rail never passes through the tangent
// plane of side 0.
bool allTakeShoulders(const zs_msf_xsection_ring& sections) {
  // Zero makes the first product zero, so the first section can't count as a change of sign.
  double heightBefore = 0;
  for (const zs_msf_xsection* x : sections) {
    if (!x->srf0 || !x->srf1) return false;
    const auto N0 = orientedNormal(x->srf0, x->uv0), N1 = orientedNormal(x->srf1, x->uv1);
    Triple inner0(cv(x, 0, 1)), inner1(cv(x, 1, 1));
    if (!N0 || !N1 ||
        zs_msf_Bez_cubic_to_shoulder(Triple(*N0), Triple(*N1), x->point(0), inner0, inner1,
                                     x->point(1)) != 0)
      return false;
    // How far the other rail lies above the tangent plane of side 0. `exchange` hands out the
    // height of the section before while it stores this one: 4 followed by -3 gives -12, so the
    // rail has passed through the plane and the answer is no.
    const double height = chordOf(x) * *N0;
    if (height * std::exchange(heightBefore, height) < 0) return false;
  }
  return true;
}

// Sections run towards the opposite rail unless the fillet then lies upside down or fails. Then
// they leave a rail to one side where the other one is seen to pass below it, or else both rails.
// If that doesn't serve either, the former stays.
int buildEachWay(zs_msf_header* header, const FreeformInput& in) {
  const Stages stages{.railsCross = 0, .endsBefore = in.ends};
  int result = runStages(header, stages);
  for (Passing passing : {Passing::kWhereSeen, Passing::kAssumed, Passing::kWhereSeen}) {
    // Ends the search when nothing had changed, on an abort, or when the fillet is built and
    // upright. Other failures go on to the next way just as an upside-down fillet does.
    if (result == 0 || result == kAborted || (result > 0 && !liesUpsideDown(header))) break;
    const Codes codes = sideCodes(header);
    // Equal codes would lead to the same sections, so the result at hand stands and no stage is
    // run again. Otherwise the sections must go first, or `runStages` would keep them. The third
    // round restores the first way, and its result is returned as it is.
    if (setDirections(header, in, passing) == codes) continue;
    dropSections(header);
    result = runStages(header, stages);
  }
  return result;
}

}  // namespace

// Clears the abort flag first, because the same flag later tells an abort from bad input. Setting
// up may fail with either, and the header is freed in both cases. Later failures, such as -2,
// leave it to the caller, who can go on with other arguments.
int freeform(const FreeformInput& input, zs_msf_header** address) {
  zs_msf_check_abort_set_false();
  FreeformInput in = input;
  // Derived from `ends` and overwritten before `railsAreCurrent` compares it, so whatever the
  // caller put there has no effect.
  in.ff_opt[2] = in.ends != kBothEnds;
  if (initFreeform(in, address) < 0) {
    zs_msf_header_dbl(address);
    return zs_msf_check_abort() ? kAborted : -1;
  }
  zs_msf_header* header = *address;
  // Existing sections were tested when they were built. A refusal, 0, is no error: the test has
  // then left the header unshaped, and the fillet is built without shoulders.
  if (in.shoulder == kShoulderMode && !header->xsections && zs_msf_ff_shoulder_test(header) < 0)
    return -2;
  return buildEachWay(header, in);
}

}  // namespace msf

// Builds a trial set of unshaped sections, judges them and drops them again, so that the real ones
// are built in the mode decided here. Unless the answer is 1, the header stays unshaped.
int zs_msf_ff_shoulder_test(zs_msf_header* header) {
  constexpr int kSections = 100;
  if (!header) return -1;
  header->xsect_mode = msf::kUnshaped;
  const bool dense =
      zs_msf_construct_all_xses(header, kSections, 0) == 0 && header->xsections->count >= kSections;
  const int result = dense ? msf::allTakeShoulders(*header->xsections) : -1;
  msf::dropSections(header);
  if (result == 1) header->xsect_mode = msf::kShoulderMode;
  return result;
}

int zs_msf_ff(int nsrf0, nq_ob* const* srfs0, const int* flags0, int nsrf1, nq_ob* const* srfs1,
              const int* flags1, int npiece0, const int* piece_srf0,
              const nq_curve* const* piece_crv0, int npiece1, const int* piece_srf1,
              const nq_curve* const* piece_crv1, int reset, double dist_tol, double angle_tol,
              int ends, int crv_opt0, int crv_opt1, int ff_opt0, int ff_opt1, int /*unused*/,
              int ff_opt3, int side0_mode, int side0_code, int side0_fallback, int side1_mode,
              int side1_code, int side1_fallback, int xsectType, const double* centralK,
              int shoulder, int fit_split_mode, int fit_split_side, double fit_split_dist,
              int fit_pass_max, int fit_u_max, int fit_u_degree, int fit_join_mode, int bez_spans,
              zs_msf_header** hdr) {
  // The braces are filled by position and hold long runs of ints, so a swap would still compile.
  // Their order must follow the members of `FreeformInput`.
  return msf::freeform(
      {{{nsrf0, srfs0, flags0, npiece0, piece_srf0, piece_crv0},
        {nsrf1, srfs1, flags1, npiece1, piece_srf1, piece_crv1}},
       reset,
       dist_tol,
       angle_tol,
       ends,
       {crv_opt0, crv_opt1},
       {ff_opt0, ff_opt1, 0, ff_opt3},
       {{side0_mode, side0_code, side0_fallback}, {side1_mode, side1_code, side1_fallback}},
       xsectType,
       centralK,
       shoulder,
       {fit_split_mode, fit_split_side, fit_split_dist, fit_pass_max, fit_u_max, fit_u_degree,
        fit_join_mode, bez_spans}},
      hdr);
}

// Unlike `zs_msf_ff`, this passes `ff_opt2` on as given, neither clears the abort flag nor frees
// the header on failure. If a later `zs_msf_ff` derives another value for that option, it builds
// the rails again.
int zs_msf_init_ff(int nsrf0, nq_ob* const* srfs0, const int* flags0, int nsrf1,
                   nq_ob* const* srfs1, const int* flags1, int npiece0, const int* piece_srf0,
                   const nq_curve* const* piece_crv0, int npiece1, const int* piece_srf1,
                   const nq_curve* const* piece_crv1, int reset, double dist_tol, double angle_tol,
                   int ends, int crv_opt0, int crv_opt1, int ff_opt0, int ff_opt1, int ff_opt2,
                   int ff_opt3, int side0_mode, int side0_code, int side0_fallback, int side1_mode,
                   int side1_code, int side1_fallback, int xsectType, const double* centralK,
                   int shoulder, int fit_split_mode, int fit_split_side, double fit_split_dist,
                   int fit_pass_max, int fit_u_max, int fit_u_degree, int fit_join_mode,
                   int bez_spans, zs_msf_header** hdr) {
  return msf::initFreeform(
      {{{nsrf0, srfs0, flags0, npiece0, piece_srf0, piece_crv0},
        {nsrf1, srfs1, flags1, npiece1, piece_srf1, piece_crv1}},
       reset,
       dist_tol,
       angle_tol,
       ends,
       {crv_opt0, crv_opt1},
       {ff_opt0, ff_opt1, ff_opt2, ff_opt3},
       {{side0_mode, side0_code, side0_fallback}, {side1_mode, side1_code, side1_fallback}},
       xsectType,
       centralK,
       shoulder,
       {fit_split_mode, fit_split_side, fit_split_dist, fit_pass_max, fit_u_max, fit_u_degree,
        fit_join_mode, bez_spans}},
      hdr);
}
