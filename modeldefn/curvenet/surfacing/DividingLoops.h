#pragma once

#include "modeldefn/curvenet/surfacing/CurveGraph.h"

namespace krModeling::surfacing {

// Tells the loops that have parts of a network on both sides, which no face has.
//
// What hangs on the corners of a face lies beside each other on its outside. A ring round a body,
// or at the foot of one that stands on another, has a part of the network on each side.
class DividingLoops {
 public:
  explicit DividingLoops(const CurveGraph& graph)  // which must outlive this
      : m_graph(graph), m_marks(graph.leaving.size()), m_strands(graph.edges.size()) {}

  bool contain(const GraphLoop& loop);  // of up to 30 edges

  // From now on also those with curves on both sides at every corner, as walls inside a body have.
  void includeWalls() { m_withWalls = true; }

  // From now on also those that seem to divide the network for a moment only, as short walls inside
  // a body do, but also faces round a hole.
  void includeDoubtful() { m_moment = 1; }

 private:
  struct Mark {  // of a vertex that was reached from a loop
    int search = 0, strand = 0;
    double distance = 0;
  };

  bool isWall(const GraphLoop& loop) const;

  const CurveGraph& m_graph;
  std::vector<Mark> m_marks;   // by vertex id
  std::vector<int> m_strands;  // by edge that leaves the loop being looked at
  int m_searchCount = 0;
  bool m_withWalls = false;
  double m_moment = 1.2;  // times the distance where parts began to cross
};

}  // namespace krModeling::surfacing
