/*
 * Draws a node's items with its selection effect, and skips a node that has no such effect or
 * keeps no items.
 */
#include "viewing/agents/SelectionSwapAgent.h"

#include "viewing/agents/SubstituteItems.h"

namespace krViewing {
namespace {

EffectInstance* highlightOf(ARenderNode* node) {
  // The node's own answer is final: when it is null, the bucket key is not asked.
  if (const auto* own = queryAs<krDrawBridge::RenderNode>(node)) return own->SelectionEffectInst();
  const krDrawBridge::BucketKey* const key = bucketKeyOf(node);
  return key ? key->SelectionEffect() : nullptr;
}

}  // namespace

EAgentControl SelectionSwapAgent::Visit(ADrawContext& context, TraversalState* state,
                                        IWorldIterator** children) {
  EffectInstance* const effect = highlightOf(state->RenderNode());
  return effect && substituteItems(context, *state, children, {effect}) ? kNextAgent : kSkipNode;
}

}  // namespace krViewing
