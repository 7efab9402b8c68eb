#pragma once

#include "viewing/render/Types.h"

namespace krViewing {

// For the styles that draw outlines, which pictures and texts hide: drops all other nodes.
class FilterLabelsAgent : public AAgent {
 public:
  IClone* Clone() override { return new FilterLabelsAgent; }
  EAgentControl Visit(ADrawContext& context, TraversalState* state,
                      IWorldIterator** children) override;
};

}  // namespace krViewing
