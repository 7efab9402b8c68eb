#pragma once

#include "modeldefn/fillet/records/Records.h"

// The cross-section of a panel gap: an arc that leaves the panel tangentially, in the plane of the
// primary's section. Sections that are no arcs turn by 175 degrees at most.

// 1 and the caller's *out, else 0 and null. `entry` confines it to one surface; the sections a and
// b, before and behind u, seed the search. All three may be null.
int zs_msf_xse_calc_u_panelGap(zs_msf_header* header, double u, zs_msf_multiSrf_srf* entry,
                               const zs_msf_xsection* a, const zs_msf_xsection* b,
                               zs_msf_xsection** out);
