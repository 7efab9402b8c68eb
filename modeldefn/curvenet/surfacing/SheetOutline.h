#pragma once

#include "modeldefn/curvenet/surfacing/FaceSet.h"

namespace krModeling::surfacing {

// Which of the faces that close a network is but the outline of a sheet; -1 where there is none.
int findOutline(const CurveGraph& graph, const FaceSet& faces);

}  // namespace krModeling::surfacing
