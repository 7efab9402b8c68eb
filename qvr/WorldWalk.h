#pragma once

#include <functional>

#include "qvr/Types.h"

namespace krQVR {

struct WorldWalk {
  bool breadthFirst = false;  // else each node is followed by those below it
  bool leavesOnly = false;    // leaves out nodes that hand out children
  ESceneFilter filter = kStoredOrder;
};

// Calls `visit` for the render nodes of a world, or for those below a node, through all groups and
// cells. Null has none. `visit` may change nodes, but not which worlds they are in.
void forEachNode(IWorld* world, const std::function<void(ARenderNode&)>& visit,
                 const WorldWalk& walk = {});
void forEachNodeBelow(ISpatialNode* node, const std::function<void(ARenderNode&)>& visit,
                      const WorldWalk& walk = {});

// An iterator that is given back when its holder ends.
struct IteratorDeleter {
  void operator()(IWorldIterator* iterator) const { iterator->Delete(); }
};
using IteratorPtr = std::unique_ptr<IWorldIterator, IteratorDeleter>;

}  // namespace krQVR
