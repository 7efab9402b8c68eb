#pragma once

#include "modeldefn/fillet/records/Records.h"

// The walls that go on from the edges of a panel gap, and the floor between them.

// The floor: a new ruled surface from the lower edge of a's close-out (v = 0) to b's. At its start
// and end, mode 0 cuts the longer edge back and 2 extends the shorter. With `refine` 1 it is fitted
// anew with that degree (2 to 10) and span limit (1 to 200), and misses the edges by dev0 and dev1.
// 0, or -1 and null.
int zs_msf_panelGap_closeOut_srf(const zs_msf_header* hdr_a, const zs_msf_header* hdr_b,
                                 int start_mode, int end_mode, int refine, double dist_tol,
                                 int u_degree, int u_max, nq_surface** srf, double* dev0,
                                 double* dev1);

namespace msf {

// Builds `closeOut_srf` of a fitted panel gap that has none, with the same range of u.
bool buildCloseOut(zs_msf_header* header);

}  // namespace msf
