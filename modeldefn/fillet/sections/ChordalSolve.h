#pragma once

#include "modeldefn/fillet/records/Records.h"

// The contacts of a fillet whose size c is measured between them, in the plane across the rail.
// Chord type 1: they are c apart and equally far from the rail. 4: c apart and equally far from
// the apex, where their tangents meet. 5: c from the apex.

// Searches the contacts from the (u, v) in x; sets these, the contacts and, in `centre`, the
// plane's normal. The number of steps, 0 when there are no such contacts, -1 without a tangent.
// Signs as in ContactSolve.h.
int zs_msf_srf_srf_chordal_pl(int chordType, double c, const double* rail_point,
                              const double* rail_tangent, const nq_surface* srf0, int o0,
                              const nq_surface* srf1, int o1, zs_msf_xsection* x);

// The size of the section x or, when that is null, of the contacts p with the tangents d: the
// chord, or the distance from side 0 to the apex. 0 when there is none.
double zs_msf_get_chordal_tanLen(int chordType, const double* p0, const double* p1,
                                 const double* d0, const double* d1, const zs_msf_xsection* x);
