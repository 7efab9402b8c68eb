#include "qvr/WorldWalk.h"

#include <deque>

namespace krQVR {
namespace {

// The iterators that are not at their end form a queue, or depth first a stack.
void walkFrom(IWorldIterator* top, const std::function<void(ARenderNode&)>& visit,
              const WorldWalk& walk) {
  std::deque<IteratorPtr> open;
  const auto begin = [&](IWorldIterator* nodes) {
    if (!nodes) return false;
    nodes->MoveFirst({});
    open.emplace(walk.breadthFirst ? open.end() : open.begin(), nodes);
    return true;
  };
  begin(top);
  while (!open.empty()) {
    ISpatialNode* const node = open.front()->MoveNext();
    if (!node) {
      open.pop_front();
      continue;
    }
    if (begin(node->GetIterator(walk.filter)) && walk.leavesOnly) continue;
    if (void* const found = node->GetInterface(ARenderNode::InterfaceID()))
      visit(*static_cast<ARenderNode*>(found));
  }
}

}  // namespace

void forEachNode(IWorld* world, const std::function<void(ARenderNode&)>& visit,
                 const WorldWalk& walk) {
  if (world) walkFrom(world->GetIterator(walk.filter), visit, walk);
}

void forEachNodeBelow(ISpatialNode* node, const std::function<void(ARenderNode&)>& visit,
                      const WorldWalk& walk) {
  if (node) walkFrom(node->GetIterator(walk.filter), visit, walk);
}

}  // namespace krQVR
