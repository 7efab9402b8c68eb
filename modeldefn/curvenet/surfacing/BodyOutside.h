#pragma once

#include "modeldefn/curvenet/surfacing/CurveGraph.h"

namespace krModeling::surfacing {

// The curves between the rooms of a building are no sides of its outside. Where the given faces of
// a network leave something open or unused, and the network without such curves is a larger body
// all of panels, its faces; else the given ones.
std::vector<GraphLoop> outsideOr(std::vector<GraphLoop> faces, const CurveGraph& graph);

}  // namespace krModeling::surfacing
