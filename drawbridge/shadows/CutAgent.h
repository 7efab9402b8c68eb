#pragma once

#include <map>
#include <vector>

#include "drawbridge/Types.h"

namespace krDrawBridge {

// For passes that draw everything with one effect, such as the depths of a shadow map: leaves out
// what clip planes and boxes cut off in the picture.
class CutAgent : public AAgent {
 public:
  IClone* Clone() override { return new CutAgent; }
  bool BeginPass(ADrawContext&, IWorld*, bool) override;
  EAgentControl Visit(ADrawContext& context, QVR::Graphics::TraversalState* state,
                      IWorldIterator** children) override;

  static bool isCut(EffectInstance* effect);

 private:
  // Of the pass, by the values of the clips: most items share them.
  std::map<std::vector<float>, AutoPtr<EffectInstance>> m_effects;
};

}  // namespace krDrawBridge
