/*
 * Two constant tables answer what a section type is: its degree, how it meets each side, and which
 * of the header's inputs shape it. Where both groups are possible, the free-form table is asked
 * first and the rolling table second; no number stands in both, so a type has one meaning. A type
 * in neither table gives a null row, which each query turns into its own neutral answer. The
 * functions only read the header and keep no state, so they may be called in any order.
 */
#include "modeldefn/fillet/records/SectionKinds.h"

#include <algorithm>

#include "modeldefn/fillet/Values.h"

using namespace msf;

namespace {

// c0 and c1 are the continuities at side 0 and side 1. A side with continuity c fixes c + 1
// control points, so the degree is c0 + c1 + 1: type 19 has 2 + 3 = 5 points and degree 4. Types
// 14 and 16 are one degree higher than that.
struct Freeform {
  int type, c0, c1, degree;
};
// The second forms, 14 and 16, come behind those they replace.
constexpr Freeform kFreeforms[] = {
    {11, 0, 0, 1}, {12, 0, 1, 2}, {13, 1, 0, 2}, {14, 0, 1, 3}, {15, 0, 2, 3}, {16, 1, 0, 3},
    {17, 1, 1, 3}, {18, 2, 0, 3}, {19, 1, 2, 4}, {20, 2, 1, 4}, {21, 2, 2, 5}, {30, 3, 0, 4},
    {31, 0, 3, 4}, {32, 3, 1, 5}, {33, 1, 3, 5}, {34, 3, 2, 6}, {35, 2, 3, 6}, {36, 3, 3, 7}};

const Freeform* freeform(int type) {
  // This early exit relies on the first row having the lowest type. Rolling types 24 to 27 pass it
  // and end at the null below.
  if (type < kFreeforms[0].type) return nullptr;
  for (const Freeform& row : kFreeforms)
    if (row.type == type) return &row;
  return nullptr;
}

bool hasContinuity(int side, int type, int c) {
  // Naming one side switches off the test of the other. With side 2 both tests stay on, so type 19
  // (1, 2) then fails for every c.
  const Freeform* row = freeform(type);
  return row && (side == 1 || row->c0 == c) && (side == 0 || row->c1 == c);
}

// What besides the contacts decides about a section's curve.
enum Shape {
  // neither centralK nor the mode matters
  kFixed,
  kByValue,   // centralK[0]
  kByCorner,  // both values of centralK
  kByMode     // `xsect_mode` and, where that is set, centralK[0]
};

struct Rolling {
  int type, degree;  // where a mode may raise it, the lowest
  bool curved[2];    // which ends have their side's curvature
  Shape shape;
  int sectionsPerArc;
};
constexpr Rolling kRolling[] = {{kCubicArc, 3, {false, false}, kFixed, 1},
                                {kFlattenedArc, 3, {false, false}, kByValue, 2},
                                {kG2OnBothSides, 5, {true, true}, kByMode, 4},
                                {kCorner, 7, {false, false}, kByCorner, 1},
                                {kG2OnSide0, 5, {true, false}, kByMode, 1},
                                {kG2OnSide1, 5, {false, true}, kByMode, 1},
                                {kCornerG2OnSide0, 7, {true, false}, kByCorner, 1},
                                {kCornerG2OnSide1, 7, {false, true}, kByCorner, 1},
                                {kQuarticArc, 4, {false, false}, kFixed, 1},
                                {kQuinticArc, 5, {false, false}, kByMode, 1},
                                {kSexticArc, 6, {false, false}, kByMode, 1},
                                {kSepticArc, 7, {false, false}, kByMode, 1}};

const Rolling* rolling(int type) {
  const Rolling* row = std::ranges::find(kRolling, type, &Rolling::type);
  return row == std::end(kRolling) ? nullptr : row;
}

template <class... T>
bool among(int value, T... values) {
  return ((value == values) || ...);
}

// The mode counts only for shapes by mode with a curved end: kG2OnSide0 has degree 5 unshaped, 6
// with kShapedSextic and 7 with kShapedG3. A kSexticArc stays at 6 in any mode, and corner types
// stay at 7.
int rollingDegree(int type, int mode) {
  const Rolling* row = rolling(type);
  if (!row) return -1;
  if (row->shape != kByMode || !(row->curved[0] || row->curved[1])) return row->degree;
  return among(mode, kShapedSeptic, kShapedG3, kG3Ends) ? 7 : mode == kShapedSextic ? 6 : 5;
}

}  // namespace

bool msf::hasCorner(int type) {
  const Rolling* row = rolling(type);
  return row && row->shape == kByCorner;
}

int msf::sectionsPerArc(int type) {
  const Rolling* row = rolling(type);
  return row ? row->sectionsPerArc : 1;
}

// A septic arc only has a mode; it is the same with any.
bool msf::isShapedByMode(int type) {
  const Rolling* row = rolling(type);
  return row && row->shape == kByMode && type != kSepticArc;
}

int zs_msf_is_chordType_chordal(int chordType) {
  return among(chordType, kChord, kChordFromApex)     ? 1
         : among(chordType, kSetbackByArcs, kSetback) ? 2
                                                      : 0;
}

int zs_msf_get_freeform_xsectType(int c0, int c1, int alt) {
  int type = 0;
  for (const Freeform& row : kFreeforms)
    if (row.c0 == c0 && row.c1 == c1 && (type == 0 || alt)) type = row.type;
  return type;
}

int zs_msf_get_freeform_xsectType_deg(int type) {
  const Freeform* row = freeform(type);
  return row ? row->degree : -1;
}

int zs_msf_q_freeform_xsectType(int type) { return freeform(type) != nullptr; }
int zs_msf_q_G0_freeform_xsectType_side(int side, int type) { return hasContinuity(side, type, 0); }
int zs_msf_q_G1_freeform_xsectType_side(int side, int type) { return hasContinuity(side, type, 1); }
int zs_msf_q_G2_freeform_xsectType_side(int side, int type) { return hasContinuity(side, type, 2); }
int zs_msf_q_G3_freeform_xsectType_side(int side, int type) { return hasContinuity(side, type, 3); }

int zs_msf_q_freeform_shoulder_mode(int type, int mode) {
  const Freeform* row = freeform(type);
  // Both sides must be at least G1: type 17 qualifies, type 15 (0, 2) does not.
  return mode == kShoulderMode && row && row->c0 > 0 && row->c1 > 0;
}

int zs_msf_q_G2_on_side_from_xsectType(int side, int type) {
  // hasContinuity compares exactly, so G3, which includes the curvature, needs its own test.
  if (freeform(type)) return hasContinuity(side, type, 2) || hasContinuity(side, type, 3);
  const Rolling* row = rolling(type);
  return row && (side == 1 || row->curved[0]) && (side == 0 || row->curved[1]);
}

int zs_msf_deg_from_xsectType(const zs_msf_header* header) {
  switch (header->fillet_kind) {
    case kTube:
      // A tube of degree 3 with 2 spans has 5 control points, which gives 4: this is not the
      // polynomial degree once there are several spans.
      return header->tube_data ? header->tube_data->tube_n0 + header->tube_data->tube_n1 - 1 : -1;
    case kRailWall:
      return 1;
    case kProfile: {
      const nq_spline* s = header->profile_data ? header->profile_data->firstPrepared() : nullptr;
      return s ? s->deg + s->n - 1 : -1;
    }
  }
  const Freeform* row = freeform(header->xsectType);
  return row ? row->degree : rollingDegree(header->xsectType, header->xsect_mode);
}

int zs_msf_xsectType_centralK_compat(int type, int oldType, const double* centralK,
                                     const double* oldCentralK, int mode, int oldMode, int modeOpt,
                                     int oldModeOpt) {
  if (type != oldType) return 0;
  // A value that is not a number never counts as the same, which makes the sections be built anew.
  const auto same = [&](int i) { return !differs(centralK[i], oldCentralK[i]); };
  if (const Freeform* row = freeform(type))
    return row->degree < 3 || (same(0) && same(1) && mode == oldMode);
  const Rolling* row = rolling(type);
  if (!row) return 0;
  switch (row->shape) {
    case kFixed:
      return 1;
    case kByValue:
      return same(0);
    case kByCorner:
      return same(0) && same(1);
    case kByMode:
      break;
  }
  if (mode != oldMode) return 0;
  // Modes outside this range ignore the option: going from kByRadius to kBalanced with equal
  // centralK[0] gives 0 for kShapedSextic but 1 for kG3Ends. Unshaped sections ignore centralK as
  // well.
  const bool usesOption = mode >= kShapedQuintic && mode <= kShapedG3;
  return mode == kUnshaped || (same(0) && (!usesOption || modeOpt == oldModeOpt));
}

int zs_msf_q_ff_freeRail(const zs_msf_header* header) {
  return header->rail_mode == kFreeRails && header->fillet_kind == kPlain && header->freeRail &&
         header->freeRail->count0 > 0;
}

// Unlike the free-form test, this one needs no piece on side 0, so a caller must still expect an
// empty rail.
int zs_msf_q_profile_freeRail(const zs_msf_header* header) {
  return header->rail_mode == kFreeRails && header->fillet_kind == kProfile && header->freeRail;
}

int zs_msf_q_ff_or_profile(const zs_msf_header* header) {
  return zs_msf_q_ff_freeRail(header) || zs_msf_q_profile_freeRail(header);
}
