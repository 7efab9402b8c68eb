/*
 * Turns the alignment targets of both rails into the piecewise linear laws that steer the record's
 * sections. For each side the targets are found afresh on the rails as they now lie. The curvature
 * law, where one is wanted, goes through these alone; then the partners from the pairing join them
 * for the angle law. On the way each angle is converted from the rail's frame to that of the
 * sections.
 */
#include "modeldefn/fillet/align/AngleLaws.h"

#include "modeldefn/fillet/rails/FreeRail.h"
#include "modeldefn/fillet/records/SectionKinds.h"
#include "modeldefn/fillet/sections/SectionFrame.h"

namespace msf {
namespace {

bool zs_msf_eAlign_side_needs_G2(const zs_msf_header* source, const AlignCodes& codes, int side) {
  const bool anywhere = std::ranges::count(codes, kCurvedAsEdges) > 0;
  const int type = source->xsectType;
  if (zs_msf_q_G2_on_side_from_xsectType(side, type)) return anywhere;
  if (source->fillet_kind != kProfile)
    return anywhere && (type == kQuinticArc || type == kSexticArc);
  // A profile must itself be curvature continuous on this side, and the code for the whole length
  // has to ask for curvature; the end codes alone do not suffice.
  return source->profile_data && source->profile_data->cont(side) >= 2 &&
         codes[kAlong] == kCurvedAsEdges;
}

// The partners that were found for the other side's targets become targets too.
void zs_msf_eAlign_pairs_to_targets(const zs_msf_header* record, int side, Targets& targets,
                                    const SectionPairs& pairs) {
  // The first and last pair are the ends of the rails, which are targets already.
  for (size_t i = 1; i + 1 < pairs.size(); ++i) {
    Target target = pairs[i][side];
    double distance;
    // The pair's u dates from before side 1 was mapped anew, so u is looked up again from the
    // point.
    if (!zs_msf_freeRail_close_pt(record, side, Triple(target.P), nullptr, &target.u, &distance))
      continue;
    const auto rail = railFrameAt(record, side, target.u);
    const auto before = std::ranges::adjacent_find(
        targets, [&](const Target& a, const Target& b) { return liesWellBetween(target, a, b); });
    if (!rail || before == targets.end()) continue;
    target.angle = angleAtRail(*rail, target.D);
    targets.insert(before + 1, target);
  }
}

// The angle of a direction as the sections count theirs: from an iso-line or else the chord,
// towards the rail's end.
double angleInSectionFrame(const zs_msf_header* record, int side, const Target& target) {
  const auto own = railFrameAt(record, side, target.u),
             other = railFrameAt(record, !side, target.u);
  if (!own || !other) return 0;
  const Vector toOther = other->P - own->P, chord = side ? -toOther : toOther;
  const auto facing = [&](const RailFrame& rail) {
    return cross(chord, rail.dP) * rail.N < 0 ? -rail.N : rail.N;
  };
  Triple iso;
  const Vector zero =
      zs_msf_get_freeRail_iso_xdir(record, side, own->uv, own->piece->srf_entry, iso) == 0
          ? Vector(iso.xyz)
          : slidChord(toOther, facing(*own), facing(*other));
  // Positive leans towards the rail's end: with N = z, zero = x and dP = y, a D halfway between x
  // and y gives 45 degrees, with dP = -y it gives -45.
  const Vector sideways = cross(own->N, zero), D = directionAtRail(*own, target.angle);
  return std::atan2((sideways * own->dP < 0 ? -1 : 1) * (D * sideways), D * zero);
}

}  // namespace

bool zs_msf_eAlign_final_laws(zs_msf_header* record, const zs_msf_header* source,
                              const AlignPlan& plan, const SectionPairs& pairs) {
  zs_msf_freeRail* rails = record->freeRail;
  for (int side : {0, 1}) {
    Targets targets = zs_msf_eAlign_rail_targets(record, source, side, plan);
    if (targets.size() < 2) return false;
    // This comes before the partners are added, since the search gives those no curvature and they
    // would become knots of this law too.
    if (zs_msf_eAlign_side_needs_G2(source, plan.codes, side))
      (side ? rails->align_law1 : rails->align_law0) =
          lawThrough(targets, [](const Target& t) { return t.curvature; }).release();
    zs_msf_eAlign_pairs_to_targets(record, side, targets, pairs);
    (side ? rails->align_crv1 : rails->align_crv0) = lawThrough(targets, [&](const Target& t) {
                                                       return angleInSectionFrame(record, side, t);
                                                     }).release();
  }
  return true;
}

}  // namespace msf
