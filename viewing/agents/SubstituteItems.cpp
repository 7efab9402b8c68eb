/*
 * Holds what the agents that swap effects share. A node's cached items are read, and for each
 * wanted one a pooled item with the same geometry and id but another effect is added to the state.
 * The base class sets the pass's own effect aside at its beginning and puts it back at its end, so
 * the two calls must come in pairs.
 */
#include "viewing/agents/SubstituteItems.h"

#include "drawbridge/nodes/RenderItems.h"

namespace krViewing {
namespace {

bool isAmong(Substitution::Items items, const IRenderItem& item, const ADrawContext& context) {
  if (items == Substitution::kAllItems) return true;
  const EffectInstance* const effect = item.EffectInst();
  return effect ? !effect->IsTransparent(context, nullptr) : items == Substitution::kNotTransparent;
}

}  // namespace

bool substituteItems(ADrawContext& context, TraversalState& state, IWorldIterator** children,
                     const Substitution& substitution) {
  ARenderNode& node = *state.RenderNode();
  // Comes before the attributes are read, since realizing the node may change them.
  if (!node.IsOriginal()) node.RealizeNode(context, state, children);
  if (!node.Attributes()) return false;
  const CacheContainer* const items = node.Attributes()->GetCacheContainer(
      AttributeLODList::BaseDataID(), AttributeLODList::UnstylizedID(), state.Level(1));
  if (!items) return false;

  for (int i = 0; i < items->Count(); ++i) {
    const IRenderItem* const item = queryAs<RenderItem>(items->At(i));
    if (!item || !isAmong(substitution.items, *item, context)) continue;
    auto* const substitute = new krDrawBridge::PooledRenderItem;
    substitute->RenderGeometry(item->RenderGeometry());
    substitute->EffectInst(substitution.effect);
    substitute->ObjectID(item->ObjectID());
    state.AddItem(substitute);
  }
  // Says that the node keeps items, not that one of them was wanted.
  return true;
}

const krDrawBridge::BucketKey* bucketKeyOf(const ARenderNode* node) {
  if (!node || !(node->Flags() & kNodeConsolidated)) return nullptr;
  // The attachment comes as an untyped pointer, so it is cast to the type it is filed under before
  // the query for the derived one.
  return queryAs<krDrawBridge::BucketKey>(
      static_cast<BaseBucketKey*>(node->GetAttachmentVoidData(BaseBucketKey::InterfaceID())));
}

bool OverrideSuspendingAgent::BeginPass(ADrawContext& context, IWorld*, bool) {
  // Held here for the length of the pass, as the context lets go of it below.
  m_suspended = context.OverrideEffectInstance();
  context.Invalidate(2);
  context.OverrideEffectInstance(nullptr);
  return true;
}

void OverrideSuspendingAgent::EndPass(ADrawContext& context, IWorld*) {
  context.Invalidate(2);
  context.OverrideEffectInstance(m_suspended);
  m_suspended = nullptr;
}

}  // namespace krViewing
