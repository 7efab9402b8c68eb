#pragma once

#include "modeldefn/curvenet/surfacing/CurveGraph.h"

namespace krModeling::surfacing {

// Loops that serve as the faces of a curve graph. Each direction of an edge is in one at most.
struct FaceSet {
  struct Use {                 // of an edge
    int face = -1, next = -1;  // the loop that it serves, and the edge behind it there
  };

  explicit FaceSet(const CurveGraph& graph) : uses(graph.edges.size()) {}

  int on(int edge) const { return uses[edge].face; }  // -1 without a face there
  int beyond(int edge) const { return on(opposite(edge)); }
  void add(const GraphLoop& loop);
  void replace(const std::vector<int>& faces, const std::vector<GraphLoop>& by);
  void turn();  // all

  std::vector<GraphLoop> loops;
  std::vector<Use> uses;  // by edge

 private:
  void use(int face);
};

}  // namespace krModeling::surfacing
