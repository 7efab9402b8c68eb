#pragma once

#include <vector>

#include "nq/nq_records.h"

namespace nqi {

// True when the normal jumps between the lower side of one line of a direction and the upper side
// of another, which may be the same.
bool kinked(const nq_surface* s, int dir, double below, double above);

// Inner lines of a direction where the knot has the multiplicity of the degree, rising. Across them
// the partials may jump: in their direction, or in their length only.
std::vector<double> joints(const nq_surface* s, int dir);

// The joints along which the surface has a crease.
std::vector<double> creases(const nq_surface* s, int dir);

}  // namespace nqi
