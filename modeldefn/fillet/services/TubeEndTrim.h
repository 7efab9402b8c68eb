#pragma once

#include "modeldefn/fillet/records/Records.h"

// Cuts a tube that is not tangent off where its rail runs off its surface: along a wall that stands
// on the boundary there. For each end, the status:
//
//    1  the header's end surface has been extended, and the new curve in its (u, v) is the cut
//    0  the tube ends on the cut as it is     -2  the rail ends inside its surface
//   -1  no such tube with surfaces            -3  no cut was found      -10  aborted
//
// Unless it is 1, the curve is null and that end as it was.
void zs_msf_non_tan_tube_end_trim(zs_msf_header* header, nq_curve** start_curve,
                                  nq_curve** end_curve, int* start_status, int* end_status);
