#pragma once

#include "modeldefn/fillet/records/Header.h"

// The cross-section of any kind of fillet at one rail parameter.

// Makes it as the caller's *out: 1, or 2 when it was found from between its neighbours; else 0 and
// null. `only_srf` confines a side to one surface; these and the neighbours may be null. Mode 0
// takes the size from the header, 2 leaves the contacts to zs_msf_xse_Bez_coeffs, any other takes
// r_given. Only between neighbours may a contact lie outside its face.
int zs_msf_xse_calc_u(zs_msf_header* header, zs_msf_multiSrf_srf* only_srf0,
                      zs_msf_multiSrf_srf* only_srf1, double u, int mode, double r_given,
                      const zs_msf_xsection* prev_xse, const zs_msf_xsection* next_xse,
                      zs_msf_xsection** out);

namespace msf {

// The section at u with the header's size, on any surfaces; null when there is none.
OwnedSection sectionAt(zs_msf_header* header, double u, const zs_msf_xsection* before = nullptr,
                       const zs_msf_xsection* behind = nullptr);

}  // namespace msf
