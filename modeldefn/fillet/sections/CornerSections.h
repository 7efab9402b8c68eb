#pragma once

#include "modeldefn/fillet/sections/SectionFrame.h"

// Sections of degree 7 whose middle is drawn towards a corner on one of the end tangents.
// centralK[0] is the radius there as a share of the arc's, centralK[1] the corner's place from side
// 0 to side 1, though it stays just clear of the contacts.

namespace msf {

struct Corner {
  Vector point;
  int index;  // the control points index - 1 to index + 2 go round it
};

// The corner of a section, from its base cubic; nothing for the other types.
std::optional<Corner> cornerOf(const zs_msf_header* header, const zs_msf_xsection* cubic);

// Pulls a section of degree 7 into its corner. Its end conditions stay.
void pullIntoCorner(const zs_msf_header* header, zs_msf_xsection* x, const SectionFrame& frame,
                    const Corner& corner);

}  // namespace msf
