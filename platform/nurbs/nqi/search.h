#pragma once

#include "nq/nq_surface.h"

namespace nqi {

// Newton on the squared distance of P, from uv in at most `steps` steps. Steps are shortened until
// they get nearer, stop at the domain's bounds and wrap in closed directions. True when the search
// ends in a minimum, which may lie on the boundary; uv and *d2 receive the best point either way.
bool searchNear(const nq_surface* s, const double* P, int steps, double* uv, double* d2);

}  // namespace nqi
