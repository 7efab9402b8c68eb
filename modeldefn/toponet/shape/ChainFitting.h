#pragma once

#include "modeldefn/toponet/shape/ChainCurves.h"

// New curves for the edges of a chain. But for the polyline they come to share one cubic, which is
// periodic for a closed chain. Nothing changes for an empty chain, when a curve that is needed is
// missing, or when there are too few points.
namespace krModeling::CNetTopo {

void setCurvePolyline(Topology& topology, const EdgeChain& chain);
// Sets a curve through the vertices, which stay. The flag has no meaning.
void setCurveInterpolateVertices(Topology& topology, const EdgeChain& chain, bool);

// Sets a curve from the edge `from`, at the chain's start, to the edge `to`, tangent to both. Inner
// vertices move onto it and keep their shares of the length.
bool setCurveBlendTangent(const Tolerances& tolerances, Topology& topology, Edge from, Edge to,
                          const EdgeChain& chain);

// The next two functions move the vertices onto the new curve. With tangents, an open one has the
// old direction at its ends and in the middles of edges.

// The curve passes the fixed vertices, the ends, and the middles of edges that touch none of them.
// Two open edges with nothing fixed become one span with their old end tangents.
void setCurveInterpolateSpecial(const Tolerances& tolerances, Topology& topology,
                                const EdgeChain& chain, const kr::set<Vertex>& fixed,
                                bool useTangents);
// The curve passes the middles of the edges; the ends of an open chain stand for its first and
// last.
void setCurveInterpolateEdgeMidpoints(const Tolerances& tolerances, Topology& topology,
                                      const EdgeChain& chain, bool useTangents);

}  // namespace krModeling::CNetTopo
