/*
 * Stands in for a node's opaque items with ones that draw by its normal and depth effect, which
 * comes from the node itself or from the bucket key of a merged one.
 */
#include "viewing/agents/ClipNormalDepthAgent.h"

namespace krViewing {
namespace {

EffectInstance* normalDepthEffectOf(ARenderNode* node) {
  if (const auto* own = queryAs<krDrawBridge::RenderNode>(node)) return own->SSAONormalDepthInst();
  const krDrawBridge::BucketKey* const key = bucketKeyOf(node);
  return key ? key->NormalDepthEffect() : nullptr;
}

}  // namespace

EAgentControl ClipNormalDepthAgent::Visit(ADrawContext& context, TraversalState* state,
                                          IWorldIterator** children) {
  EffectInstance* const effect = normalDepthEffectOf(state->RenderNode());
  if (!effect) return kSkipNode;
  // True even when no item was opaque; such a node goes on with nothing added.
  return substituteItems(context, *state, children, {effect, Substitution::kOpaque}) ? kNextAgent
                                                                                     : kSkipNode;
}

}  // namespace krViewing
