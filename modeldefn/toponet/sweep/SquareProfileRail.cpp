#include "modeldefn/toponet/sweep/SquareProfileRail.h"

#include "krLinear/operations.h"
#include "modeldefn/toponet/curves/EdgeCurves.h"
#include "modeldefn/toponet/curves/KernelCurves.h"

namespace krModeling::CNetTopo {

using krLinear::Normal, krLinear::Vector;

namespace {

std::pair<Normal, Normal> sidesOfProfile(const krNQ::nqCompactSpline& curve) {
  constexpr double kStraight = 1e-9;  // second by first derivative: only rounding is so small
  krLinear::Point start;
  Vector first, second;
  krNQ::evaluate(curve, domainOf(curve).min, start, first, second);
  if (first == Vector::zero) first = second == Vector::zero ? Vector::zAxis : second;
  const Normal tangent(first);
  if (cross(tangent, second).length() <= kStraight * (first.length() + second.length()))
    second = tangent.orthogonalVector();
  return {Normal(second), Normal(cross(tangent, second))};
}

}  // namespace

void SquareProfileRail::create(Edge rail) {
  if (!rail || !rail.curve()) return;
  const auto [a, b] = sidesOfProfile(*rail.curve());
  createFaces({rail, movedCopy(rail, a), movedCopy(rail, a + b), movedCopy(rail, b)});
}

Edge SquareProfileRail::movedCopy(Edge edge, const Vector& offset) {
  const Vertex start = m_topology.allocVertex(edge.v1().position() + offset);
  const Vertex end =
      edge.periodic() ? start : m_topology.allocVertex(edge.v2().position() + offset);
  const Edge copy = m_topology.allocEdge(start, end);
  setCurveCopyAnotherEdge(m_topology, copy, edge, krLinear::AffineMatrix().translate(offset),
                          edge.reversed());
  return copy;
}

void SquareProfileRail::createFaces(const Edge (&edges)[4]) {
  Edge near[4], far[4];
  for (int i = 0; i < 4; ++i) {
    const Edge a = edges[i], b = edges[(i + 1) % 4];
    setLineCurve(m_topology, near[i] = m_topology.allocEdge(a.v1(), b.v1()));
    setLineCurve(m_topology, far[i] = m_topology.allocEdge(a.v2(), b.v2()));
    m_topology.allocLoop(m_topology.allocFace(nullptr), a, false, far[i], false, b, true, near[i],
                         true);
  }
  m_topology.allocLoop(m_topology.allocFace(nullptr), near[0], false, near[1], false, near[2],
                       false, near[3], false);
  m_topology.allocLoop(m_topology.allocFace(nullptr), far[3], true, far[2], true, far[1], true,
                       far[0], true);
}

}  // namespace krModeling::CNetTopo
