#pragma once

#include "tessellation/boundary/BoundaryUVPoint.h"
#include "tessellation/boundary/ShellEdge.h"

namespace krTess {

// Makes one more sample of an edge, and its twin, between two neighbouring samples. There is none
// on a pole, or nearer in (u, v) to a neighbour than the minimum distance on either face.
class ShellEdgeRefiner : public ShellEdgeVisitor {
 public:
  ShellEdgeRefiner(ShellEdgeTesselation& edge, const BoundaryUVPoint& first,
                   const BoundaryUVPoint& second, double parameter, const krLinear::Point& point,
                   double minDistance)
      : m_edge(edge),
        m_first(first),
        m_second(second),
        m_parameter(parameter),
        m_point(point),
        m_minDistance(minDistance) {}

  void visitPoleEdge(const ShellEdgePoleEdge&) override {}
  void visitExternalEdge(const ShellEdgeExternalEdge& edge) override;
  void visitInternalEdge(const ShellEdgeInternalEdge& edge) override;

  // Null without one. The caller must also take hold of its twin before the refiner ends.
  const BoundarySample& getSample() const { return m_sample; }

 private:
  bool hasRoom(const FacePoint& p, const BoundaryUVPoint& a, const BoundaryUVPoint& b) const;
  BoundarySample makeBoundarySample(ShellEdgeTesselation* owner, tessMeshVertex* vertex,
                                    const FacePoint& p) const;

  ShellEdgeTesselation& m_edge;
  const BoundaryUVPoint &m_first, &m_second;
  double m_parameter;
  krLinear::Point m_point;
  double m_minDistance;
  BoundarySample m_sample, m_twin;
};

}  // namespace krTess
