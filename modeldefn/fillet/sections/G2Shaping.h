#pragma once

#include "modeldefn/fillet/sections/G2Sections.h"

// The middle of a G2 section, for the types with an `xsect_mode` in force. Mode 5 only makes the
// ends G3. Otherwise `xsect_mode_opt` says what centralK[0] is:
//
//   0  the radius in the middle, as a share of the distance from the contacts to the sharp edge
//   1  the length of the inner legs; the sharpest place is moved to the middle
//   2  the radius in the middle, as a share of the fillet's
//   3  the length of the inner legs

namespace msf {

// The section has its end curvatures, which stay. Where it cannot be shaped, it stays as it is.
void zs_msf_xse_shape_by_mode(const zs_msf_header* header, int selection, zs_msf_xsection* x,
                              const SectionFrame& frame);

}  // namespace msf
