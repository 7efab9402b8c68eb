#pragma once

#include "drawbridge/Types.h"

namespace krDrawBridge {

// Counts the meshes, lines and pictures that the agents before it let through; merged geometry
// counts as one. The viewer registers it as "NodeCountAgent".
class NodeCountAgent : public AAgent {
 public:
  IClone* Clone() override { return new NodeCountAgent; }
  EAgentControl Visit(ADrawContext& context, QVR::Graphics::TraversalState* state,
                      IWorldIterator** children) override;

  int TotalCount() const { return m_nodeCount + m_consolidatedCount; }
  int ConsolidatedCount() const { return m_consolidatedCount; }

 private:
  int m_nodeCount = 0, m_consolidatedCount = 0;
};

}  // namespace krDrawBridge
