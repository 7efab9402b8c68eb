#pragma once

#include "drawbridge/mirror/Consolidation.h"
#include "viewing/render/Types.h"

namespace krViewing {

struct Substitution {
  enum Items { kAllItems, kNotTransparent, kOpaque };  // an item without effect is neither

  EffectInstance* effect;
  Items items = kAllItems;
};

// Gives the state, in place of the items of its node, pooled items that draw the same geometry with
// another effect. False when the node keeps no items.
bool substituteItems(ADrawContext& context, TraversalState& state, IWorldIterator** children,
                     const Substitution& substitution);

// What a node that stands for merged ones knows about them; null for any other.
const krDrawBridge::BucketKey* bucketKeyOf(const ARenderNode* node);

// Takes a pass's own effect out of the way, so that the substitutes' effects count.
class OverrideSuspendingAgent : public AAgent {
 public:
  bool BeginPass(ADrawContext& context, IWorld*, bool) override;
  void EndPass(ADrawContext& context, IWorld*) override;

 private:
  AutoPtr<EffectInstance> m_suspended;
};

}  // namespace krViewing
