#include "modeldefn/toponet/curves/SplitEdge.h"

#include "krLinear/operations.h"
#include "modeldefn/toponet/curves/EdgeCurves.h"
#include "modeldefn/toponet/curves/KernelCurves.h"

namespace krModeling::CNetTopo {
namespace {

using krLinear::Point, krLinear::Range1d;

bool isInside(double t, const Range1d& range) {
  return range.min + NQ_tol_knot < t && t < range.max - NQ_tol_knot;
}

// The curve of a closed edge, beginning at its vertex.
SplineRef closedCurveOf(Edge edge) {
  const SplineRef curve = edge.curve();
  const Point start = pointAt(*curve, domainOf(*curve).min);
  double t = domainOf(*curve).min;
  krNQ::closestPoint(*curve, edge.v1().position(), t);
  return distance(pointAt(*curve, t), start) <= NQ_tol_dist ? curve : startedAt(curve, t);
}

bool beginsOffVertex(const Tolerances& tolerances, Edge edge) {
  return edge && edge.periodic() && edge.curve() && edge.v1().positionValid() &&
         !tolerances.isG0(edge.v1().position(),
                          pointAt(*edge.curve(), domainOf(*edge.curve()).min));
}

// `restartAt` is given where the curve in space has got a new start.
void splitParamCurves(Topology& topology, Edge edge, const Point& point, const Point* restartAt) {
  for (Coedge coedge : coedgesOf(edge)) {
    const SurfaceRef surface = faceOf(coedge) ? faceOf(coedge).surface() : nullptr;
    SplineRef whole = coedge.paramCurve();
    if (whole && surface && restartAt)
      whole = startedAt(whole, paramAtPoint(*whole, *surface, *restartAt));
    if (!whole || !surface) continue;
    const double cut = paramAtPoint(*whole, *surface, point);
    const Coedge first = coedge.reversed() ? coedge.prevLoopCoedge() : coedge;
    topology.setParamCurve(first, trimmedCopy(whole, domainOf(*whole).min, cut));
    topology.setParamCurve(first.nextLoopCoedge(), trimmedCopy(whole, cut, domainOf(*whole).max));
  }
}

}  // namespace

SplineRef curveFromVertex(const Tolerances& tolerances, Edge edge) {
  return beginsOffVertex(tolerances, edge) ? closedCurveOf(edge) : edge.computeTrimmedCurve();
}

void restartAtVertex(const Tolerances& tolerances, Topology& topology, Edge edge) {
  if (!beginsOffVertex(tolerances, edge)) return;
  setCurveWithEndPoints(topology, edge, closedCurveOf(edge), edge.reversed());
  for (Coedge coedge : coedgesOf(edge)) {
    const SurfaceRef surface = faceOf(coedge) ? faceOf(coedge).surface() : nullptr;
    if (const SplineRef uv = coedge.paramCurve(); uv && surface)
      topology.setParamCurve(coedge,
                             startedAt(uv, paramAtPoint(*uv, *surface, edge.v1().position())));
  }
}

Vertex splitEdge(Topology& topology, Edge edge, Edge& newEdge, double t) {
  newEdge = {};
  if (!edge || !edge.curve()) return {};
  const SplineRef curve = edge.periodic() ? closedCurveOf(edge) : edge.curve();
  if (!curve) return {};
  const bool restarted = curve != edge.curve();
  const Range1d range = edge.periodic() ? domainOf(*curve) : Range1d(edge.t0(), edge.t1());
  if (restarted && t < range.min && t >= domainOf(*edge.curve()).min) t += range.size();
  if (!isInside(t, range)) return {};

  const Point point = pointAt(*curve, t), start = edge.v1().position();
  const bool reversed = edge.reversed();
  const Vertex vertex = topology.splitEdge(edge, newEdge);
  topology.setPosition(vertex, point);
  topology.setCurve(reversed ? newEdge : edge, curve, range.min, t, reversed);
  topology.setCurve(reversed ? edge : newEdge, curve, t, range.max, reversed);
  splitParamCurves(topology, edge, point, restarted ? &start : nullptr);
  return vertex;
}

Vertex splitEdge(Topology& topology, Edge edge, Edge& newEdge, const Point& point) {
  newEdge = {};
  double t = 0;
  if (!edge || !edge.curve() || krNQ::closestPoint(*edge.curve(), point, t) < 0) return {};
  return splitEdge(topology, edge, newEdge, t);
}

}  // namespace krModeling::CNetTopo
