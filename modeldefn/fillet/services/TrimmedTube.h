#pragma once

#include "modeldefn/fillet/records/Records.h"

// New surfaces over the part of a header's tube or fillet between its line v = v_keep and one curve
// in (u, v) for each of its surfaces, as zs_msf_pcrvs_at_angle makes them. Their v starts at
// v_keep. `type`, `shape` and `mode` are `xsectType`, `centralK` and `xsect_mode`; type -1 keeps
// the arc, which must then lie in one span of at most 8 points. `force` asks for Bezier spans. The
// header is as before afterwards.
//
// With a new list: 1 when the curves lie below v_keep, 0 above; 0 and null without surfaces. With
// null: -1 a curve does not cover its surface, or v_keep is not on side 0 as types from 2 on need
// it; -2 more than 175 degrees for types 0 to 2; -3 no section; -4 curves on both sides of v_keep;
// -5 no surface; -10 aborted.
int zs_msf_tube_trim_to_pcrvs(zs_msf_header* header, int force, double v_keep, const nq_crvl* trims,
                              double tol_dist, double tol_ang, int type, const double* shape,
                              int mode, nq_srfl** out);

// Welds the end of A in u to the start of B. 0 when that is smooth within the sine tol_ang, 1 when
// it had to be made so, -2 for a crease of ten times that, which stays. -1, and no change, for
// edges that are further apart than tol_dist.
int zs_msf_tube_join_ends(nq_surface* A, nq_surface* B, double tol_dist, double tol_ang);
