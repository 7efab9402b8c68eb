#include "drawbridge/mirror/LumivistWorldManager.h"

#include <algorithm>
#include <bit>

#include "drawbridge/mirror/Consolidation.h"
#include "drawbridge/mirror/RenderLists.h"
#include "qvr/WorldWalk.h"

namespace krDrawBridge {

namespace {

using krScene::Node;

constexpr WorldType kFixedWorlds[] = {kUnderlayWorld,         kOverlayWorld,     kManipulatorWorld,
                                      kOffscreenWorld,        kSceneWidgetWorld, kUnplacedWorld,
                                      kUnplacedRayTracedWorld};
constexpr WorldType kViewWorlds[] = {kDefaultWorld, kEnvironmentWorld, kLocatorWorld,
                                     kCrossSectionWorld, kCrossSectionOutlineWorld};
constexpr unsigned kViewBits = 0x1F;

// The first property that a node has decides.
constexpr std::pair<Node::WorldType, WorldType> kWorldOfProperty[] = {
    {Node::kUnderlay, kUnderlayWorld},
    {Node::kEnvironment, kEnvironmentWorld},
    {Node::kOverlay, kOverlayWorld},
    {Node::kOffscreen, kOffscreenWorld},
    {Node::kCrossSection, kCrossSectionWorld},
    {Node::kCrossSectionOutline, kCrossSectionOutlineWorld},
    {Node::kManipulator, kManipulatorWorld},
    {Node::kLocator, kLocatorWorld},
    {Node::kSceneWidget, kSceneWidgetWorld},
};

WorldType worldTypeOf(const Node& node) {
  for (const auto& [property, type] : kWorldOfProperty)
    if (node.hasProperty(property)) return type;
  return kDefaultWorld;
}

bool isRayTraced(WorldType type) {
  return type == kDefaultWorld || type == kEnvironmentWorld || type == kUnplacedRayTracedWorld;
}

IWorld* newWorld(WorldType type) {
  using QVR::Brixtel::BrixtelWorldWrapper;
  if (type == kDefaultWorld) return new BrixtelWorldWrapper<ConsolidatedWorld>(new BucketKey);
  if (isRayTraced(type)) return new BrixtelWorldWrapper<SimpleRenderList>;
  if (type == kOverlayWorld) return new SortedRenderList;
  return new ARenderList;
}

}  // namespace

LumivistWorldManager::LumivistWorldManager(ADrawContext* context) : m_context(context) {
  BSPCell::msMeanWidthMinCellCapacity = 96;
}

void LumivistWorldManager::createWorlds(int view) {
  if (getWorld(kDefaultWorld, view)) return;
  if (view == 0)
    for (const WorldType type : kFixedWorlds) setWorld(type, 0, newWorld(type));
  for (const WorldType type : kViewWorlds) setWorld(type, view, newWorld(type));
  placeNodesAgain(kUnplacedWorld, 0);
  placeNodesAgain(kUnplacedRayTracedWorld, 0);
}

void LumivistWorldManager::destroyWorlds(int view) {
  const auto destroy = [&](WorldType type) {
    placeNodesAgain(type, view);
    setWorld(type, view, nullptr);
  };
  if (view == 0) std::ranges::for_each(kFixedWorlds, destroy);
  std::ranges::for_each(kViewWorlds, destroy);
}

// A node changes its world when the update visits it. Listeners may edit the scene, so the nodes
// are collected first.
void LumivistWorldManager::placeNodesAgain(WorldType type, int view) {
  std::vector<kr::Reference<Node>> nodes;
  krQVR::forEachNode(getWorld(type, view), [&](ARenderNode& node) {
    if (const QVRBridge* bridge = QVRBridge::of(node)) nodes.emplace_back(bridge->getSceneNode());
  });
  for (const kr::Reference<Node>& node : nodes) node->setDirty(Node::kDirtyIsVisible);
}

WorldKey LumivistWorldManager::getWorldKey(const Node& node) {
  WorldKey key(worldTypeOf(node), 0);
  if (std::ranges::find(kViewWorlds, key.first) != std::end(kViewWorlds)) {
    const unsigned views = node.getVisibilityMask() & kViewBits;
    key.second = views ? std::countr_zero(views) : -1;
  }
  if (findObjectManager(key)) return key;
  return {isRayTraced(key.first) ? kUnplacedRayTracedWorld : kUnplacedWorld, 0};
}

kr::Reference<UpdateObjectManager> LumivistWorldManager::createObjectManager(WorldType type,
                                                                             IWorld* world) {
  if (!isRayTraced(type)) return WorldManager::createObjectManager(type, world);
  auto* manager = new BrixtelUpdateObjectManager(world, type);
  manager->DrawContext(m_context);
  manager->Delegation(m_rtUpdateMode);
  return manager;
}

void LumivistWorldManager::setRTUpdateMode(bool on) {
  m_rtUpdateMode = on;
  for (const auto& [key, manager] : m_managers)
    if (auto* traced = dynamic_cast<BrixtelUpdateObjectManager*>(manager.get()))
      traced->Delegation(on);
}

}  // namespace krDrawBridge
