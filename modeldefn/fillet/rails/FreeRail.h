#pragma once

#include "modeldefn/fillet/records/Records.h"

// Building and questioning the free rails, the curves along which a fillet meets its sides. The
// questions expect the pieces to lie end to end (FreeRailSync.h).

// Appends a piece to a header that has a free-rail record, and takes the curve over. It is turned
// to run on from the piece before; the second piece may turn the first instead. With crv_opt 1 it
// gets its arc length as parameter.
void zs_msf_add_freeRail_piece(zs_msf_header* header, int side, int crv_opt,
                               zs_msf_multiSrf_srf* srf_entry, nq_curve* uv_crv);

// Gives a curve a parameter from 0 to its length that is near the arc length, by halving its
// splines, at most six times, until their pace is even within tol. With a surface or face the
// curve lies in its (u, v), and lengths count in space.
void zs_msf_pcrv_arclen_3d(nq_curve* crv, const nq_ob* srf, double tol);

// The rail's nearest foot of a perpendicular from P or, with `dir`, its nearest point in the plane
// through P across dir. 1 with its parameter and distance, else 0 and the distance 0.
int zs_msf_freeRail_close_pt(const zs_msf_header* header, int side, const double* P,
                             const double* dir, double* t, double* dist);
// Like zs_msf_freeRail_close_pt on one piece, whose nearest point must be the foot. On failure t is
// 0 and dist -1.
int zs_msf_freeRail_piece_close_pt(const zs_msf_header* header, const zs_msf_freeRail_piece* piece,
                                   const double* P, const double* dir, double* t, double* dist);

int zs_msf_freeRail_q_closed(const zs_msf_header* header, int side);
// 1 when all pieces follow iso-lines whose directions agree at the joints within 0.1 degree.
int zs_msf_freeRail_collinear(const zs_msf_header* header, int side);

namespace msf {

// The box of a curve whose points may have been changed; null when it has none.
const nq_mmbox* renewBox(nq_curve* crv);

}  // namespace msf
