/*
 * Sweeps the edges and vertices of an expansion about an axis. The topology is extended first,
 * then an editor for each wall sets its surface and arcs, and vertices without a wall get circular
 * arcs of their own. The same editor can later update a wall from either of its two edges. Its
 * check methods change nothing and tell whether the wall still matches a given axis and angle.
 */
#include "modeldefn/toponet/build/Revolve.h"

#include "krLinear/operations.h"
#include "modeldefn/toponet/curves/EdgeCurves.h"
#include "modeldefn/toponet/curves/KernelCurves.h"
#include "modeldefn/toponet/surfaces/BoundarySurfaces.h"

namespace krModeling::CNetTopo {

using krLinear::Line, krLinear::Normal, krLinear::Point;

namespace {

constexpr double kFullTurn = 2 * std::numbers::pi;

krLinear::AffineMatrix turn(const Line& axis, double angle) {
  return krLinear::AffineMatrix().rotate(angle, axis);
}

bool isOnAxis(const Tolerances& tolerances, Vertex vertex, const Line& axis) {
  return tolerances.isG0(vertex.position(), project(vertex.position(), axis));
}

// The plane of the point's path: it starts on u and goes on towards v.
krLinear::ParamPlane planeOfPath(const Point& point, const Line& axis, double angle) {
  // The normal turns over for a negative angle, so the path always runs forwards about it. For the
  // point (2, 0, 0), the z axis and minus a quarter turn, the normal is -z and v is -y, and the
  // path ends at (0, -2, 0). The point must lie off the axis, or there is no outward direction.
  const Point centre = project(point, axis);
  const Normal normal = angle < 0 ? -axis.direction : axis.direction, outwards(point - centre);
  return {centre, normal, outwards, cross(normal, outwards), false};
}

// For a vertex that no face takes along.
SplineRef exactPath(const Point& point, const Line& axis, double angle) {
  const krLinear::ParamPlane plane = planeOfPath(point, axis, angle);
  const krNQ::OwnedSpline arc(nq_bs_carc_ang(coordinates(plane.origin), coordinates(plane.normal),
                                             distance(point, axis), coordinates(point), 0,
                                             std::abs(angle), 3));
  return compactSpline(arc.get());
}

}  // namespace

kr::Reference<RevolveAnnotation> revolve(Topology& topology, Expansion& expansion, const Line& axis,
                                         double angle, const Tolerances& tolerances) {
  // Nothing has changed yet when this returns null. An infinite angle passes, as the clamp makes
  // it a full turn.
  if (!axis.direction.isValid() || std::isnan(angle)) return {};
  angle = RevolvedEdgeEditor::clamp(angle);
  Annotator annotator(topology);
  const kr::Reference<RevolveAnnotation> revolution = new RevolveAnnotation;
  const bool closed = revolution->closed = RevolvedEdgeEditor::isClosed(angle);
  const auto extension =
      extend(topology, expansion, turn(axis, angle), 2, !closed, closed, tolerances);
  const JoinAnnotation& walls = *findSubAnnotation<JoinAnnotation>(extension.get());
  // The largest reach of all the walls is found before the first is shaped, so each editor gets
  // the same one.
  double reach = 0;
  for (const auto& [edge, face] : walls.faces)
    reach = std::max(reach, reachFrom(axis, edge.computeTrimmedCurve()));
  for (const auto& [edge, face] : walls.faces) {
    RevolvedEdgeEditor editor(tolerances, topology, reach);
    editor.initialize(edge, face);
    editor.update(axis, angle);
  }
  // Runs after the walls, whose arcs have their curves by now. A path that starts on the axis
  // stays without a curve, as its point doesn't move.
  for (const auto& [vertex, path] : walls.edges)
    if (!path.curve() && vertex.positionValid() && !isOnAxis(tolerances, vertex, axis))
      setCurveWithEndPoints(topology, path, exactPath(vertex.position(), axis, angle), false);
  annotator.add(revolution);
  return revolution;
}

// The exact comparison works on a clamped angle: 7 becomes kFullTurn itself, not a value near it.
bool RevolvedEdgeEditor::isClosed(double angle) { return std::abs(angle) == kFullTurn; }
double RevolvedEdgeEditor::clamp(double angle) { return std::clamp(angle, -kFullTurn, kFullTurn); }

// At a full turn the end falls on the start, so no edge is moved. Otherwise the angle is within
// the range already and needs no clamp for the edge.
void RevolvedEdgeEditor::update(const Line& axis, double angle) {
  if (!isClosed(clamp(angle))) setRevolvedEdge(axis, angle);
  setFace(axis, clamp(angle));
}

// Here the opposite edge leads. The input has to follow before the face is set, since the surface
// is made from the input.
void RevolvedEdgeEditor::updateReversed(const Line& axis, double angle) {
  if (!isClosed(clamp(angle))) setInputEdge(axis, angle);
  setFace(axis, clamp(angle));
}

// The surface goes first, because the arcs are taken from parameter curves on the face.
void RevolvedEdgeEditor::setFace(const Line& axis, double angle) {
  setSurface(axis, angle);
  setTop(axis, angle);
  setBottom(axis, angle);
}

void RevolvedEdgeEditor::setRevolvedEdge(const Line& axis, double angle) {
  followEdge(m_tolerances, m_topology, m_wall.opposite, m_wall.input, turn(axis, angle));
}

void RevolvedEdgeEditor::setInputEdge(const Line& axis, double angle) {
  followEdge(m_tolerances, m_topology, m_wall.input, m_wall.opposite, turn(axis, -angle));
}

void RevolvedEdgeEditor::setSurface(const Line& axis, double angle) {
  if (m_wall.isValid())
    setRevolvedSurface(m_topology, m_wall.input, m_wall.face, axis, angle, m_tolerances, m_reach);
}

// The angle isn't needed, as the arc comes from a surface that was already made with it.
void RevolvedEdgeEditor::setTop(const Line& axis, double) {
  if (m_wall.isValid()) setArc(m_wall.atV1, m_wall.input.v1(), axis);
}

void RevolvedEdgeEditor::setBottom(const Line& axis, double) {
  if (m_wall.isValid()) setArc(m_wall.atV2, m_wall.input.v2(), axis);
}

void RevolvedEdgeEditor::setArc(Edge arc, Vertex start, const Line& axis) {
  if (!start.positionValid()) return;
  if (isOnAxis(m_tolerances, start, axis)) {
    // Removes a curve from before, for instance when the vertex has been moved onto the axis.
    m_topology.setCurve(arc, nullptr, 0, 0, false);
  } else {
    setCurveFromParamCurve(m_tolerances, m_topology, adjacent(m_wall.face, arc));
  }
}

bool RevolvedEdgeEditor::checkV1(const Line& axis, double angle) const {
  return m_wall.isValid() &&
         isImage(m_tolerances, m_wall.opposite.v1(), m_wall.input.v1(), turn(axis, angle));
}

bool RevolvedEdgeEditor::checkV2(const Line& axis, double angle) const {
  return m_wall.isValid() &&
         isImage(m_tolerances, m_wall.opposite.v2(), m_wall.input.v2(), turn(axis, angle));
}

bool RevolvedEdgeEditor::checkE(const Line& axis, double angle) const {
  return hasImageCurve(m_wall.opposite, m_wall.input, turn(axis, angle));
}

bool RevolvedEdgeEditor::checkTA(const Line& axis, double angle) const {
  return m_wall.isValid() && checkArc(m_wall.atV1, m_wall.input.v1(), axis, angle);
}

bool RevolvedEdgeEditor::checkBA(const Line& axis, double angle) const {
  return m_wall.isValid() && checkArc(m_wall.atV2, m_wall.input.v2(), axis, angle);
}

// Tests 21 points of the ideal path, both ends included; for a quarter turn they are 4.5 degrees
// apart. An arc without a curve is right just where its start is on the axis, which agrees with
// setArc.
bool RevolvedEdgeEditor::checkArc(Edge arc, Vertex start, const Line& axis, double angle) const {
  constexpr int kSteps = 20;
  const SplineRef curve = arc.curve();
  if (!curve) return isOnAxis(m_tolerances, start, axis);
  for (int i = 0; i <= kSteps; ++i) {
    const Point point = start.position() * turn(axis, i * (angle / kSteps));
    double t = 0;
    // A failed projection counts as a miss.
    if (krNQ::closestPoint(*curve, point, t) < 0 || !m_tolerances.isG0(point, pointAt(*curve, t)))
      return false;
  }
  return true;
}

}  // namespace krModeling::CNetTopo
