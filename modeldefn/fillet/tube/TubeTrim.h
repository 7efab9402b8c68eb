#pragma once

#include "modeldefn/fillet/records/Records.h"

// Tubes that cut their surfaces instead of touching them.

// 1 and a tolerance for the fit, when the sections allow one coarser than the header's; else 0
// and 0.
int zs_msf_non_tan_tube_fit_tol(const zs_msf_header* header, double* tol);

// Tells on which side of the tube its point (u, t) lies, given its section at u: 0 towards the
// rail's normal x tangent, 1 opposite, -1 when the section does not bend.
int zs_msf_non_tan_tube_pt_LR(const zs_msf_header* header, const double* ut, const nq_ob* section);

// Places in (u, v) that lie inside the tube, a point list for each surface of side 0. 0 and a new
// list, or -1 and null when the header is no such tube.
int zs_msf_tube_trim_pts(const zs_msf_header* header, nq_cpll** lists);
