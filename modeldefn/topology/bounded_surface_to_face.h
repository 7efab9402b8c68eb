#pragma once

#include "modeldefn/topology/face.h"

namespace krModelDefn {

class curve_bounded_surface;

// A new face on the basis surface, with a bound for each boundary curve and an edge for each of its
// segments. Ends within the tolerance of each other share a vertex. Null for null.
kr::Reference<face> curveBoundedSurfaceToFace(
    const kr::Reference<const curve_bounded_surface>& bounded, double tolerance);

}  // namespace krModelDefn
