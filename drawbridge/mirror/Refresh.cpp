#include "drawbridge/mirror/Refresh.h"

#include <algorithm>

#include "drawbridge/effects/EffectFactory.h"
#include "drawbridge/mirror/NodeCountAgent.h"
#include "drawbridge/mirror/UpdateVisitor.h"
#include "drawbridge/shadows/ShadowManager.h"
#include "krAbsent/Imports.h"
#include "krOS/Environment.h"
#include "scene/outlines/OutlineGeometryGenerator.h"
#include "support/application/PerformanceMonitor.h"

namespace krDrawBridge {

using krScene::Node;
using krSupport::PerformanceMonitor;

namespace {

void unlinkBridges(const Node& node) {
  if (QVRBridge* bridge = QVRBridge::of(node)) bridge->onUnlinked();
  for (const kr::Reference<Node>& child : node.getChildren()) unlinkBridges(*child);
}

}  // namespace

Refresh::Refresh() { krOS::GetEnv(u"LUMIVIST_USE_CONSOLIDATION", m_useConsolidation, true); }

// What ends here may ask for the singleton, so the members are emptied while it is whole.
Refresh::~Refresh() {
  releaseDevice();
  m_dynamicTextures.reset();
}

void Refresh::releaseDevice() {
  if (m_worlds) m_worlds->reset();
  stopIgnoringIdleMode();
  m_effects.reset();
  m_shadows.reset();
  m_worlds.reset();
  if (m_dynamicTextures) m_dynamicTextures->releaseUploads();
  for (NodeRef* root : {&m_modelRoot, &m_backplateRoot, &m_scene, &m_overlayRoot}) root->reset();
  m_context = nullptr;
  m_rtEnabled = m_rtUpdateMode = false;
}

void Refresh::replaceRoot(NodeRef& held, const NodeRef& root) {
  if (root == held) return;
  if (held) unlinkBridges(*held);
  held = root;
  if (root) root->setAllDirty(true);
}

kr::Reference<krScene::ImageGeometry> Refresh::getBackplateImageNode() const {
  if (!m_backplateRoot) return nullptr;
  return dynamic_cast<krScene::ImageGeometry*>(m_backplateRoot->getChild(0).get());
}

void Refresh::setVirtualDevice(AVirtualDevice* device, ADrawContext* context) {
  KR_CHECK(device);
  if (m_worlds) m_worlds->reset();
  m_context = context;
  m_worlds = new LumivistWorldManager(context);
  m_worlds->setUseConsolidation(m_useConsolidation);
  m_worlds->createWorlds(0);
  m_dynamicTextures = new DynTextureManager(*device);
  m_worlds->setGeometryConverter(new KrToQVRGeometryConverter(*device));
  setEffectSource(new EffectFactory(*device));
  setRTUpdateMode(false);
}

void Refresh::setEffectSource(kr::Reference<EffectSource> effects) {
  m_effects = std::move(effects);
  for (const NodeRef& root : roots())
    if (root) root->setAllDirty(true);
}

kr::Reference<ShadowManager> Refresh::getShadowManager() const { return m_shadows; }

void Refresh::setShadowManager(kr::Reference<ShadowManager> manager) { m_shadows = manager; }

void Refresh::setRTUpdateMode(bool on) {
  if (on && !m_rtUpdateMode)  // the effects made meanwhile have no ray-traced materials
    for (const NodeRef& root : roots())
      if (root) root->setDirty(Node::kDirtyAppearance);
  m_rtUpdateMode = on;
  if (m_worlds) m_worlds->setRTUpdateMode(on);
}

void Refresh::setUseConsolidation(bool on) {
  m_useConsolidation = on;
  if (m_worlds) m_worlds->setUseConsolidation(on);
}

void Refresh::reset() { krSupport::GeometryDataManager::instance().reset(); }

bool Refresh::isResetted() const {
  return krDataTranslation::ModelImportManager::instance().isResetted();
}

void Refresh::update() {
  if (!m_worlds || !m_effects) return;
  ++m_updateCount;
  Node::announcePagedData();
  krScene::OutlineGeometryGenerator::instance().update(roots());
  if (m_shadows) m_shadows->synchronize();

  UpdateVisitor visitor(*m_worlds, m_effects, m_rtUpdateMode);
  bool changed = dropUnlinked();
  changed |= synchronizeRoots(visitor);
  const bool hasSetAside = dropUnlinked();  // a collapse does that
  // New render nodes cast in this very frame, and a shadow that comes or goes marks its receivers.
  const bool shadowsMayChange = changed && m_shadows;
  if (shadowsMayChange) m_shadows->synchronize();
  if (visitor.markWaitingNodes() || hasSetAside || shadowsMayChange) {
    synchronizeRoots(visitor);
    visitor.markWaitingNodes();  // for the next frame
  }
  m_worlds->syncChanges();
  // Render items hold on to a replaced effect until they are drawn, so it is unused one frame
  // later.
  if (std::exchange(m_changedLastTime, changed) || changed)
    m_effects->clearGraphicEffectCache(false);
  updateDynamicTextures();
}

bool Refresh::isBelowRoot(const Node& node) const {
  if (m_scene == &node || m_overlayRoot == &node || m_backplateRoot == &node) return true;
  for (int i = 0; i < node.parentCount(); ++i)
    if (isBelowRoot(*node.getParent(i))) return true;
  return false;
}

// A node that has left the scene leaves the picture, even if the host still holds it. One that has
// found another place keeps its converted geometry, and inherits anew.
bool Refresh::dropUnlinked() {
  const std::vector<NodeRef> nodes = m_worlds->takeUnlinked();
  for (const NodeRef& node : nodes)
    if (isBelowRoot(*node))
      node->setDirty(Node::kDirtyIsVisible);
    else
      dropBridge(*node);
  return !nodes.empty();
}

void Refresh::dropBridge(Node& node) {
  const QVRBridge* bridge = QVRBridge::of(node);
  if (bridge && m_shadows) m_shadows->onNodeLeaves(*bridge->getRenderNode());
  node.setBridge(nullptr);
}

bool Refresh::synchronizeRoots(UpdateVisitor& visitor) {
  bool changed = false;
  for (const NodeRef& root : roots())
    if (root) changed |= synchronize(*root, visitor);
  return changed;
}

bool Refresh::synchronize(Node& root, UpdateVisitor& visitor) {
  krSupport::BoundingBox box;
  root.getBoundingBox(box);
  if (!root.isDirty() && !box.isUnbounded()) return false;
  visitor.visit(root);
  m_worlds->syncChanges();
  root.updateBoundingBox(true);
  return true;
}

// The host may change such a texture at any time without an event, so the viewer must not sleep.
void Refresh::updateDynamicTextures() {
  if (!m_dynamicTextures->mayChangePicture()) return stopIgnoringIdleMode();
  const bool former = PerformanceMonitor::instance().setIgnoreIdleMode(true);
  if (!m_formerIgnoreIdleMode) m_formerIgnoreIdleMode = former;
  m_dynamicTextures->updateAllDynamicTextures();
}

void Refresh::stopIgnoringIdleMode() {
  if (const std::optional<bool> former = std::exchange(m_formerIgnoreIdleMode, {}))
    PerformanceMonitor::instance().setIgnoreIdleMode(*former);
}

void Refresh::updateStatistics() {
  if (!m_debugConsolidation || !m_worlds || !m_effects) return;
  IWorld* world = m_worlds->getWorld(kDefaultWorld, 0);
  int original = 0, effective = 0, consolidated = 0;
  countNode(world, false, original, consolidated);
  countNode(world, true, effective, consolidated);

  PerformanceMonitor& monitor = PerformanceMonitor::instance();
  monitor.setOriginalNodeCount(original);
  monitor.setEffectiveNodeCount(effective);
  monitor.setConsolidatedNodeCount(consolidated);
  monitor.setEffectInstanceCount(m_effects->getEffectInstanceCount());
  monitor.setGraphicSchemeCount(m_effects->getGraphicSchemeCount());
}

// The draw filter passes merged geometry in place of its nodes; the other one does the opposite.
void Refresh::countNode(IWorld* world, bool drawFilter, int& total, int& consolidated) const {
  ListOfAgents agents;
  agents.AddAgent(Intern(drawFilter ? u"DrawFilterAgent" : u"ConsolidationFilterAgent"));
  const auto* counter = dynamic_cast<NodeCountAgent*>(agents.AddAgent(Intern(u"NodeCountAgent")));
  if (!counter || !m_context) return;
  APipeline pipeline;
  pipeline.Agents(agents);
  pipeline.Run(*m_context, QVR::Graphics::TraversalState::NewTraversalState(), world);
  total = counter->TotalCount();
  consolidated = counter->ConsolidatedCount();
}

}  // namespace krDrawBridge
