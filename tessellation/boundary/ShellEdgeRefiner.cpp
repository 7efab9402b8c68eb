/*
 * Builds a refinement sample for the kind of edge that accepts the visitor, and leaves the result
 * null where a neighbour is too near. Both faces are tested before anything is made, so a twinned
 * edge gets two samples or none.
 */
#include "tessellation/boundary/ShellEdgeRefiner.h"

#include "krLinear/operations.h"

namespace krTess {

void ShellEdgeRefiner::visitExternalEdge(const ShellEdgeExternalEdge& edge) {
  const FacePoint p = edge.evaluateOnFace(m_parameter);
  if (hasRoom(p, m_first, m_second))
    m_sample = makeBoundarySample(&m_edge, new tessMeshVertex(0, m_point, kEdgeVertex), p);
}

void ShellEdgeRefiner::visitInternalEdge(const ShellEdgeInternalEdge& edge) {
  const auto [own, other] = edge.evaluateOnFace(m_parameter);
  const BoundaryUVPoint *firstTwin = m_first.getTwin(), *secondTwin = m_second.getTwin();
  const bool twinned = firstTwin && secondTwin;  // not when the other loop has been given up
  if (!hasRoom(own, m_first, m_second) || (twinned && !hasRoom(other, *firstTwin, *secondTwin)))
    return;
  m_sample = makeBoundarySample(&m_edge, new tessMeshVertex(0, m_point, kEdgeVertex), own);
  if (!twinned) return;
  // The twin takes the same mesh vertex, so that both faces meet in it, but has its own face's (u,
  // v) and normal. m_twin keeps it alive until the caller has it.
  m_twin = makeBoundarySample(firstTwin->getOwner(), m_sample->getVertex().get(), other);
  m_sample->setTwin(m_twin.get());
}

bool ShellEdgeRefiner::hasRoom(const FacePoint& p, const BoundaryUVPoint& a,
                               const BoundaryUVPoint& b) const {
  // A distance of exactly the minimum is still enough.
  return distance(p.uv, a.uv()) >= m_minDistance && distance(p.uv, b.uv()) >= m_minDistance;
}

BoundarySample ShellEdgeRefiner::makeBoundarySample(ShellEdgeTesselation* owner,
                                                    tessMeshVertex* vertex,
                                                    const FacePoint& p) const {
  BoundarySample sample = new BoundaryUVPoint(owner, m_parameter, vertex, p.uv, p.normal);
  sample->markRefine();
  return sample;
}

}  // namespace krTess
