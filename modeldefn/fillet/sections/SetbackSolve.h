#pragma once

#include "modeldefn/fillet/Values.h"
#include "modeldefn/fillet/records/Records.h"

// The contacts of the chord type kSetbackByArcs. Both lie at the distance r from the place where
// the sides meet in the plane across the rail, at most 30 degrees off their tangent planes there.

// Sets the contacts of x with their surfaces and, in `centre`, the plane's normal: 1, else 0.
int zs_msf_xse_calc_setback(const zs_msf_header* header, double r, const double* rail_point,
                            const double* unit_tangent, double tol, zs_msf_xsection* x);

namespace msf {

// Solves as zs_msf_xse_calc_setback does, for x's own size over a hole or notch in the faces: on
// the whole surfaces of the section before it.
bool bridgeSetback(const zs_msf_header* header, const Vector& Q, const Vector& T,
                   const zs_msf_xsection* before, zs_msf_xsection* x);

}  // namespace msf
