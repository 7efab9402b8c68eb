#pragma once

#include "viewing/render/Types.h"

namespace krViewing {

// For the pass that follows ambient occlusion: drops the opaque items, which are drawn already.
// Those with the object id -1 stay.
class FilterOpacityAgent : public AAgent {
 public:
  IClone* Clone() override { return new FilterOpacityAgent; }
  EAgentControl Visit(ADrawContext& context, TraversalState* state,
                      IWorldIterator** children) override;
};

}  // namespace krViewing
