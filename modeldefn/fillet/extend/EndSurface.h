#pragma once

#include "modeldefn/fillet/records/Records.h"

// Whether an end of a fitted fillet can be extended, and where its piece (EndPiece.h) goes.

// Extends the start (side 0) or end (1). storeMode 0 merges the piece into the end surface and 1
// keeps it as a surface of its own. 2 merges it too, unless the end surface, simply continued, is
// as good. 1 extended; 0 not, as a closed fillet never is; -1 without surfaces.
int zs_msf_xtd_filSrf(zs_msf_header* header, int side, int storeMode, int xtype, double ext);

// Whether the last surface ends where the first starts (*g0), and with the same normals (*g1).
void zs_msf_q_filSrf_closed_u(const zs_msf_header* header, double tolDist, double tolAng, int* g0,
                              int* g1);

// 1 when a side's free rail runs off its surface, within tol, at its start (0) or end (1).
int zs_msf_q_freeRail_end_free(const zs_msf_header* header, int side, int end, double tol);

namespace msf {

// Rolling fillets, panel gaps, and tubes that cut their surfaces.
bool hasOpenEnds(const zs_msf_header* header);

// How near to its surface's boundary a tube's rail ends if it runs off there, in tolerances.
constexpr double kFreeEndReach = 10;

}  // namespace msf
