/*
 * Replaces a node's items with ones that draw by its effect for normals, depths and ids, and
 * numbers those of a node without an id.
 */
#include "viewing/agents/ClipNormalDepthObjectIDAgent.h"

namespace krViewing {

EAgentControl ClipNormalDepthObjectIDAgent::Visit(ADrawContext& context, TraversalState* state,
                                                  IWorldIterator** children) {
  const auto* const node = queryAs<krDrawBridge::RenderNode>(state->RenderNode());
  if (!node) return kSkipNode;
  EffectInstance* const effect = node->NPRNormalDepthIDInst();
  if (!effect) return kSkipSubtree;
  if (substituteItems(context, *state, children, {effect})) {
    if (node->ObjectID() == krDrawBridge::kNoObjectID) {
      // Counts from 1 to 0xFFFFFF and then from 1 again, as 0xFFFFFF % 0xFFFFFF + 1 is 1; 0 is not
      // given out.
      m_number = m_number % kMostNumbers + 1;
      for (int i = 0; i < state->ItemCount(); ++i) state->Item(i)->ObjectID(m_number);
    }
    return kNextAgent;
  }
  return node->Attributes() ? kSkipNode : kSkipSubtree;
}

}  // namespace krViewing
