#include "drawbridge/mirror/NodeCountAgent.h"

#include "drawbridge/nodes/GlobalLODStrategy.h"

namespace krDrawBridge {

EAgentControl NodeCountAgent::Visit(ADrawContext& context, QVR::Graphics::TraversalState* state,
                                    IWorldIterator** children) {
  static UString* const kConsolidatedNode = Intern(u"ConsolidatedNode");
  ARenderNode* node = state->RenderNode();
  if (!node) return kSkipNode;
  if (!node->IsOriginal()) {
    state->Level(0, GlobalLODStrategy::GlobalLOD());
    state->Level(1, GlobalLODStrategy::GlobalLOD());
    node->RealizeNode(context, *state, children);
  }
  if (node->ClassName() == kConsolidatedNode)
    ++m_consolidatedCount;
  else if (queryAs<RenderNode>(node) || queryAs<GeometryNode>(node))
    ++m_nodeCount;
  return kSkipNode;
}

}  // namespace krDrawBridge
