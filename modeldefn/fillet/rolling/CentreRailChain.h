#pragma once

#include "modeldefn/fillet/records/Records.h"

// One centre rail from the loose pieces that the pairs of surfaces gave.

// Frees tiny pieces that lie on long ones; the number freed.
int zs_msf_cenRail_drop_duplicates(zs_msf_header* header);
int zs_msf_crv_lies_on_crv(const zs_msf_header* header, const nq_curve* a, const nq_curve* b);

// Orders the pieces, lays their parameters end to end and mends the joints. The number of pieces;
// 0, and the rail is freed, unless they make one chain without a kink above 7.2 degrees.
int zs_msf_cenRail_chain(zs_msf_header* header);
// Lets the piece end level with the start of the next, and in its direction.
void zs_msf_cenRail_fix_joint(const zs_msf_header* header, zs_msf_cenRail_piece* piece);

// Makes the pieces' curves in space parts of one smooth spline, or leaves them all as they are.
void zs_msf_cenRail_reNURB(zs_msf_cenRail* rail, double dist_tol, double angle_tol);

double zs_msf_cenRail_len(const zs_msf_cenRail* rail);  // roughly

namespace msf {

// Shifts the pieces' parameters to follow each other from `start`, and sets the rail's domain.
void layEndToEnd(zs_msf_cenRail* rail, double start);

}  // namespace msf
