#pragma once

#include "viewing/render/Types.h"

namespace krViewing {

// Keeps out of a pick what is hidden, is never to be picked, or only stands for merged nodes.
class SelectionFilterHiddenAgent : public AAgent {
 public:
  QVR_INTERFACE(SelectionFilterHiddenAgent, AAgent, u"krViewing.SelectionFilterHiddenAgent")
  IClone* Clone() override { return new SelectionFilterHiddenAgent; }
  bool BeginPass(ADrawContext&, IWorld*, bool) override { return false; }
  EAgentControl Visit(ADrawContext& context, TraversalState* state,
                      IWorldIterator** children) override;
};

}  // namespace krViewing
