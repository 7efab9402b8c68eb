// Hands the paging thread's changes over to the thread of the graph.
#include <mutex>
#include <vector>

#include "scene/node/Node.h"
#include "scene/node/keepAlive.h"
#include "support/paging/GeometryDataManager.h"

namespace krScene {
namespace {

struct PagedData {
  kr::Reference<kr::Thing> held;
  krSupport::OwnedObject* data;
};

struct Mailbox {
  std::mutex mutex;
  std::vector<PagedData> waiting;
  std::function<void()> wake;
};

Mailbox& mailbox() {
  static Mailbox& box = *new Mailbox;  // the paging thread may outlive static objects
  return box;
}

}  // namespace

bool Node::deferPagedData(kr::Thing& data, krSupport::OwnedObject& asOwned) {
  if (!krSupport::GeometryDataManager::onWorkerThread()) return false;
  Mailbox& box = mailbox();
  const std::lock_guard lock(box.mutex);
  // All owners of the data come here in a row.
  if (!box.waiting.empty() && box.waiting.back().data == &asOwned) return true;
  box.waiting.push_back({&data, &asOwned});
  if (box.waiting.size() == 1 && box.wake) box.wake();
  return true;
}

void Node::setPagedDataCallback(std::function<void()> callback) {
  const std::lock_guard lock(mailbox().mutex);
  mailbox().wake.swap(callback);
}

// Not through dirtyOwners, which holds the data's mutex: a handler that waits for the paging
// thread would wait for ever if that one wanted the same data.
void Node::announcePagedData() {
  std::vector<PagedData> waiting;
  {
    const std::lock_guard lock(mailbox().mutex);
    waiting.swap(mailbox().waiting);
  }
  for (const auto& [held, data] : waiting) {
    std::vector<kr::Reference<Node>> nodes;
    for (int i = 0; i < data->getOwnerCount(); ++i)
      nodes.push_back(keepAlive(dynamic_cast<Node*>(data->getOwner(i))));
    for (const auto& node : nodes)
      if (node && data->hasOwner(node.get())) node->onOwnedObjectDirty(data);
  }
}

}  // namespace krScene
