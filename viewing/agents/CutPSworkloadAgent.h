#pragma once

#include "viewing/render/Types.h"

namespace krViewing {

// For a pass that only writes depths: draws what is not transparent with one trivial effect, so
// that no material's shader runs.
class CutPSworkloadAgent : public AAgent {
 public:
  IClone* Clone() override { return new CutPSworkloadAgent; }
  bool BeginPass(ADrawContext& context, IWorld*, bool) override;
  EAgentControl Visit(ADrawContext& context, TraversalState* state,
                      IWorldIterator** children) override;

 private:
  AutoPtr<EffectInstance> m_effect;  // made by the first pass
};

}  // namespace krViewing
