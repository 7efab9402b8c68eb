#pragma once

#include "modeldefn/fillet/records/Records.h"

// Trim chains: the trim curves of a side in their order along the fillet, end to end over the
// fillet's u. The `tag` of a curve's pieces is the place of their surface in the side.

// The trim curves of a fillet on free rails, as a new list; null when nothing is left.
nq_crvl* zs_msf_trim_crvs_from_freeRail(const zs_msf_header* header, int side);

// The next three functions make a chain of a trim list (TrimCurves.h), in this order.
void zs_msf_trim_crvs_tag(nq_crvl* list);
// Each piece runs with the fillet afterwards, between the u of its ends. 0, or -1 when that cannot
// be told of one.
int zs_msf_trim_crvs_param_by_filSrf_u(const zs_msf_header* header, int side, nq_crvl* list);
// Replaces the list, by null when it has no piece. Mode 1 gives each curve an even pace.
void zs_msf_trim_crvs_chain(const zs_msf_header* header, int side, int mode, nq_crvl** list);

// The u of the fillet's edge on that side next to the point: 0, or -1.
int zs_msf_filSrf_rail_u_of_pt(const double* point, const nq_srfl* filSrf, int side, double* u);
