#pragma once

#include "modeldefn/curvenet/editing/Tolerances.h"
#include "modeldefn/toponet/core/Topology.h"

namespace krModeling::CNetTopo {

// The curve of a closed edge need not begin at its vertex, but a face that is built on the edge has
// its corner there. This is computeTrimmedCurve, begun at the vertex where that is out of
// tolerance.
SplineRef curveFromVertex(const Tolerances& tolerances, Edge edge);
// Makes it the edge's curve, and lets the parameter curves begin there too. No shape changes.
void restartAtVertex(const Tolerances& tolerances, Topology& topology, Edge edge);

// Topology::splitEdge with the geometry: the new vertex lies on the curve at t, both edges share
// the curve, and parameter curves are cut at the same point. A closed edge whose curve doesn't
// begin at its vertex gets a copy that does. Null, without a change, for an edge without a curve
// and for a t that isn't inside the edge.
Vertex splitEdge(Topology& topology, Edge edge, Edge& newEdge, double t);
// Splits at the closest point of the edge's whole curve.
Vertex splitEdge(Topology& topology, Edge edge, Edge& newEdge, const krLinear::Point& point);

}  // namespace krModeling::CNetTopo
