#pragma once

#include "modeldefn/fillet/sections/SectionFrame.h"

// Sections of a fillet that takes its shape from another one, `src_filSrf` of its free rails. They
// copy the neighbour's iso-curves next to their contacts but keep their own tangents. A section
// with another number of points than the neighbour has across stays as it is.

namespace msf {

bool continuesNeighbour(const zs_msf_header* header);

// A cubic: its arms reach as far across as the neighbour's.
void zs_msf_xse_match_filSrf_tangents(const zs_msf_header* header, zs_msf_xsection* x);
// An arc of a higher degree: a blend from one iso-curve to the other.
void zs_msf_xse_blend_filSrf_isos(const zs_msf_header* header, zs_msf_xsection* x);
// A G2 section; see G2Sections.h for `a` and `selection`.
void zs_msf_xse_match_filSrf_G2(const zs_msf_header* header, double a, int selection,
                                zs_msf_xsection* x, const SectionFrame& frame);

}  // namespace msf
