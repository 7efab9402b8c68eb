#pragma once

#include "modeldefn/curvenet/editing/Tolerances.h"
#include "modeldefn/toponet/core/Topology.h"
#include "modeldefn/toponet/curves/EdgeChain.h"

// Chains of edges that lie on one curve.
namespace krModeling::CNetTopo {

// Whether it runs against its curve; false for an empty chain.
inline bool curveReversed(const EdgeLink& link) { return link.reversed != link.edge.reversed(); }
bool curveReversed(const EdgeChain& chain);
// The curve's parameters at the link's v1 and v2.
double startParam(const EdgeLink& link);
double endParam(const EdgeLink& link);

bool sharingSingleCurve(const EdgeChain& chain);  // the very same object; true for an empty chain
bool isParamDisjoint(const EdgeChain& chain);     // it passes the seam of a periodic curve

// A copy of the part of the curve that the chain covers, with the curve's direction and parameters.
// Across the seam it is `shifted`: it goes on from `start` into the next period. Null for an open
// chain on a curve that is closed but not periodic.
SplineRef computeTrimmedCurve(const EdgeChain& chain, bool& shifted, double& start, double& period);
SplineRef computeTrimmedCurve(const EdgeChain& chain);

// Moves the vertices to the ends of their edges' curves, unless they are within the tolerance.
void updateVerticesFromCurve(const Tolerances& tolerances, Topology& topology,
                             const EdgeChain& chain);

// The longest run of edges on this edge's curve. False, and empty, when there is none.
bool buildFrom(EdgeChain& chain, Edge edge);
// Finds such runs until each of the edges is in one. False, and empty, when one fails.
bool buildChainsFrom(kr::vector<EdgeChain>& chains, const kr::set<Edge>& edges);

}  // namespace krModeling::CNetTopo
