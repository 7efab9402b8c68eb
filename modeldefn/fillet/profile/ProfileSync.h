#pragma once

#include "modeldefn/fillet/records/Records.h"

// Preparing the profiles of a header whose rails have all their pieces. The profiles, which run
// from side 0 to side 1, are sorted along the rail and made Beziers of one degree; both ends of
// each get the same parameter. Closed rails start at the first profile, which also ends them.
//
// 0, or -1 when a profile has no foot on a rail, or two cross or start together.

int zs_msf_freeRail_sync_to_profiles(zs_msf_header* header);
int zs_msf_freeRail_sync_to_profiles_1rail(zs_msf_header* header);

// A new Bezier like the template that follows the polynomial spline in space, with its ends and
// their directions; null on failure.
nq_spline* zs_msf_bs_refit_to_Bez(const nq_spline* bs, const nq_spline* bezier);
