#include "modeldefn/fillet/records/SectionKinds.h"

#include "modeldefn/fillet/records/Vectors.h"

using namespace msf;

namespace {

struct Freeform {
  int type, c0, c1, degree;
};
// The second forms, 14 and 16, come behind those they replace.
constexpr Freeform kFreeforms[] = {
    {11, 0, 0, 1}, {12, 0, 1, 2}, {13, 1, 0, 2}, {14, 0, 1, 3}, {15, 0, 2, 3}, {16, 1, 0, 3},
    {17, 1, 1, 3}, {18, 2, 0, 3}, {19, 1, 2, 4}, {20, 2, 1, 4}, {21, 2, 2, 5}, {30, 3, 0, 4},
    {31, 0, 3, 4}, {32, 3, 1, 5}, {33, 1, 3, 5}, {34, 3, 2, 6}, {35, 2, 3, 6}, {36, 3, 3, 7}};

const Freeform* freeform(int type) {
  if (type < kFreeforms[0].type) return nullptr;
  for (const Freeform& row : kFreeforms)
    if (row.type == type) return &row;
  return nullptr;
}

bool hasContinuity(int side, int type, int c) {
  const Freeform* row = freeform(type);
  return row && (side == 1 || row->c0 == c) && (side == 0 || row->c1 == c);
}

template <class... T>
bool among(int type, T... types) {
  return ((type == types) || ...);
}

int rollingDegree(int type, int mode) {
  if (among(type, kCubicArc, kFlattenedArc)) return 3;
  if (among(type, kG2OnBothSides, kG2OnSide0, kG2OnSide1))
    return among(mode, kShapedSeptic, kShapedG3, kG3Ends) ? 7 : mode == kShapedSextic ? 6 : 5;
  if (isFittedArc(type)) return type - kQuarticArc + 4;
  return hasCorner(type) || type == kSepticArc ? 7 : -1;
}

}  // namespace

int zs_msf_is_chordType_chordal(int chordType) {
  return among(chordType, 1, 4) ? 1 : among(chordType, 2, 5) ? 2 : 0;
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
  return mode == kShoulderMode && row && row->c0 > 0 && row->c1 > 0;
}

int zs_msf_q_G2_on_side_from_xsectType(int side, int type) {
  if (freeform(type)) return hasContinuity(side, type, 2) || hasContinuity(side, type, 3);
  return type == kG2OnBothSides || (side == 0 && among(type, kG2OnSide0, kCornerG2OnSide0)) ||
         (side == 1 && among(type, kG2OnSide1, kCornerG2OnSide1));
}

int zs_msf_deg_from_xsectType(const zs_msf_header* header) {
  switch (header->fillet_kind) {
    case kTube:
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
  const auto same = [&](int i) { return !differs(centralK[i], oldCentralK[i]); };
  if (type == kFlattenedArc) return same(0);
  if (hasCorner(type)) return same(0) && same(1);
  if (zs_msf_get_freeform_xsectType_deg(type) >= 3) return same(0) && same(1) && mode == oldMode;
  if (!isShapedByMode(type) && type != kSepticArc) return 1;
  if (mode != oldMode) return 0;
  const bool usesOption = mode >= kShapedQuintic && mode <= kShapedG3;
  return mode == kUnshaped || (same(0) && (!usesOption || modeOpt == oldModeOpt));
}

int zs_msf_q_ff_freeRail(const zs_msf_header* header) {
  return header->rail_mode == kFreeRails && header->fillet_kind == kPlain && header->freeRail &&
         header->freeRail->count0 > 0;
}

int zs_msf_q_profile_freeRail(const zs_msf_header* header) {
  return header->rail_mode == kFreeRails && header->fillet_kind == kProfile && header->freeRail;
}

int zs_msf_q_ff_or_profile(const zs_msf_header* header) {
  return zs_msf_q_ff_freeRail(header) || zs_msf_q_profile_freeRail(header);
}
