#pragma once

#include "modeldefn/toponet/core/Topology.h"

namespace krModeling::CNetTopo {

// Topology::splitEdge with the geometry: the new vertex lies on the curve at t, both edges share
// the curve, and parameter curves are cut at the same point. A closed edge whose curve doesn't
// begin at its vertex gets a copy that does. Null, without a change, for an edge without a curve
// and for a t that isn't inside the edge.
Vertex splitEdge(Topology& topology, Edge edge, Edge& newEdge, double t);
// At the closest point of the edge's whole curve.
Vertex splitEdge(Topology& topology, Edge edge, Edge& newEdge, const krLinear::Point& point);

}  // namespace krModeling::CNetTopo
