#pragma once

#include "nq/nq_records.h"

// Questions about the surfaces of a finished fillet.

// Their edges along a side, one curve each, as a new list; null without surfaces.
nq_crvl* zs_msf_get_filSrf_rail(int side, const nq_srfl* filSrf);
// The surface and place on a side's edges, given as lists from zs_msf_get_filSrf_rail, that is
// nearest to P; *srf is null when there is none. Returns 0.
int zs_msf_clspt_to_filSrf_rail(int side, const nq_crvl* rails0, const nq_crvl* rails1,
                                const nq_srfl* filSrf, const double* P, double* uv,
                                nq_surface** srf);
int zs_msf_get_max_filSrf_nu_count(const nq_srfl* filSrf);  // the most spans in u; 0 without any
