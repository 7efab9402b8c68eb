#pragma once

#include "modeldefn/fillet/records/Records.h"

// 0 unless the fillet's rail ends where it starts, in the same direction. Then 1 when the radius
// differs at the two ends, 2 when only its slope does, else 3. Two free rails must both be closed.
int zs_msf_q_closed(const zs_msf_header* header);
