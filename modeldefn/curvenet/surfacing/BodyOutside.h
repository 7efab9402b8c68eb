#pragma once

#include "modeldefn/curvenet/surfacing/CurveGraph.h"

namespace krModeling::surfacing {

// The curves between the rooms of a building are no sides of its outside. If the faces found for a
// network leave curves over or aren't all panels, it is tried without such curves. What that gives
// is returned if it is a larger body, all of panels, and else the faces given.
std::vector<GraphLoop> outsideOr(std::vector<GraphLoop> faces, const CurveGraph& graph);

}  // namespace krModeling::surfacing
