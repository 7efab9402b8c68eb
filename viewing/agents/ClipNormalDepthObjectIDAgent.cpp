#include "viewing/agents/ClipNormalDepthObjectIDAgent.h"

namespace krViewing {

EAgentControl ClipNormalDepthObjectIDAgent::Visit(ADrawContext& context, TraversalState* state,
                                                  IWorldIterator** children) {
  const auto* const node = queryAs<krDrawBridge::RenderNode>(state->RenderNode());
  if (!node) return kSkipNode;
  EffectInstance* const effect = node->NPRNormalDepthIDInst();
  if (!effect) return kSkipSubtree;
  if (substituteItems(context, *state, children, {effect})) return kNextAgent;
  return node->Attributes() ? kSkipNode : kSkipSubtree;
}

}  // namespace krViewing
