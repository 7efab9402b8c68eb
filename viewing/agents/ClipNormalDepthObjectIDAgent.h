#pragma once

#include "viewing/agents/SubstituteItems.h"

namespace krViewing {

// For the styles that find outlines: draws normals, depths and object ids, cut as the node is. The
// effect takes the id from each item, since the items of a pass are sorted before they are drawn.
// A node without an id is numbered, so that lines part it from those beside it.
class ClipNormalDepthObjectIDAgent : public OverrideSuspendingAgent {
 public:
  QVR_INTERFACE(ClipNormalDepthObjectIDAgent, AAgent, u"krViewing.ClipNormalDepthObjectIDAgent")
  IClone* Clone() override { return new ClipNormalDepthObjectIDAgent; }
  EAgentControl Visit(ADrawContext& context, TraversalState* state,
                      IWorldIterator** children) override;

 private:
  static constexpr int kMostNumbers = 0xFFFFFF;
  int m_number = 0;  // of the last node
};

}  // namespace krViewing
