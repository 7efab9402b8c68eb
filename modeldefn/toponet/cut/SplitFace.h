#pragma once

#include "modeldefn/curvenet/editing/Tolerances.h"
#include "modeldefn/toponet/core/Topology.h"
#include "modeldefn/toponet/curves/EdgeChain.h"

namespace krModeling::CNetTopo {

// Cuts a face in two and returns the new edge. A cut from one loop to another only joins them, and
// newFace is null. A cut that can't be made gives null and changes nothing. It must not outlive the
// tolerances and the topology.
class SplitFace {
 public:
  SplitFace(const Tolerances& tolerances, Topology& topology)
      : m_tolerances(tolerances), m_topology(topology) {}

  // Splits along u = parameter (direction 0) or v = parameter. The face has at most two loops, and
  // the curve meets its edges twice, or once on a seam; or never, when it leads around a closed
  // surface between the two loops. Then the second loop goes to newFace, which is left without a
  // surface. The chains lead through the boundary edges that were split.
  Edge operator()(Face face, int direction, double parameter, Face& newFace, EdgeChain& firstChain,
                  EdgeChain& secondChain);

  // Splits from the first vertex to the second, straight in the parameter plane. That way must lie
  // in the face: not along an edge, across one or through a third vertex.
  Edge operator()(Face face, Vertex first, Vertex second, Face& newFace);

 private:
  const Tolerances& m_tolerances;
  Topology& m_topology;
};

}  // namespace krModeling::CNetTopo
