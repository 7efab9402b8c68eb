#pragma once

#include "modeldefn/curvenet/surfacing/FaceSet.h"

namespace krModeling::surfacing {

// Makes more panels of the faces of a network: curves that were left over divide faces, and parts
// that hang on two vertices only are turned round.
//
// Such a part, as a flap on the rim of a carton, fits the faces beside it either way: the wall ends
// at the rim, or runs on round the flap while a lid covers the carton. Where both give as many
// panels, as with a single flap, the opening is on the side to which the flap leans.
void turnParts(const CurveGraph& graph, FaceSet& faces);

}  // namespace krModeling::surfacing
