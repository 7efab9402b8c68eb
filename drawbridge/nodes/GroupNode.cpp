#include "drawbridge/nodes/GroupNode.h"

#include "drawbridge/nodes/ChangePackets.h"
#include "qvr/WorldWalk.h"

namespace krDrawBridge {

IChangePacket* GroupNode::NewChangePacket() { return new GroupNodeChangePacket(this); }

SBox3 GroupNode::WorldBox() {
  const SBox3 box = ComputeWorldBox();
  if (box.IsEmpty())
    ClearFlag(kNodeBoxValid);
  else
    WorldBox(box);
  return box;
}

SBox3 GroupNode::ComputeWorldBox() {
  SBox3 box;
  if (const krQVR::IteratorPtr children{GetIterator(kStoredOrder)})
    while (ISpatialNode* child = children->MoveNext()) box.IncludeBox(child->WorldBox());
  if (WorldMatrix()) box.TransformAndRebox(*WorldMatrix());
  return box;
}

}  // namespace krDrawBridge
