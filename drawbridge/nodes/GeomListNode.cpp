#include "drawbridge/nodes/GeomListNode.h"

#include "drawbridge/nodes/RenderItems.h"
#include "krOS/Environment.h"

namespace krDrawBridge {

namespace {

bool usesPlainItems() {
  static const bool sPlain = [] {
    bool disabled = false;
    krOS::GetEnv(u"LUMIVIST_DISABLE_NEW_TRANSPARENCY", disabled, false);
    return disabled;
  }();
  return sPlain;
}

}  // namespace

GeomListNode::GeomListNode() { usesPlainItems(); }

int GeomListNode::GetRenderItemIndex(IRenderItem* item) {
  const CacheContainer* all = items();
  for (int i = 0; all && i < all->Count(); ++i)
    if (all->At(i) == item) return i;
  return -1;
}

void GeomListNode::buildItems(const GeomList* list) {
  dropItems();
  for (int i = 0; list && i < list->Count(); ++i) {
    IRenderItem* item = usesPlainItems() ? new QVR::Devices::RenderItem : new BackFrontRenderItem;
    item->RenderGeometry(list->At(i));
    addItem(item);
  }
  SetFlag(kNodeItemsBuilt);
  ClearFlag(kNodeItemsReady);
}

void GeomListNode::giveItemsTheirEffect() {
  if (Flags() & kNodeItemsReady) return;
  const CacheContainer* all = items();
  for (int i = 0; all && i < all->Count(); ++i) {
    all->At(i)->EffectInst(EffectInst());
    ValidateRenderItem(all->At(i));
  }
  SetFlag(kNodeItemsReady);
}

SBox3 GeomListNode::modelBox(const GeomList* list) {
  SBox3 box;
  for (int i = 0; list && i < list->Count(); ++i) box.IncludeBox(list->At(i)->ModelBox());
  return box;
}

bool GeomListNode::isTooLargeToMerge(const GeomList* list) {
  const int limit = LODConsolidationOption::Instance()->mPrimitiveLimit;
  for (int i = 0; list && i < list->Count(); ++i)
    if (list->At(i)->PrimitiveCount() > limit) return true;
  return false;
}

}  // namespace krDrawBridge
