#pragma once

#include "modeldefn/fillet/records/Records.h"

// Sections of the ball that touches side 0 on a given rail and grows until it touches side 1. The
// header's centre rail is that rail, with its curves in (u, v) on side 0.

// 1 and the caller's *xse, else 0 and null. With `checkSide` the ball must roll along the rail the
// way that the rail's `kind` says.
int zs_msf_xse_calc_u_symm_rail(zs_msf_header* header, double u, zs_msf_xsection** xse,
                                int checkSide);

// Any section between u0 and u1, from the middle outwards: 0, else -1 and null. With `flipMode`
// the other side of side 1 is tried too; the result is 1, and it stays flipped, when that worked.
int zs_msf_symm_rail_find_starting_xse(zs_msf_header* header, double u0, double u1, int flipMode,
                                       zs_msf_xsection** xse);

void zs_msf_flip_side1_srfs(zs_msf_header* header);
