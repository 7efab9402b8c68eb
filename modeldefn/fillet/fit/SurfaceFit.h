#pragma once

#include "modeldefn/fillet/records/Settings.h"

// The stage that turns a header's cross-sections into the fillet's surfaces.

// Fits `filSrf` to the sections, which stay as they are, and sets `max_dev`. The options are those
// of msf::FitOptions; with `end_derivs` the ends get the directions that their sections show.
// *fit_flag tells whether u_max kept the fit from its tolerance.
//
// 1 when fitted, 0 when the header had surfaces already, -1 when there are none.
int zs_msf_fit_srf(zs_msf_header* header, int split_mode, int split_side, double split_dist,
                   int pass_max, int u_max, int u_degree, int end_derivs, int join_mode,
                   int bez_spans, int* fit_flag);

namespace msf {

int fitSurfaces(zs_msf_header* header, const FitOptions& options, bool end_derivs, int* fit_flag);

// Whether the last fit is more than twice a tolerance off.
bool missesClearly(const zs_msf_header* header);

}  // namespace msf
