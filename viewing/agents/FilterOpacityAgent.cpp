/*
 * Takes opaque items out of the state, and skips a node that has none left.
 */
#include "viewing/agents/FilterOpacityAgent.h"

#include "viewing/agents/SubstituteItems.h"

namespace krViewing {

EAgentControl FilterOpacityAgent::Visit(ADrawContext& context, TraversalState* state,
                                        IWorldIterator**) {
  if (!state->RenderNode()) return kNextAgent;
  const krDrawBridge::BucketKey* const key = bucketKeyOf(state->RenderNode());
  const int nodeId = key ? key->ObjectID() : krDrawBridge::kNoObjectID;
  // Goes backwards, so that taking an item out does not shift those still to be checked.
  for (int i = state->ItemCount(); i-- > 0;) {
    const IRenderItem& item = *state->Item(i);
    // The id of a merged node, if it has one, counts for all its items.
    const int id = nodeId == krDrawBridge::kNoObjectID ? item.ObjectID() : nodeId;
    const EffectInstance* const effect = item.EffectInst();
    if (id != -1 && effect && !effect->IsTransparent(context, nullptr)) state->ExtractItem(i);
  }
  return state->ItemCount() > 0 ? kNextAgent : kSkipNode;
}

}  // namespace krViewing
