/*
 * Stores the arguments of a rolling fillet in a header that outlives the call, then builds what is
 * missing. The setters compare an argument with the header's and free the results that depended on
 * the old one, so a surface that is still there after the set-up means that nothing had changed.
 * The sides come first, because that step makes the header for the others. The centre rail follows
 * and, only if there is one, the stages that turn it into a surface.
 */
#include "modeldefn/fillet/rolling/RollingFillet.h"

#include <vector>

#include "modeldefn/fillet/Values.h"
#include "modeldefn/fillet/records/SectionKinds.h"
#include "modeldefn/fillet/rolling/CentreRail.h"
#include "modeldefn/fillet/sections/SectionCurve.h"
#include "modeldefn/fillet/stages/Stages.h"

namespace msf {
namespace {

// Of a rolling fillet's sides, a flag of 2 is a flip like any other.
std::vector<int> flipsOf(const SideInput& side) {
  std::vector<int> flips;
  // Without flags the list stays empty, and as its size replaces nSrfs, the side then gets no
  // surfaces at all. Flags of 0, 2 and 1 become 0, 1 and 1.
  for (int i = 0; i < side.nSrfs && side.flags; ++i) flips.push_back(side.flags[i] != 0);
  return flips;
}

void setSize(zs_msf_header* header, const FilletSize& size) {
  const bool chordal = zs_msf_is_chordType_chordal(size.chordType);
  // Only the value that chordType puts in force is compared and stored: while a chord is in use, a
  // new radius changes nothing.
  double& stored = chordal ? header->chord : header->radius;
  const double value = chordal ? size.chord : size.radius;
  // Not called inside the condition, where an earlier true operand would skip it and leave the old
  // law in the header.
  const bool newLaw = replaceLaw(header->radius_law, size.law);
  if (newLaw || size.chordType != header->chordType || differs(value, stored)) dropSections(header);
  header->chordType = size.chordType;
  stored = value;
}

bool shapeMovesContacts(const zs_msf_header* header) {
  return modeInForce(header) && header->xsect_mode_opt == kByRadius;
}

}  // namespace

zs_msf_header* setUpSides(const RollingInput& in, zs_msf_header** address) {
  if (!*address) *address = zs_msf_header_bld(kCentreRail, 0, 0, 0, nullptr, 0);
  zs_msf_header* header = *address;
  const std::vector<int> flips[] = {flipsOf(in.sides[0]), flipsOf(in.sides[1])};
  const SideInput sides[] = {{int(flips[0].size()), in.sides[0].srfs, flips[0].data()},
                             {int(flips[1].size()), in.sides[1].srfs, flips[1].data()}};
  // The loop below fills only empty sides, so other surfaces are taken up after a drop and ignored
  // otherwise.
  if (in.reset || flipsDiffer(header, sides)) dropSides(header);
  for (int side : {0, 1})
    if (!header->multiSrf[side]) addSideSurfaces(header, side, sides[side]);
  setTolerances(header, in.dist_tol, in.angle_tol);
  return header;
}

void setSectionShape(zs_msf_header* header, const SectionShape& shape) {
  const int mode = shape.mode >= kUnshaped && shape.mode <= kG3Ends ? shape.mode : kUnshaped;
  const double* given = shape.centralK;
  const double centralK[] = {given ? given[0] : 0, given ? given[1] : 0};
  // Has to come before the header's values are overwritten, and so has movedContacts.
  const bool same = zs_msf_xsectType_centralK_compat(shape.xsectType, header->xsectType, centralK,
                                                     header->centralK, mode, header->xsect_mode,
                                                     shape.mode_opt, header->xsect_mode_opt);
  const bool movedContacts = shapeMovesContacts(header);
  header->xsectType = shape.xsectType;
  std::ranges::copy(centralK, header->centralK);
  header->xsect_mode = mode;
  header->xsect_mode_opt = shape.mode_opt;
  if (same && movedContacts == shapeMovesContacts(header)) return;
  dropSurfaces(header);
  // New curves between the old contacts will do, unless the old or the new shape moves the
  // contacts or a section fails: with 20 of 21 done, all sections go.
  if (header->xsections && (movedContacts || shapeMovesContacts(header) ||
                            zs_msf_xse_Bez_coeffs_all(header) < header->xsections->count))
    dropSections(header);
}

int initRolling(const RollingInput& in, zs_msf_header** address) {
  if (!address) return 0;
  // Read before setUpSides fills the address.
  const bool existed = *address;
  zs_msf_header* header = setUpSides(in, address);
  setSize(header, in.size);
  setClip(header, in.clip, in.clip_range);
  setSectionShape(header, in.shape);
  setFitOptions(header, in.fit);
  return existed;
}

int rollingFillet(const RollingInput& input, zs_msf_header** address) {
  if (!address) return -1;
  // An abort during an earlier call must not stop this one.
  zs_msf_check_abort_set_false();
  RollingInput in = input;
  // The header gets just 0 or 1, so that 1 and 2 look alike when the options are compared. The
  // mode for the refit below comes from the untouched input.
  in.fit.bez_spans = input.fit.bez_spans != 0;
  if (initRolling(in, address) && (*address)->filSrf) return 0;
  // At this point an abort gives up the whole header; one while the rail is built drops just the
  // rails.
  if (zs_msf_check_abort()) {
    zs_msf_header_dbl(address);
    return kAborted;
  }
  zs_msf_header* header = *address;
  if (zs_msf_cenRail_bld(header) == 0 || zs_msf_check_abort()) {
    dropRails(header);
    return zs_msf_check_abort() ? kAborted : -1;
  }
  // A bez_spans of 0 or 2 gives 0, other values give 3.
  const int refitMode = input.fit.bez_spans && input.fit.bez_spans != 2 ? 3 : 0;
  return runStages(header, {.extension = extensionToClip(header, refitMode)});
}

}  // namespace msf

int zs_msf(int nsrf0, nq_ob* const* srfs0, const int* flips0, int nsrf1, nq_ob* const* srfs1,
           const int* flips1, int reset, double dist_tol, double angle_tol, double radius,
           const nq_spline* radius_law, int chordType, double chord, int xsectType,
           const double* centralK, int xsect_mode, int xsect_mode_opt, int fit_split_mode,
           int fit_split_side, double fit_split_dist, int fit_pass_max, int fit_u_max,
           int fit_u_degree, int fit_join_mode, int bez, int clip, const double* clip_range,
           zs_msf_header** header) {
  // The braces fill RollingInput by position, so the order of its members has to match. `bez` goes
  // in unchanged, as rollingFillet tells 2 from the other values.
  return msf::rollingFillet({{{nsrf0, srfs0, flips0}, {nsrf1, srfs1, flips1}},
                             reset,
                             dist_tol,
                             angle_tol,
                             {radius, radius_law, chordType, chord},
                             {xsectType, centralK, xsect_mode, xsect_mode_opt},
                             {fit_split_mode, fit_split_side, fit_split_dist, fit_pass_max,
                              fit_u_max, fit_u_degree, fit_join_mode, bez},
                             clip,
                             clip_range},
                            header);
}

int zs_msf_init(int nsrf0, nq_ob* const* srfs0, const int* flips0, int nsrf1, nq_ob* const* srfs1,
                const int* flips1, int reset, double dist_tol, double angle_tol, double radius,
                const nq_spline* radius_law, int chordType, double chord, int xsectType,
                const double* centralK, int xsect_mode, int xsect_mode_opt, int fit_split_mode,
                int fit_split_side, double fit_split_dist, int fit_pass_max, int fit_u_max,
                int fit_u_degree, int fit_join_mode, int bez_spans, int clip,
                const double* clip_range, zs_msf_header** header) {
  return msf::initRolling({{{nsrf0, srfs0, flips0}, {nsrf1, srfs1, flips1}},
                           reset,
                           dist_tol,
                           angle_tol,
                           {radius, radius_law, chordType, chord},
                           {xsectType, centralK, xsect_mode, xsect_mode_opt},
                           {fit_split_mode, fit_split_side, fit_split_dist, fit_pass_max, fit_u_max,
                            fit_u_degree, fit_join_mode, bez_spans},
                           clip,
                           clip_range},
                          header);
}
