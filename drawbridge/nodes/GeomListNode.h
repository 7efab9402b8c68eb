#pragma once

#include "drawbridge/geometry/SharedGeomList.h"
#include "drawbridge/nodes/RenderNode.h"

namespace krDrawBridge {

// What mesh and level-of-detail nodes share: one render item for each geometry of a list. The items
// are BackFrontRenderItems, unless LUMIVIST_DISABLE_NEW_TRANSPARENCY is true when the process makes
// its first such node.
class GeomListNode : public RenderNode {
 public:
  int GetRenderItemIndex(IRenderItem* item) override;  // its place in the list, or -1
  EffectInstance* CommonEffect() const override { return EffectInst(); }

 protected:
  GeomListNode();
  GeomListNode(const GeomListNode&) = default;

  void buildItems(const GeomList* list);
  void giveItemsTheirEffect();

  // A null list counts as empty.
  static SBox3 modelBox(const GeomList* list);
  static bool isTooLargeToMerge(const GeomList* list);
};

}  // namespace krDrawBridge
