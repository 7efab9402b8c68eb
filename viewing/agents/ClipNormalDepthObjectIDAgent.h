#pragma once

#include "viewing/agents/SubstituteItems.h"

namespace krViewing {

// For the styles that find outlines: draws normals, depths and object ids, cut as the node is. The
// effect takes the id from each item, since the items of a pass are sorted before they are drawn.
class ClipNormalDepthObjectIDAgent : public OverrideSuspendingAgent {
 public:
  QVR_INTERFACE(ClipNormalDepthObjectIDAgent, AAgent, u"krViewing.ClipNormalDepthObjectIDAgent")
  IClone* Clone() override { return new ClipNormalDepthObjectIDAgent; }
  EAgentControl Visit(ADrawContext& context, TraversalState* state,
                      IWorldIterator** children) override;
};

}  // namespace krViewing
