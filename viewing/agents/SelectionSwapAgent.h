#pragma once

#include "viewing/render/Types.h"

namespace krViewing {

// Draws the selected nodes with their highlight, and no others.
class SelectionSwapAgent : public AAgent {
 public:
  IClone* Clone() override { return new SelectionSwapAgent; }
  EAgentControl Visit(ADrawContext& context, TraversalState* state,
                      IWorldIterator** children) override;
};

}  // namespace krViewing
