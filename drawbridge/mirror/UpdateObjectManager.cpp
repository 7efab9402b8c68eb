#include "drawbridge/mirror/UpdateObjectManager.h"

#include <algorithm>

#include "drawbridge/mirror/Consolidation.h"
#include "drawbridge/mirror/QVRBridge.h"
#include "drawbridge/mirror/Refresh.h"
#include "drawbridge/mirror/TraversalState.h"
#include "qvr/WorldWalk.h"

namespace krDrawBridge {

namespace {

// What the coming update changes would only be merged to be taken apart again.
bool isAboutToChange(const ARenderNode& node) {
  const QVRBridge* bridge = QVRBridge::of(node);
  return bridge && TraversalState::inheritedFlagsOf(*bridge->getSceneNode());
}

}  // namespace

void UpdateObjectManager::SyncChanges() {
  if (ChangePacketCount() == 0) return;
  if (isRayTracing() || World()->IsConsolidated()) markPackets();
  StandardObjectManager::SyncChanges();
}

// While frames are traced, only a move takes a node out of the merged geometry.
void UpdateObjectManager::markPackets() {
  const bool tracing = Refresh::exists() && Refresh::instance().getRTEnabled();
  if (!tracing && !World()->IsConsolidated()) return;
  ForEachPacket([&](IChangePacket& packet) {
    const unsigned changes = packet.Changes();
    if (World()->IsConsolidated() && (changes & kChangeGeometry)) ++m_newGeometryCount;
    if (changes == kChangeConsolidation) return;
    m_consolidationUpToDate = false;
    ++m_changedCount;
    if (changes & kChangeConsolidation) return;
    const bool leaves = !tracing || (changes & kChangeMatrix);
    packet.Changes(changes | (leaves ? kChangeConsolidation : kChangeOther));
  });
}

bool UpdateObjectManager::isConsolidationPending(bool force) {
  if (World()->IsConsolidated()) return force || !m_consolidationUpToDate;
  return isRayTracing() && !m_consolidationUpToDate;
}

// Merging a whole scene takes a second, so each frame does an eighth of it. What waits is drawn by
// itself until then. Where much has just changed, it is likely to change again, and all of it
// waits.
void UpdateObjectManager::resendConsolidation(bool consolidate, bool atOnce) {
  constexpr int kPacketsInBatch = 64, kQuicklyMerged = 2000;
  ListOfNodes nodes;
  auto* world = queryAs<ConsolidatedWorld>(World());
  const bool inSteps = world && consolidate && !atOnce;
  if (std::exchange(m_changedCount, 0) > kQuicklyMerged && inSteps) return;
  if (world) {
    world->setConsolidationEnabled(consolidate);
    world->collectNodes(nodes, !consolidate);
  } else if (const krQVR::IteratorPtr all{World()->GetIterator()}) {
    while (auto* node = queryAs<ARenderNode>(all->MoveNext())) nodes.Add(node);
  }
  int left = inSteps ? std::max(world->Count() / 8, kQuicklyMerged) : 0;
  bool isComplete = true;
  for (ARenderNode* node : nodes) {
    if (isAboutToChange(*node)) continue;
    if (inSteps && (node->Flags() & kNodeChanged) && left-- <= 0) {
      isComplete = false;
      continue;
    }
    IChangePacket* packet = node->NewChangePacket();
    packet->Changes(kChangeConsolidation);
    ChangeNode(packet);
    if (atOnce && ChangePacketCount() >= kPacketsInBatch) SyncChanges();
  }
  if (atOnce) SyncChanges();
  m_consolidationUpToDate = isComplete;
}

void UpdateObjectManager::detachAll() {
  SyncChanges();
  std::vector<kr::Reference<krScene::Node>> nodes;
  krQVR::forEachNode(World(), [&](ARenderNode& node) {
    if (const QVRBridge* bridge = QVRBridge::of(node)) nodes.emplace_back(bridge->getSceneNode());
  });
  for (const kr::Reference<krScene::Node>& node : nodes)
    if (!node->hasProperty(krScene::Node::kNodeFlag16)) node->setBridge(nullptr);
  SyncChanges();
}

void UpdateObjectManager::onDeleted(krScene::Bridge* bridge) {
  ARenderNode* node = static_cast<QVRBridge*>(bridge)->getRenderNode();
  RemoveNode(node);
  m_unlinked.SoftRemove(node);
}

void UpdateObjectManager::takeUnlinked(std::vector<kr::Reference<krScene::Node>>& nodes) {
  if (m_unlinked.Size() == 0) return;
  for (int i = 0; i < m_unlinked.Size(); ++i)
    if (const QVRBridge* bridge = m_unlinked.At(i) ? QVRBridge::of(*m_unlinked.At(i)) : nullptr)
      nodes.emplace_back(bridge->getSceneNode());
  m_unlinked.Clear();
}

}  // namespace krDrawBridge
