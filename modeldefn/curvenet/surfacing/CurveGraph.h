#pragma once

#include "modeldefn/curvenet/surfacing/FaceLoops.h"
#include "modeldefn/curvenet/surfacing/SplineTools.h"

// A curve network as the search for its faces sees it.

namespace krModeling::surfacing {

// A chain of curves between two vertices where more than two meet, in one direction.
struct GraphEdge {
  int from, to;  // vertex ids
  FaceLoop curves;
  std::vector<Vec> points;  // along the way, with both ends
  Vec direction;            // unit, at the start
  Vec middle;
  double weight = 0;  // how much it adds to a way that is to be short
  int corners = 0;    // on its way
};

using GraphLoop = std::vector<int>;  // edges

struct CurveGraph {
  explicit CurveGraph(const CNetCrvTopo::Topology& segments);

  Vec normalOf(const GraphLoop& loop) const;  // the mean one, unit

  std::vector<GraphEdge> edges;           // 2 k and 2 k + 1 are the same one in both directions
  std::vector<std::vector<int>> leaving;  // edges, by vertex id
};
inline int opposite(int edge) { return edge ^ 1; }
inline int previous(const GraphLoop& loop, size_t i) { return i > 0 ? loop[i - 1] : loop.back(); }

inline GraphLoop reversed(GraphLoop way) {
  std::ranges::reverse(way);
  for (int& edge : way) edge = opposite(edge);
  return way;
}

}  // namespace krModeling::surfacing
