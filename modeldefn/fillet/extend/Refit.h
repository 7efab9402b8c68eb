#pragma once

#include "modeldefn/fillet/records/Settings.h"

// The stage that extends a fitted fillet and makes the extended surfaces smooth again.

// Extends the header's `extended_ends` but for doneEnds, which has the same codes; see EndPiece.h
// for the types and lengths. Mode 0 refits the end surfaces, and so does 3, which for Bezier spans
// in pieces only touches the outermost span. Modes 1 and 2 are those of zs_msf_xtd_filSrf, without
// a refit. The other arguments are FitOptions; fitDegU -1 keeps the degree. *changed tells that
// fitMaxSpans was too few.
//
// The code of the ends that were extended. -1 without surfaces, after an abort, and when an end is
// done that is not asked for.
int zs_msf_extend_and_refit(zs_msf_header* header, int doneEnds, int mode, int xtype0, int xtype1,
                            double ext0, double ext1, int fitDegU, double tolDist, double tolAng,
                            int fitMode, int fitSubMode, double fitTol, int fitCount,
                            int fitMaxSpans, int* changed);

namespace msf {

constexpr int kRefitEndSpans = 3;  // a mode

struct EndRequest {
  int doneEnds = kNoEnd, mode = 0;
  int types[2] = {};
  double lengths[2] = {};
  double dist_tol = 0, angle_tol = 0;
  FitOptions fit = {};  // its join_mode and bez_spans are not read
};
int extendAndRefit(zs_msf_header* header, const EndRequest& request, int* changed);

}  // namespace msf
