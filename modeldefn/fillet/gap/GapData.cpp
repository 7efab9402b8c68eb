// A request is stored field by field, each telling whether it changed. What changed decides what
// has to go: the sections, or the surface that closes the gap.

#include "modeldefn/fillet/gap/GapData.h"

#include <optional>
#include <utility>

#include "modeldefn/fillet/Values.h"
#include "modeldefn/fillet/records/Header.h"
#include "modeldefn/fillet/records/SectionKinds.h"
#include "modeldefn/fillet/records/Settings.h"

namespace msf {
namespace {

constexpr int kBadAngle = 1, kNoPull = 2, kBadPrimary = 3;

// The end of the primary that the gap follows, and the range of u that its sections have to cover.
struct Primary {
  int end;
  Interval range;
};

// 0 when it is of no kind that a gap can follow.
int facingEnd(const zs_msf_header* primary) {
  // With a centre rail the kind of chord alone decides; the tests below are not reached.
  if (primary->rail_mode == kCentreRail)
    return primary->chordType == kBallRadius ? kStartOfFillet : 0;
  if (primary->fillet_kind == kPanelGap) return primary->panelGap_data ? kStartOfFillet : 0;
  if (primary->fillet_kind != kTube || !primary->tube_data) return 0;
  // The tube must touch at one of its ends, within 0.001: 0.0005 counts as the start, 0.9995 as
  // the end, and 0.5 as neither.
  const double contact = primary->tube_data->tube_w;
  return std::abs(contact) < 0.001 ? kStartOfTube : std::abs(contact - 1) < 0.001 ? kEndOfTube : 0;
}

// Follows the chain of primaries. If C follows B and B follows A, then C can't become the primary
// of A: that would close a ring, in which this very recursion would not end.
bool restsOn(const zs_msf_header* gap, const zs_msf_header* header) {
  return gap == header ||
         (gap && gap->panelGap_data && restsOn(gap->panelGap_data->primary, header));
}

std::optional<Primary> examine(const zs_msf_header* header, const GapRequest& in) {
  // A missing primary, one that rests on this header and one of an unfit kind all come out as 0.
  const int end = in.primary && !restsOn(in.primary, header) ? facingEnd(in.primary) : 0;
  if (!end) return std::nullopt;
  // Here the range is taken from the primary gap's own record, so a plain fillet, which has none,
  // is refused. A tube goes on to the sections below.
  if (end == kStartOfFillet && in.mode == kAcrossGap) {
    const zs_msf_panelGap_data* first = in.primary->panelGap_data;
    if (!first) return std::nullopt;
    return Primary{end, {first->primary_u0, first->primary_u1}};
  }
  // It takes two sections to span a range.
  const zs_msf_xsection_ring* sections = in.primary->xsections;
  if (!sections || sections->count < 2) return std::nullopt;
  return Primary{end, {sections->first->u, sections->last()->u}};
}

// Steeper drafts leave no room for a parting line.
bool isDraftAngle(double degrees, const nq_spline* law) {
  constexpr double kSteepest = 80.5;
  if (!law) return std::abs(degrees) <= kSteepest;
  // With a law the constant is not looked at. A spline stays within the range of its control
  // values, so checking these bounds the angle everywhere.
  for (const nq_cnd* node = law->first; node; node = node->next)
    if (!isDraftAngle(node->crd[0], nullptr)) return false;
  return true;
}

// Across a gap: 1 without close-outs, 2 if only the primary has one, 3 if only this gap wants one,
// 4 for both. The primary must have passed examine, as it is used without a test.
int closeOutKind(const GapRequest& in) {
  if (in.mode != kAcrossGap) return 0;
  const zs_msf_panelGap_data* first = in.primary->panelGap_data;
  return 1 + (first && first->closeOut) + 2 * (in.closeOut.wanted != 0);
}

// The functions named store... store an input, and tell whether that was a change.

template <class T>
bool store(T& field, T value) {
  return std::exchange(field, value) != value;
}

bool storeValue(double& constant, nq_spline*& storedLaw, double value, const nq_spline* law) {
  // The law is replaced first, whatever the constant does. While a law is given, a new constant is
  // stored but is no change: a width going from 2 to 3 under the same law alters nothing.
  const bool changed = replaceLaw(storedLaw, law) || (!law && differs(constant, value));
  constant = value;
  return changed;
}

bool storePrimary(zs_msf_panelGap_data* gap, const GapRequest& in, const Primary& primary) {
  bool changed = store(gap->primary, in.primary);
  // Joined with |= and not ||, which would skip storing the remaining fields once one has changed.
  changed |= store(gap->primary_end, primary.end);
  changed |= differs(std::exchange(gap->primary_u0, primary.range.t0), primary.range.t0);
  changed |= differs(std::exchange(gap->primary_u1, primary.range.t1), primary.range.t1);
  return changed;
}

bool storeAngle(zs_msf_panelGap_data* gap, const GapRequest& in) {
  const bool pulled = in.angle_mode == kToPartingLine;
  bool changed = store(gap->angle_mode, in.angle_mode);
  changed |= storeValue(gap->angle, gap->angle_law, in.angle, in.angle_law);
  // The pull direction matters only for a parting line. In the other modes an empty one is stored
  // when something else changes, so an old direction does not linger.
  changed |= pulled && !zs_msf_pull_q_same(in.pull, {gap->pull, gap->pull_law});
  if (changed) storePull(pulled ? in.pull : Pull{}, gap->pull, gap->pull_law);
  return changed;
}

bool storeCloseOutShape(zs_msf_panelGap_data* gap, const CloseOut& in) {
  // Stored before the return, whose || could otherwise skip it. A new length counts only while a
  // close-out is wanted.
  const bool resized = storeValue(gap->closeOut_len, gap->closeOut_law, in.length, in.law);
  return store(gap->closeOut, in.wanted) || (in.wanted && resized);
}

}  // namespace

int setGapRequest(zs_msf_header* header, const GapRequest& in, bool rebuild, bool u_reversed) {
  // All refusals come before the first write, so a rejected request leaves the header as it was.
  if (in.mode == kWrap && in.angle_mode == kAgainstPrimary) return kBadAngle;
  const auto primary = examine(header, in);
  if (!primary) return kBadPrimary;
  if (in.angle_mode == kToPartingLine && !isDraftAngle(in.angle, in.angle_law)) return kBadAngle;
  if (in.angle_mode == kToPartingLine && !isUsable(in.pull)) return kNoPull;

  if (!header->panelGap_data) header->panelGap_data = new zs_msf_panelGap_data;
  zs_msf_panelGap_data* gap = header->panelGap_data;
  // storePrimary has to stand first: behind a true rebuild it would not run, and the old primary
  // would stay.
  bool newSections = storePrimary(gap, in, *primary) || rebuild || !header->xsections;
  newSections |= store(gap->mode, in.mode);
  newSections |= store(gap->coarse, in.coarse);
  newSections |= store(gap->u_reversed, int(u_reversed));
  newSections |= store(gap->closeOut_kind, closeOutKind(in));
  newSections |= storeAngle(gap, in);
  const bool newWidth = storeValue(gap->width, gap->width_law, in.width, in.width_law);
  bool newCloseOut = storeCloseOutShape(gap, in.closeOut);
  // Only across a gap do the width and the close-out's shape bear on the sections. This must come
  // before the next two lines, since a new degree or span limit calls for a new wall but not for
  // new sections.
  newSections |= in.mode == kAcrossGap && (newWidth || newCloseOut);
  newCloseOut |= store(gap->closeOut_u_degree, in.closeOut.u_degree);
  newCloseOut |= store(gap->closeOut_u_max, in.closeOut.u_max);

  // The wall starts from the edges of the fitted surfaces, so it can't outlive a change of the
  // sections.
  if (newSections || newCloseOut) nq_delete(&gap->closeOut_srf);
  if (newSections) {
    dropSections(header);
    zs_msf_panelGap_partingLineFun_dbl(header);
    // New sections start with the primary's whole range as valid.
    gap->valid_u0 = gap->primary_u0;
    gap->valid_u1 = gap->primary_u1;
  }
  return 0;
}

}  // namespace msf

int zs_msf_update_panelGap_data(zs_msf_header* header, zs_msf_header* primary, int rebuild,
                                int mode, int u_reversed, int coarse, double width,
                                const nq_spline* width_law, int angle_mode, double angle,
                                const nq_spline* angle_law, const double* pull,
                                const nq_spline* pull_law, int closeOut, double closeOut_len,
                                const nq_spline* closeOut_law, int closeOut_u_degree,
                                int closeOut_u_max) {
  // The braces fill the fields by position, so this order must follow GapRequest, Pull and
  // CloseOut. Two swapped numbers of the same type would still compile.
  return msf::setGapRequest(
      header,
      {primary,
       mode,
       coarse,
       width,
       width_law,
       angle_mode,
       angle,
       angle_law,
       {pull, pull_law},
       {closeOut, closeOut_len, closeOut_law, closeOut_u_degree, closeOut_u_max}},
      rebuild, u_reversed);
}
