#pragma once

#include "modeldefn/fillet/records/Records.h"

// What the numbers `chordType`, `xsectType` and `xsect_mode` of a header mean.

namespace msf {

// Values of `chordType`: what the size of a rolling fillet measures. The apex is where the sides'
// tangents at the contacts meet.
enum : int {
  kBallRadius = 0,
  kChord = 1,          // between contacts that are equally far from the rail
  kSetbackByArcs = 2,  // of the contacts from where the sides meet, see SetbackSolve.h
  kSymmetricRail = 3,  // none: the ball touches side 0 on a given rail, see SymmetricSection.h
  kChordFromApex = 4,  // between contacts that are equally far from the apex
  kSetback = 5         // of the contacts from the apex
};

// Values of `xsectType`. Here are those of rolling fillets, which are tangent to both sides; a new
// one needs a row in kRolling in SectionKinds.cpp. Others, 11 to 21 and 30 to 36, are free-form:
// zs_msf_get_freeform_xsectType finds one by its continuities.
enum : int {
  kCubicArc = 0,
  kFlattenedArc = 1,   // by centralK[0]; a cubic
  kG2OnBothSides = 2,  // with the sides' curvature at its ends
  kCorner = 3,         // drawn towards a corner, see CornerSections.h
  kG2OnSide0 = 4,
  kG2OnSide1 = 5,
  kCornerG2OnSide0 = 6,
  kCornerG2OnSide1 = 7,
  kQuarticArc = 24,
  kQuinticArc = 25,
  kSexticArc = 26,
  kSepticArc = 27
};
constexpr int arcOfDegree(int degree) { return degree == 3 ? kCubicArc : kQuarticArc + degree - 4; }
constexpr bool isFittedArc(int type) { return type >= kQuarticArc && type <= kSexticArc; }
bool hasCorner(int type);
// How many sections a trimmed tube needs for each one of its own arc: more than one where they
// change faster along the rail.
int sectionsPerArc(int type);

// Values of `xsect_mode`. Except for the last they shape the middle of quintic and sextic arcs, and
// of G2 sections without a corner, whose degree they choose.
enum : int {
  kUnshaped = 0,
  kShapedQuintic = 1,
  kShapedSextic = 2,
  kShapedSeptic = 3,
  kShapedG3 = 4,     // a septic that follows its G2 sides to third order
  kG3Ends = 5,       // that alone
  kShoulderMode = 6  // of free-form sections
};

bool isShapedByMode(int type);

// Values of `xsect_mode_opt`: what centralK[0] is for the shaped ones. It is the radius in their
// middle, as a share of something, or the length of the inner legs.
enum : int {
  kByApexDistance = 0,  // a share of the distance from the contacts to the sharp edge
  kBalanced = 1,        // a length; the sharpest place is moved to the middle
  kByRadius = 2,        // a share of the fillet's radius
  kUnbalanced = 3       // a length
};

}  // namespace msf

int zs_msf_is_chordType_chordal(int chordType);  // 1 for the chords, 2 for the setbacks, else 0

// The type with the continuities c0 and c1 (0 to 3), else 0. `alt` gives a section that is G0 on
// one side and G1 on the other the degree 3.
int zs_msf_get_freeform_xsectType(int c0, int c1, int alt);
int zs_msf_get_freeform_xsectType_deg(int type);  // -1: not free-form
int zs_msf_q_freeform_xsectType(int type);
// 1 for exactly that continuity; sides other than 0 and 1 ask for both.
int zs_msf_q_G0_freeform_xsectType_side(int side, int type);
int zs_msf_q_G1_freeform_xsectType_side(int side, int type);
int zs_msf_q_G2_freeform_xsectType_side(int side, int type);
int zs_msf_q_G3_freeform_xsectType_side(int side, int type);
int zs_msf_q_freeform_shoulder_mode(int type, int mode);
// 1 when a section of any type has at least the side's curvature.
int zs_msf_q_G2_on_side_from_xsectType(int side, int type);
// One less than the control points of the header's sections; -1 when it does not say.
int zs_msf_deg_from_xsectType(const zs_msf_header* header);

// 1 when sections made with the old values are right for the new ones; 0 for an unknown type.
int zs_msf_xsectType_centralK_compat(int type, int oldType, const double* centralK,
                                     const double* oldCentralK, int mode, int oldMode, int modeOpt,
                                     int oldModeOpt);

// 1 for a free-form fillet that has a rail on side 0, for a profile fillet with rails, for either.
int zs_msf_q_ff_freeRail(const zs_msf_header* header);
int zs_msf_q_profile_freeRail(const zs_msf_header* header);
int zs_msf_q_ff_or_profile(const zs_msf_header* header);

namespace msf {

// Tubes and walls, of which only side 0 lies on a surface.
inline bool singleSided(const zs_msf_header* header) {
  return header->fillet_kind == kTube || header->fillet_kind == kRailWall;
}

// Whether the fillet follows a single rail, as single-sided ones and some others do. Such have
// mitres at its corners.
inline bool followsOneRail(const zs_msf_header* header) {
  return singleSided(header) || header->fillet_kind == kPanelGap ||
         (header->fillet_kind == kProfile && !header->multiSrf[1]);
}

}  // namespace msf
