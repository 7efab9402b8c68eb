#pragma once

#include "modeldefn/fillet/records/Records.h"

// The stage that places cross-sections along the rail, as far as there are any and close enough
// for straight lines between them to follow the fillet.

// The two end sections and those between them, to a tenth of the header's tolerance; see
// zs_msf_xse_densify. 0 also when the header had sections. 2 when an end has none or the clip
// range is empty; the caller frees what was made.
int zs_msf_construct_all_xses(zs_msf_header* header, int n_init, int max_depth);

// Adds the outermost section at the start (0) or end (1): 1, or 0 when there is none.
int zs_msf_xse_add_end_xsect(zs_msf_header* header, zs_msf_multiSrf_srf* only_srf0,
                             zs_msf_multiSrf_srf* only_srf1, double reserved_r, int end);

// Divides the rail into at least n_min gaps and, with a max_depth above 1, halves these until they
// are straight within tol. Places without a section are passed over, and noted in
// `has_hole` unless they are tiny. The number added.
int zs_msf_xse_densify(zs_msf_header* header, int n_min, double tol, int max_depth);

// 0 with the section at u, 1 with the one before u, -1 and null outside the sections.
int zs_msf_find_xse(const zs_msf_header* header, double u, zs_msf_xsection** xse);

// The length of the fillet, as the mean of the polygons through its control points.
double zs_msf_xse_total_len(const zs_msf_header* header);
