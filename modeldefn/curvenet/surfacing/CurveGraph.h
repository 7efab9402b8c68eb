#pragma once

#include "modeldefn/curvenet/surfacing/FaceLoops.h"
#include "modeldefn/curvenet/surfacing/SplineTools.h"

// A curve network as the search for its faces sees it.

namespace krModeling::surfacing {

// Where something lies beside a curve, in a frame that is carried along without twisting.
struct Aside {
  double x = 0, y = 0;
  double length() const { return std::hypot(x, y); }
};

// A chain of curves between two vertices where more than two meet, in one direction.
struct GraphEdge {
  int from, to;  // vertex ids
  FaceLoop curves;
  std::vector<Vec> points = {};  // along the way, with both ends
  Vec direction = {};            // unit, at the start
  Vec frame[2] = {};             // unit and square to it, the same ones for both directions
  int corners = 0;               // on its way
  Aside beyond = {};             // where it goes on behind the first of them

  Aside asideOf(const Vec& d) const { return {d * frame[0], d * frame[1]}; }
};

using GraphLoop = std::vector<int>;  // edges

// Only faces with so many corners get a surface.
constexpr bool isPanel(int corners) { return corners >= 3 && corners <= 5; }

struct CurveGraph {
  explicit CurveGraph(const CNetCrvTopo::Topology& segments);

  Vec areaOf(const GraphLoop& loop) const;  // twice, along its normal
  Vec normalOf(const GraphLoop& loop) const { return nqv::unit(areaOf(loop)); }
  int sidesOf(const GraphLoop& loop) const;    // with the corners on its edges
  int cornersOf(const GraphLoop& loop) const;  // but for ends of other edges
  bool areAllPanels(const std::vector<GraphLoop>& faces) const;
  size_t unusedBy(const std::vector<GraphLoop>& faces) const;  // edges on none of them

  std::vector<GraphEdge> edges;           // 2 k and 2 k + 1 are the same one in both directions
  std::vector<std::vector<int>> leaving;  // edges, by vertex id

 private:
  void keepFirstBody();
};
inline int opposite(int edge) { return edge ^ 1; }
inline int previous(const GraphLoop& loop, size_t i) { return i > 0 ? loop[i - 1] : loop.back(); }

}  // namespace krModeling::surfacing
