#pragma once

#include "modeldefn/fillet/sections/G2Sections.h"

// The middle of a G2 section, for the types with an `xsect_mode` in force (SectionKinds.h).

namespace msf {

// The section has its end curvatures, which stay. Where it cannot be shaped, it stays as it is.
void zs_msf_xse_shape_by_mode(const zs_msf_header* header, int selection, zs_msf_xsection* x,
                              const SectionFrame& frame);

}  // namespace msf
