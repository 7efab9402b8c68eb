#pragma once

#include "tessellation/boundary/ShellEdge.h"

namespace krTess {

class ShellEdgeTesselation;

// Samples an edge for the target and for its twin, as that of their faces asks for which has the
// smaller deviation.
class TesselationOfEdge : public ShellEdgeVisitor {
 public:
  explicit TesselationOfEdge(ShellEdgeTesselation& target);

  void visitPoleEdge(const ShellEdgePoleEdge& edge) override;
  void visitExternalEdge(const ShellEdgeExternalEdge& edge) override;
  void visitInternalEdge(const ShellEdgeInternalEdge& edge) override;

 private:
  void visitNonPoleEdge(const ShellEdgeNonPoleEdge& edge);

  ShellEdgeTesselation& m_target;
  EdgeSamples& m_samples;
  const TessellationProperties& m_properties;
};

}  // namespace krTess
