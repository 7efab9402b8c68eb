/*
 * Lets a traversal draw only the render nodes that carry the active shadow id, which must be set
 * before the pass; a state without a render node is skipped.
 */
#include "drawbridge/shadows/FilterShadowIdAgent.h"

#include "drawbridge/mirror/Consolidation.h"

namespace krDrawBridge {
namespace {

bool castsShadow(ARenderNode& node, const IString& id) {
  if (const RenderNode* own = queryAs<RenderNode>(&node)) return own->HasShadowId(id);
  // A consolidated node has its ids in the attached bucket key; without one it casts nothing.
  if (!(node.Flags() & kNodeConsolidated)) return false;
  const auto* key = queryAs<BucketKey>(
      static_cast<BaseBucketKey*>(node.GetAttachmentVoidData(BaseBucketKey::InterfaceID())));
  return key && key->HasShadowId(id);
}

}  // namespace

IString FilterShadowIdAgent::myActiveShadowId;

EAgentControl FilterShadowIdAgent::Visit(ADrawContext&, QVR::Graphics::TraversalState* state,
                                         IWorldIterator**) {
  ARenderNode* const node = state->RenderNode();
  return node && castsShadow(*node, myActiveShadowId) ? kNextAgent : kSkipNode;
}

}  // namespace krDrawBridge
