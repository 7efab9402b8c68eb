#pragma once

#include "modeldefn/fillet/records/Records.h"

// What the numbers `chordType` and `xsectType` of a header mean.
//
// Chord types: 0 radius, 1 and 4 chord length, 2 and 5 the same with a rail that may follow the
// sides' common edge, 3 symmetric rail. Section types: 0 to 7 and 24 to 27 are the arcs and blends
// of rolling fillets; 11 to 21 and 30 to 36 are free-form and name a continuity for each side.

int zs_msf_is_chordType_chordal(int chordType);  // 1 for types 1 and 4, 2 for 2 and 5, else 0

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

// 1 when sections made with the old values are right for the new ones.
int zs_msf_xsectType_centralK_compat(int type, int oldType, const double* centralK,
                                     const double* oldCentralK, int mode, int oldMode, int modeOpt,
                                     int oldModeOpt);

// 1 for a free-form fillet that has a rail on side 0, for a profile fillet with rails, for either.
int zs_msf_q_ff_freeRail(const zs_msf_header* header);
int zs_msf_q_profile_freeRail(const zs_msf_header* header);
int zs_msf_q_ff_or_profile(const zs_msf_header* header);

namespace msf {

constexpr int kSymmetricRail = 3;  // a `chordType`
constexpr int kShoulderMode = 6;   // an `xsect_mode` of free-form sections

// Tubes and walls, of which only side 0 lies on a surface.
inline bool singleSided(const zs_msf_header* header) {
  return header->fillet_kind == kTube || header->fillet_kind == kRailWall;
}

// They and others that follow a single rail, and have mitres at its corners.
inline bool followsOneRail(const zs_msf_header* header) {
  return singleSided(header) || header->fillet_kind == kPanelGap ||
         (header->fillet_kind == kProfile && !header->multiSrf[1]);
}

}  // namespace msf
