#pragma once

#include "modeldefn/curvenet/surfacing/CurveGraph.h"

namespace krModeling::surfacing {

// The loops of the surface that a network means, with those that close it. All look the same way.
std::vector<GraphLoop> bestFacesOf(const CurveGraph& graph);

}  // namespace krModeling::surfacing
