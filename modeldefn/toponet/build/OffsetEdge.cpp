/*
 * Builds or reshapes a strip beside an edge. The far side is fitted first, and only when that
 * succeeds does the topology change, so a failed offset leaves it as it was. OffsetEdge allocates
 * the edges, vertices and face and hands them to its editor, while the editor alone reshapes a
 * strip it already knows. Both end in the same shaping step.
 */
#include "modeldefn/toponet/build/OffsetEdge.h"

#include "modeldefn/toponet/build/OffsetCurve.h"
#include "modeldefn/toponet/curves/EdgeCurves.h"
#include "modeldefn/toponet/curves/KernelCurves.h"
#include "modeldefn/toponet/curves/SplitEdge.h"
#include "modeldefn/toponet/surfaces/BoundarySurfaces.h"

namespace krModeling::CNetTopo {

using krLinear::Normal, krLinear::Point;

namespace {

SplineRef offsetCurveOf(Edge edge, double distance, const Normal& normal,
                        const Tolerances& tolerances) {
  if (!std::isfinite(distance)) return {};
  const SplineRef curve = curveFromVertex(tolerances, edge);
  // With the tangent along x and the normal along z, sideways is -y, so a distance of 2 puts the
  // point at y = -2. A tangent along the normal gives no direction, and one such sample makes the
  // whole fit fail.
  const auto offsetAt = [&](double t) -> std::optional<Point> {
    const Normal sideways(cross(derivativeAt(*curve, t), normal));
    if (!sideways.isValid()) return {};
    return pointAt(*curve, t) + sideways * distance;
  };
  return fitOffsetCurve(curve, offsetAt, true, tolerances.g0Tol());
}

// Beside a corner where a closed edge begins, the far side has ends of its own.
bool isClosed(const SplineRef& offsetCurve, const Tolerances& tolerances) {
  Point start, end;
  krNQ::evaluateEndPoints(*offsetCurve, start, end);
  return tolerances.isG0(start, end);
}

// A reversed edge has its v1 at the end of the curve, hence the swap.
void moveToCurveEnds(const Tolerances& tolerances, Topology& topology, Edge edge) {
  Point start, end;
  if (!edge.computeEndPoints(start, end)) return;
  setPositionTolerance(tolerances, topology, edge.v1(), edge.reversed() ? end : start);
  setPositionTolerance(tolerances, topology, edge.v2(), edge.reversed() ? start : end);
}

// The vertices have to be in place before the walls become lines between them, and the surface
// comes last, when its sides are shaped.
void shapeStrip(const OffsetEdgeEditor& strip, const SplineRef& offsetCurve) {
  Topology& topology = strip.topo();
  restartAtVertex(strip.tol(), topology, strip.getInput());
  // The offset has the parameters of the input's curve, so it takes the same reversed flag.
  setCurveWithEndPoints(topology, strip.getOffset(), offsetCurve, strip.getInput().reversed());
  moveToCurveEnds(strip.tol(), topology, strip.getInput());
  moveToCurveEnds(Tolerances(), topology, strip.getOffset());  // exactly: it may be a thin strip
  setLineCurve(topology, strip.getWall1());
  setLineCurve(topology, strip.getWall2());
  setRuledSurface(topology, strip.getFace(), strip.getInput());
}

}  // namespace

void OffsetEdgeEditor::offset(double distance, const Normal& normal) {
  if (!m_strip->isValid()) return;
  if (const SplineRef curve = offsetCurveOf(getInput(), distance, normal, m_tolerances))
    shapeStrip(*this, curve);
}

void OffsetEdge::operator()(Edge edge, double distance, const Normal& normal) {
  // Forgets the strip of an earlier call, so that the results are null if this one returns early.
  m_editor.init({}, {}, {}, {}, {});
  const SplineRef curve = offsetCurveOf(edge, distance, normal, m_editor.tol());
  if (!curve) return;
  Topology& topology = m_editor.topo();
  const bool isRing = edge.periodic() && isClosed(curve, m_editor.tol());
  const Vertex start = topology.allocVertex(), end = isRing ? start : topology.allocVertex();
  const Edge offset = topology.allocEdge(start, end);
  const Edge atV1 = topology.allocEdge(edge.v1(), start);
  const Edge atV2 = isRing ? atV1 : topology.allocEdge(edge.v2(), end);
  const Face face = topology.allocFace(nullptr);
  // The loop goes from v1 along the edge to v2, out to the far side, back along it and home to v1.
  // On a ring atV1 is used both ways, as a seam.
  topology.allocLoop(face, edge, false, atV2, false, offset, true, atV1, true);
  m_editor.init(edge, offset, atV2, atV1, face);
  shapeStrip(m_editor, curve);
}

}  // namespace krModeling::CNetTopo
