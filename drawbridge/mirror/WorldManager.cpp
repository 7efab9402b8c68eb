#include "drawbridge/mirror/WorldManager.h"

#include <algorithm>
#include <cstdio>

#include "drawbridge/mirror/Consolidation.h"
#include "drawbridge/nodes/GroupNode.h"
#include "drawbridge/nodes/LeafNodes.h"
#include "drawbridge/nodes/LodNode.h"
#include "krOS/Environment.h"
#include "qvr/Convert.h"
#include "qvr/WorldWalk.h"

namespace krDrawBridge {

WorldManager::WorldManager() {
  bool low = false;
  krOS::GetEnv(u"LUMIVIST_USE_LOW_CONSOLIDATION_THRESHOLD", low, false);
  m_thresholds = low ? Thresholds{1.0f, 1.2f, 0, 0} : Thresholds{0.8f, 0.95f, 0.35f, 0.25f};
}

void WorldManager::setWorld(WorldType type, int view, IWorld* world) {
  if (world)
    m_managers[{type, view}] = createObjectManager(type, world);
  else
    m_managers.erase({type, view});
}

kr::Reference<UpdateObjectManager> WorldManager::createObjectManager(WorldType, IWorld* world) {
  return new UpdateObjectManager(world);
}

UpdateObjectManager* WorldManager::findObjectManager(const WorldKey& key) const {
  const auto found = m_managers.find({key.first, key.second});
  return found == m_managers.end() ? nullptr : found->second.get();
}

IWorld* WorldManager::getWorld(WorldType type, int view) const {
  UpdateObjectManager* manager = findObjectManager({type, view});
  return manager ? manager->World() : nullptr;
}

kr::Reference<UpdateObjectManager> WorldManager::getObjectManager(const WorldKey& key) const {
  return findObjectManager(key);
}

kr::Reference<UpdateObjectManager> WorldManager::getObjectManager(const krScene::Node& node) const {
  const QVRBridge* bridge = QVRBridge::of(node);
  return bridge ? bridge->getObjectManager() : nullptr;
}

// The node gets its bridge last, so that its listeners find that complete.
bool WorldManager::addToWorld(krScene::Node& node, ARenderNode& renderNode) {
  if (QVRBridge::of(node)) return false;
  const kr::Reference<QVRBridge> bridge = queryAs<LodNode>(&renderNode)
                                              ? new QVRLodBridge(node, renderNode)
                                              : new QVRBridge(node, renderNode);
  bridge->setObjectManager(getObjectManager(getWorldKey(node)));
  bridge->getObjectManager()->AddNode(&renderNode);
  node.setBridge(bridge);
  if (m_newNodes) m_newNodes->emplace_back(&renderNode);
  return true;
}

QVRBridge* WorldManager::getBridge(krScene::Node& node) {
  QVRBridge* bridge = QVRBridge::of(node);
  if (!bridge) return nullptr;
  UpdateObjectManager* manager = findObjectManager(getWorldKey(node));
  if (bridge->getObjectManager() != manager) {
    bridge->getObjectManager()->RemoveNode(bridge->getRenderNode());
    manager->AddNode(bridge->getRenderNode());
    bridge->setObjectManager(manager);
    bridge->setOutdated(true);
    if (m_newNodes) m_newNodes->emplace_back(bridge->getRenderNode());
  }
  return bridge;
}

WorldManager::RenderNodes WorldManager::takeNewNodes() {
  if (!m_newNodes) m_newNodes.emplace();
  return std::exchange(*m_newNodes, {});
}

ARenderNode* WorldManager::getRenderNode(krScene::Node& node) {
  const QVRBridge* bridge = getBridge(node);
  return bridge ? bridge->getRenderNode() : nullptr;
}

void WorldManager::syncChanges() {
  for (const auto& [key, manager] : m_managers) manager->SyncChanges();
}

void WorldManager::reset() {
  for (const auto& [key, manager] : m_managers) manager->detachAll();
}

std::vector<kr::Reference<krScene::Node>> WorldManager::takeUnlinked() {
  std::vector<kr::Reference<krScene::Node>> nodes;
  for (const auto& [key, manager] : m_managers) manager->takeUnlinked(nodes);
  return nodes;
}

void WorldManager::setGeometryConverter(kr::Reference<KrToQVRGeometryConverter> converter) {
  m_converter = std::move(converter);
}

// Consolidation

void WorldManager::updateConsolidation() { sendConsolidation(false); }

void WorldManager::sendConsolidation(bool atOnce) {
  const bool consolidate = m_useConsolidation && shouldConsolidate();
  const bool changed = std::exchange(m_consolidating, consolidate) != consolidate;
  for (const auto& [key, manager] : m_managers)
    if (manager->isConsolidationPending(changed)) manager->resendConsolidation(consolidate, atOnce);
}

// What is drawn by itself stays on the device, where a small mesh takes kilobytes. A few can wait
// for the next frame, so that edits don't merge twice.
void WorldManager::mergeNewGeometry() {
  constexpr int kMany = 1000;
  int count = 0;
  for (const auto& [key, manager] : m_managers) count += manager->takeNewGeometryCount();
  if (m_useConsolidation && count >= kMany) sendConsolidation(true);
}

// Without any nodes the ratio is not a number, and neither starts nor stops anything.
bool WorldManager::shouldConsolidate() const {
  ConsolidatedWorld::Statistics sum;
  for (const auto& [key, manager] : m_managers)
    if (auto* world = queryAs<ConsolidatedWorld>(manager->World())) {
      const ConsolidatedWorld::Statistics statistics = world->collectStatistics();
      sum.bytes += statistics.bytes;
      sum.consolidated += statistics.consolidated;
      sum.excluded += statistics.excluded;
    }
  const std::uint64_t used = ObjModel::mMemoryMonitor->GetUsedDeviceMemory();
  const float size = ObjModel::mMemoryMonitor->GetDeviceMemorySize();
  const float ratio = float(sum.consolidated) / float(sum.consolidated + sum.excluded);
  if (m_consolidating)
    return !(used / size > m_thresholds.stopMemory || ratio < m_thresholds.stopRatio);
  return (sum.bytes + used) / size < m_thresholds.startMemory && ratio > m_thresholds.startRatio;
}

bool WorldManager::isConsolidationDone() const {
  return std::ranges::none_of(
      m_managers, [](const auto& entry) { return entry.second->isConsolidationPending(false); });
}

// Listings

namespace {

IString nameOf(ARenderNode& node) {
  if (const auto* image = queryAs<ImageNode>(&node)) return image->label();
  if (const auto* text = queryAs<TextNode>(&node))
    return IString(u"\"") + text->TextData().String() + u"\"";
  if (const auto* leaf = queryAs<RenderNode>(&node)) return leaf->getName();
  if (const auto* group = queryAs<GroupNode>(&node)) return group->getName();
  return {};
}

// Looks through cells, but not into groups.
template <class Visit>
void forEachTopNode(IWorldIterator* iterator, const Visit& visit) {
  const krQVR::IteratorPtr nodes(iterator);
  while (ISpatialNode* node = nodes ? nodes->MoveNext() : nullptr)
    if (node->IsCell())
      forEachTopNode(node->GetIterator(), visit);
    else
      visit(*queryAs<ARenderNode>(node));
}

}  // namespace

void WorldManager::printWorlds(bool showAll) const {
  printWorld(kDefaultWorld, 0, u"Default", showAll);
  printWorld(kDynamicWorld, 0, u"Dynamic", showAll);
  printWorld(kOverlayWorld, 0, u"Overlay", showAll);
  printWorld(kUnderlayWorld, 0, u"Underlay", showAll);
  printWorld(kOffscreenWorld, 0, u"Offscreen", showAll);
  printWorld(kLocatorWorld, 0, u"Locators", showAll);
}

void WorldManager::printWorld(WorldType type, int view, const IString& label, bool showAll) const {
  IWorld* world = getWorld(type, view);
  if (!world) {
    std::printf("%s: World does not exist.\n", label.asUTF8());
  } else if (world->Count() == 0) {
    std::printf("%s: World is empty.\n", label.asUTF8());
  } else {
    std::printf("%s\n", label.asUTF8());
    forEachTopNode(world->GetIterator(),
                   [&](ARenderNode& node) { printNode(node, u"\t", showAll); });
  }
  std::fflush(stdout);
}

void WorldManager::printNode(ARenderNode& node, const IString& indent, bool showAll) {
  const IString name = nameOf(node);
  if (!showAll && name.isEmpty()) return;
  const IString kind =
      IString(node.Flags() & kNodeHidden ? u"-" : u"+") + krQVR::UStringToIString(node.ClassName());
  std::printf("%s%-15s %s\n", indent.asUTF8(), kind.asUTF8(), name.asUTF8());

  const IString deeper = indent + u"\t";
  if (node.WorldMatrix()) printMatrix(*node.WorldMatrix(), deeper);
  forEachTopNode(node.GetIterator(),
                 [&](ARenderNode& child) { printNode(child, deeper, showAll); });
}

// Transposed, so that the translation is the last column.
void WorldManager::printMatrix(const SharedMatrix& matrix, const IString& indent) {
  const mat4<float>& m = matrix.mMatrix.mMatrix;
  int widths[4] = {};
  for (int i = 0; i < 16; ++i)
    widths[i / 4] = std::max(widths[i / 4], std::snprintf(nullptr, 0, "%.2f", m[i]));
  for (int j = 0; j < 3; ++j)
    std::printf("%s| %*.2f  %*.2f  %*.2f  %*.2f |\n", indent.asUTF8(), widths[0], m[j], widths[1],
                m[4 + j], widths[2], m[8 + j], widths[3], m[12 + j]);
  std::fflush(stdout);
}

}  // namespace krDrawBridge
