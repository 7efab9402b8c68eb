#pragma once

#include "modeldefn/fillet/records/Records.h"
#include "modeldefn/fillet/wall/Pull.h"

// What a panel gap is asked to be, and what a change of that undoes.

// Stores the request; see msf::GapRequest. 0; else no change and 1 for a bad angle, 2 without a
// pull direction, 3 for a primary that is unfit.
int zs_msf_update_panelGap_data(zs_msf_header* header, zs_msf_header* primary, int rebuild,
                                int mode, int u_reversed, int coarse, double width,
                                const nq_spline* width_law, int angle_mode, double angle,
                                const nq_spline* angle_law, const double* pull,
                                const nq_spline* pull_law, int closeOut, double closeOut_len,
                                const nq_spline* closeOut_law, int closeOut_u_degree,
                                int closeOut_u_max);

namespace msf {

// Values of `mode`.
enum : int {
  kWrap = 1,      // the sections start as the primary's do, on its panel
  kAcrossGap = 2  // they lie on the other panel, `width` away from the primary's
};
// Values of `angle_mode`: how far the sections turn.
enum : int {
  kByAngle = 0,
  kToPartingLine = 1,  // until the surface stands at the angle to the pull direction
  kAgainstPrimary = 2  // across a gap: until they face the primary's end, turned on by the angle
};
// Values of `primary_end`.
enum : int { kStartOfFillet = 1, kStartOfTube = 2, kEndOfTube = 3 };

// A straight wall that goes on from the far edge.
struct CloseOut {
  int wanted = 0;
  double length = 0;
  const nq_spline* law = nullptr;
  int u_degree = 3, u_max = 100;
};

// Laws run along the whole primary and are copied; angles are in degrees.
struct GapRequest {
  // Borrowed, and to stay as it is: a fillet with one ball radius or a tube that touches with
  // one end, both with sections, or a panel gap. Across a gap it cannot be a plain fillet.
  zs_msf_header* primary = nullptr;
  int mode = kWrap;
  int coarse = 0;  // 1: a quick look, without close-out
  double width = 0;
  const nq_spline* width_law = nullptr;
  int angle_mode = kByAngle;
  double angle = 0;
  const nq_spline* angle_law = nullptr;
  Pull pull = {};
  CloseOut closeOut = {};
};
int setGapRequest(zs_msf_header* header, const GapRequest& request, bool rebuild, bool u_reversed);

}  // namespace msf
