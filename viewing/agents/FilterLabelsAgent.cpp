/*
 * Passes image and text nodes, and visits that have no render node; any other node is skipped, but
 * not its subtree.
 */
#include "viewing/agents/FilterLabelsAgent.h"

#include "drawbridge/nodes/LeafNodes.h"

namespace krViewing {

EAgentControl FilterLabelsAgent::Visit(ADrawContext&, TraversalState* state, IWorldIterator**) {
  ARenderNode* const node = state->RenderNode();
  const bool isLabel =
      queryAs<krDrawBridge::ImageNode>(node) || queryAs<krDrawBridge::TextNode>(node);
  return !node || isLabel ? kNextAgent : kSkipNode;
}

}  // namespace krViewing
