#pragma once

#include <map>
#include <unordered_map>
#include <utility>
#include <vector>

#include "drawbridge/Types.h"

namespace krDrawBridge {

// For passes that draw everything with one effect, such as the depths of a shadow map: leaves out
// what clip planes and boxes cut off in the picture, and the openings of leaves, fences and
// perforated sheets. A surface that is clear by its picture's alpha is open below a half.
class CutAgent : public AAgent {
 public:
  IClone* Clone() override { return new CutAgent; }
  bool BeginPass(ADrawContext&, IWorld*, bool) override;
  EAgentControl Visit(ADrawContext& context, QVR::Graphics::TraversalState* state,
                      IWorldIterator** children) override;

  static bool isCut(EffectInstance* effect);

 private:
  bool hasOpenings(const EffectInstance& effect);

  // The effects of a pass, by the effect that has the openings, or null, and the values of the
  // clips: most items share them.
  std::map<std::pair<const EffectInstance*, std::vector<float>>, AutoPtr<EffectInstance>> m_effects;
  std::unordered_map<const ARenderEffect*, bool> m_haveOpenings;
};

}  // namespace krDrawBridge
