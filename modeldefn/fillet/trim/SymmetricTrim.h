#pragma once

#include "modeldefn/fillet/records/Records.h"

// Curves of a fillet from zs_msf_symm_rail. The header is as it was afterwards.

// The part of its rail that a ball can touch, as a new spline over [0, 1]: 0, else -1 and null.
int zs_msf_symmFil_railSpline(zs_msf_header* header, nq_spline** spline);

// Fits trim curves as zs_msf_fit_trim_crvs does, clipped to the faces. Where the fillet follows its
// rail, side 0 gets the rail itself with `addRail`, else nothing.
int zs_msf_fit_trim_crvs_symmFil(zs_msf_header* header, nq_crvl** trims0, nq_crvl** trims1,
                                 int join, int addRail);
