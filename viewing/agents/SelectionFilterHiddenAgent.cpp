/*
 * Skips a node together with its subtree as soon as one of three flags is set; visits without a
 * render node pass.
 */
#include "viewing/agents/SelectionFilterHiddenAgent.h"

namespace krViewing {

EAgentControl SelectionFilterHiddenAgent::Visit(ADrawContext&, TraversalState* state,
                                                IWorldIterator**) {
  constexpr unsigned kUnpickable = kNodeHidden | kNodeConsolidated | kNodeNeverPicked;
  const ARenderNode* const node = state->RenderNode();
  return node && (node->Flags() & kUnpickable) ? kSkipSubtree : kNextAgent;
}

}  // namespace krViewing
