#pragma once

#include "modeldefn/curvenet/surfacing/FaceSet.h"

namespace krModeling::surfacing {

// Turns parts of a network round where that makes more panels of its faces.
//
// A part that hangs on two vertices only, such as a flap on the rim of a carton, fits the faces
// beside it either way: the wall ends at the rim, or runs on round the flap while a lid covers the
// carton.
void turnParts(const CurveGraph& graph, FaceSet& faces);

}  // namespace krModeling::surfacing
