#pragma once

#include "drawbridge/Types.h"

namespace krDrawBridge {

// Lets only the nodes through that cast the shadow which is being drawn. The viewer registers it in
// the class factory as "FilterShadowIdAgent". The process has one active id, so shadow maps are
// drawn one after the other, on one thread.
class FilterShadowIdAgent : public AAgent {
 public:
  static void setActiveShadowId(const IString& id) { myActiveShadowId = id; }

  IClone* Clone() override { return new FilterShadowIdAgent; }
  EAgentControl Visit(ADrawContext& context, QVR::Graphics::TraversalState* state,
                      IWorldIterator** children) override;

 private:
  static IString myActiveShadowId;
};

}  // namespace krDrawBridge
