#pragma once

#include <vector>

#include "modeldefn/curvenet/network/CurveTopology.h"

namespace krModeling::surfacing {

// A curve between two vertices, taken in one of its directions.
struct LoopEdge {
  CNetCrvTopo::Curve* curve;
  bool reversed;

  CNetCrvTopo::Vertex* start() const { return curve->refs[reversed]->vertex; }
  CNetCrvTopo::Vertex* end() const { return curve->refs[!reversed]->vertex; }
};
using FaceLoop = std::vector<LoopEdge>;

// The faces of a network in which every curve has a spline and references at its two ends only.
// They are those that can be reached from the first curve across shared curves, and are oriented
// alike: the first one runs with that curve.
std::vector<FaceLoop> findFaceLoops(const CNetCrvTopo::Topology& segments);

}  // namespace krModeling::surfacing
