#pragma once

#include "modeldefn/fillet/records/Records.h"

// Checking and rearranging the fitted surfaces of a header. Without any, nothing happens.

// 1 when both edges along the sides run on together and neither turns back, else 0.
int zs_msf_check_fillet_rail_dirs(const zs_msf_header* header);

void zs_msf_filSrf_to_bez_spans_u(zs_msf_header* header);  // knots of full multiplicity in u
void zs_msf_rev_filSrf_in_u(zs_msf_header* header);        // over the same range of u

// With `bez_spans`, the fillet becomes one surface for each span in u, and back again; a
// close-out's too.
void zs_msf_filSrf_to_bezSrfsU(zs_msf_header* header);
void zs_msf_filSrf_bezSrfsU_to_srf(zs_msf_header* header);
