#pragma once

#include <vector>

#include "nq/nq_records.h"

// The surfaces of a finished fillet: questions about them, and additions at their ends.

// The edges of a list of surfaces along a side, one curve each, as a new list; null without
// surfaces.
nq_crvl* zs_msf_get_filSrf_rail(int side, const nq_srfl* filSrf);
// The surface and place on a side's edges, given as lists from zs_msf_get_filSrf_rail, that is
// nearest to P; *srf is null when there is none. Returns 0.
int zs_msf_clspt_to_filSrf_rail(int side, const nq_crvl* rails0, const nq_crvl* rails1,
                                const nq_srfl* filSrf, const double* P, double* uv,
                                nq_surface** srf);
int zs_msf_get_max_filSrf_nu_count(const nq_srfl* filSrf);  // the most spans in u; 0 without any

namespace msf {

std::vector<double> distinctKnotsInU(const nq_surface* srf);  // with both ends
nq_snd* lastColumn(const nq_surface* srf);  // the first node of the edge at the end of u

// The lengths of the control net, along and across the rail.
double lengthOf(const nq_surface* srf);
double widthOf(const nq_surface* srf);

// A list has at least one surface. Ends are 0 for the start and 1.
double lengthOf(const nq_srfl* list);
inline nq_srfs* endMember(const nq_srfl* list, int end) {
  return end ? list->first->prev : list->first;
}
// Both eat the piece. *srf may be null; false, and it stays, when the two cannot be merged.
void addAtEnd(int end, nq_srfl* list, nq_surface* piece);
bool mergeAtEnd(int end, nq_surface** srf, nq_surface* piece);

}  // namespace msf
