#pragma once

#include "modeldefn/curvenet/editing/Tolerances.h"
#include "modeldefn/toponet/core/Topology.h"

namespace krModeling::CNetTopo {

// Builds a closed box along an edge: three moved copies of it, four sides and two caps, without
// surfaces. The profile is the unit square on the second derivative and the binormal at the start
// of the edge's curve; for a straight one any square across it.
class SquareProfileRail {
 public:
  SquareProfileRail(const Tolerances& /*tolerances*/, Topology& topology) : m_topology(topology) {}

  void create(Edge rail);  // changes nothing without a curve

 private:
  Edge movedCopy(Edge edge, const krLinear::Vector& offset);
  void createFaces(const Edge (&edges)[4]);

  Topology& m_topology;
};

}  // namespace krModeling::CNetTopo
