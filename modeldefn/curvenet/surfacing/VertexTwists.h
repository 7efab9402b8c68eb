#pragma once

#include "modeldefn/curvenet/surfacing/SplineTools.h"

// Twists with which the faces round a vertex can be tangent to each other. All derivatives are
// taken at unit speed along the edges, away from the vertex.

namespace krModeling::surfacing {

// Corner k lies between edges k and k + 1. An open fan has one edge more than corners.
struct TwistFan {
  struct Edge {
    Vec direction, second;
  };
  std::vector<Edge> edges;
  std::vector<Vec> twists;
  std::vector<double> weights;  // of two corners the heavier changes less
  int reference = 0;            // the corner whose twist stays, where one can
};

// `first` and `last` are twists that contact surfaces ask of the outer corners. After a failure
// some twists may have changed.
bool solveOpenFan(TwistFan& fan, const std::optional<Vec>& first = {},
                  const std::optional<Vec>& last = {});

enum class LoopResult {
  kFailed,  // also for fewer than 3 or more than 8 corners
  kSolved,
  kNeedsFlatEdges  // the twists hold once no edge bends out of the tangent plane
};
LoopResult solveClosedFan(TwistFan& fan);

}  // namespace krModeling::surfacing
