#pragma once

#include "viewing/agents/SubstituteItems.h"

namespace krViewing {

// For ambient occlusion: draws the normals and depths of what is opaque, cut as the node is.
class ClipNormalDepthAgent : public OverrideSuspendingAgent {
 public:
  IClone* Clone() override { return new ClipNormalDepthAgent; }
  EAgentControl Visit(ADrawContext& context, TraversalState* state,
                      IWorldIterator** children) override;
};

}  // namespace krViewing
