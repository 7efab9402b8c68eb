#pragma once

#include "krGeom/PointMesh.h"

namespace krGeom {

// Spreads the grid's points evenly over the range, as a channel of two components: from edge to
// edge, or `inset` of the distance between two points away from it. A single point in a direction
// comes to lie in the middle. No point leaves the range by rounding.
void createUniformParameterization(GridMesh& grid, const krString::CString& channel,
                                   const krLinear::Range2d& range, double inset);

}  // namespace krGeom
