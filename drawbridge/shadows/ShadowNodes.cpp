// The nodes that cast and receive a shadow: their marks for both renderers, and their boxes. The
// cost is linear in the leaves, and is paid only when one of them has changed.
#include <algorithm>
#include <ranges>
#include <unordered_set>

#include "drawbridge/nodes/LeafNodes.h"
#include "drawbridge/shadows/CutAgent.h"
#include "drawbridge/shadows/NativeShadowCaster.h"
#include "drawbridge/shadows/ShadowManager.h"
#include "qvr/Convert.h"
#include "qvr/WorldWalk.h"
#include "scene/geometry/MeshGeometry.h"
#include "scene/lod/LodGroup.h"
#include "scene/visitors/LeafNodeCollector.h"

namespace krDrawBridge {
namespace {

using krScene::Node;

// Gives a flat box a volume to fit a camera to, which takes its corners as floats: these are exact
// to 6e-8 of where the box lies.
float leastThickness(const krLinear::Range3d& box) {
  const krLinear::Point &a = box.min, &b = box.max;
  return 1e-6f * float(std::max({std::abs(a.x), std::abs(a.y), std::abs(a.z), std::abs(b.x),
                                 std::abs(b.y), std::abs(b.z)}));
}

RenderNode* renderNodeOf(const Node& node) {
  const QVRBridge* const bridge = QVRBridge::of(node);
  return bridge ? queryAs<RenderNode>(bridge->getRenderNode()) : nullptr;
}

UpdateObjectManager* objectManagerOf(const ARenderNode& node) {
  const QVRBridge* const bridge = QVRBridge::of(node);
  return bridge ? bridge->getObjectManager().get() : nullptr;
}

// A mesh is drawn with its own matrix, which its box in the scene leaves out.
krSupport::BoundingBox boxAsDrawn(krScene::MeshGeometry& mesh) {
  krSupport::BoundingBox box;
  if (const auto data = mesh.getGeometryData()) data->getBoundingBox(box);
  krLinear::AffineMatrix world;
  mesh.getWorldTransform(world, true);
  return box.isUnbounded() ? box : box *= world;
}

// Of all levels: after an edit the group itself has the box of what was drawn before.
krSupport::BoundingBox boxOfLevels(const krScene::LodGroup& group) {
  krSupport::BoundingBox box;
  for (const kr::Reference<Node>& level : group.getChildren())
    box.unite(level->updateBoundingBox(false));
  return box;
}

// A node's box, from the scene's own data if it has any, else from what is drawn.
krLinear::Range3d boxOf(Node& node) {
  krSupport::BoundingBox box;
  const auto* const group = dynamic_cast<const krScene::LodGroup*>(&node);
  if (auto* mesh = dynamic_cast<krScene::MeshGeometry*>(&node))
    box = boxAsDrawn(*mesh);
  else if (group && !group->hasProperty(Node::kCollapsed))
    box = boxOfLevels(*group);
  else
    node.getBoundingBox(box);
  for (const bool useBridge : {false, true})
    if (box.isUnbounded()) box = node.updateBoundingBox(useBridge);
  return box;
}

// Texts, lines and points have no part in shadows, nor have markers, whose size is in pixels. What
// isn't drawn yet may have one.
bool mayHaveShadow(const Node& leaf) {
  const QVRBridge* const bridge = QVRBridge::of(leaf);
  if (!bridge) return true;
  ARenderNode* const node = bridge->getRenderNode();
  const auto* const image = queryAs<ImageNode>(node);
  return queryAs<RenderNode>(node) && !(image && image->isMarker());
}

// Hosts keep what they may bring back. A caster doesn't hear when that happens above the nodes with
// these ids, so it doesn't count there. Most leaves are shown, which is told much faster.
bool isDeleted(const Node& node, const krScene::ShadowCaster::NodeIds& ids) {
  if (node.isWorldVisible()) return false;
  return node.getIsDeleted() || (!ids.contains(node.getUniqueId()) && node.hasParents() &&
                                 isDeleted(*node.getParent(0), ids));
}

// Whether the node is one of these or lies below one.
bool isBelow(const Node& node, const krScene::ShadowCaster::NodeIds& ids) {
  if (ids.contains(node.getUniqueId())) return true;
  for (int i = 0; i < node.parentCount(); ++i)
    if (isBelow(*node.getParent(i), ids)) return true;
  return false;
}

}  // namespace

std::vector<kr::Reference<Node>> NativeShadowCaster::collectNodesFromIDs(const NodeIds& ids) {
  krScene::LeafNodeCollector collector;
  for (const IString& id : ids)
    if (const kr::Reference<Node> node = Node::getNodeById(id)) node->accept(collector);
  return {collector.leafNodes().begin(), collector.leafNodes().end()};
}

void NativeShadowCaster::await(Node& leaf) {
  m_awaited[&leaf] = {&leaf, !renderNodeOf(leaf), boxOf(leaf).isUnbounded()};
}

// Some leaves never get a render node or a box, such as a mesh without data. Asking only those that
// were missing keeps a scene at rest from fitting and drawing its shadow in every frame.
void NativeShadowCaster::lookForAwaitedNodes() {
  const auto hasChanged = [](const AwaitedLeaf& awaited) {
    const bool isGone = awaited.leaf->refs() == 1;
    return isGone || awaited.lacksRenderNode != !renderNodeOf(*awaited.leaf) ||
           awaited.lacksBox != boxOf(*awaited.leaf).isUnbounded();
  };
  if (std::ranges::none_of(std::views::values(m_awaited), hasChanged)) return;
  m_awaited.clear();
  setDirty(kDirtyCasters, true);
  setDirty(kDirtyReceivers, true);
}

// A leaf may have got another render node, as for a second level of detail.
void NativeShadowCaster::markNewNodes(const WorldManager::RenderNodes& nodes) {
  const std::pair<DirtyFlag, const NodeIds*> roles[] = {{kDirtyCasters, &getCasterNodeIds()},
                                                        {kDirtyReceivers, &getReceiverNodeIds()}};
  for (const auto& [flag, ids] : roles) {
    const auto plays = [&](const AutoPtr<ARenderNode>& node) {
      const QVRBridge* const bridge = QVRBridge::of(*node);
      return bridge && isBelow(*bridge->getSceneNode(), *ids);
    };
    if (!isDirty(flag) && std::ranges::any_of(nodes, plays)) setDirty(flag, true);
  }
}

std::vector<RenderNode*> NativeShadowCaster::renderNodesOf(const NodeIds& ids, bool onlyInView) {
  std::vector<RenderNode*> nodes;
  for (const kr::Reference<Node>& leaf : collectNodesFromIDs(ids)) {
    if (onlyInView && !(leaf->getVisibilityMask() & getVisibilityMask())) continue;
    if (!mayHaveShadow(*leaf)) continue;
    if (RenderNode* const node = renderNodeOf(*leaf))
      nodes.push_back(node);
    else
      await(*leaf);
  }
  return nodes;
}

bool NativeShadowCaster::updateShadowMapWorld() {
  const bool receiversCast = getShadowType() == kShadowTypeExpVariance;
  const bool receiversCount = receiversCast || isInELGS_Mode();
  if (!isAnyDirty({kDirtyCasters, kDirtyShadowType}) &&
      !(receiversCount && isDirty(kDirtyReceivers)))
    return true;

  std::vector<RenderNode*> casters = renderNodesOf(getCasterNodeIds(), true);
  const bool hasCasters = !casters.empty();
  if (receiversCast && hasCasters)
    for (RenderNode* node : renderNodesOf(getReceiverNodeIds(), true)) casters.push_back(node);
  setCasterNodes(casters);

  m_environmentReceivers->Clear();
  if (!isInELGS_Mode()) return hasCasters;
  for (RenderNode* node : renderNodesOf(getReceiverNodeIds(), false))
    m_environmentReceivers->AddNode(node);
  return hasCasters && m_environmentReceivers->Count() > 0;
}

void NativeShadowCaster::setCasterNodes(const std::vector<RenderNode*>& nodes) {
  const std::unordered_set<const ARenderNode*> wanted(nodes.begin(), nodes.end());
  RenderNodeList& present = m_casterNodes->Nodes();
  std::vector<AutoPtr<RenderNode>> gone;
  for (int i = 0; i < present.Size(); ++i)
    if (present.At(i) && !wanted.contains(present.At(i)))
      gone.emplace_back(static_cast<RenderNode*>(present.At(i)));
  for (RenderNode* node : gone) updateCasterNode(*node, false);
  for (RenderNode* node : nodes)
    if (!present.Contains(node)) updateCasterNode(*node, true);
}

void NativeShadowCaster::updateCasterNode(RenderNode& node, bool add) {
  add ? node.AddShadowId(m_shadowId) : node.RemoveShadowId(m_shadowId);
  m_isCut |= add && CutAgent::isCut(node.EffectInst());
  // Nodes are merged with those that cast the same shadows.
  if (UpdateObjectManager* manager = objectManagerOf(node); manager && (node.Flags() & kNodeMerged))
    manager->World()->NodeChanged(&node, kChangeConsolidation);
  add ? m_casterNodes->AddNode(&node) : m_casterNodes->RemoveNode(&node);
  resetAllRTCasters();
}

void NativeShadowCaster::clearShadowId() { setCasterNodes({}); }

void NativeShadowCaster::resetAllRTCasters() {
  if (m_manager) m_manager->renewTracedCasters();
}

krLinear::Range3d NativeShadowCaster::calcBoundingBox(const NodeIds& ids) {
  krLinear::Range3d all;
  for (const kr::Reference<Node>& leaf : collectNodesFromIDs(ids)) {
    if (!(leaf->getVisibilityMask() & getVisibilityMask())) continue;
    if (!mayHaveShadow(*leaf) || isDeleted(*leaf, ids)) continue;
    const krLinear::Range3d box = boxOf(*leaf);
    if (box.isUnbounded()) await(*leaf);
    all.unite(box);
  }
  if (all.isUnbounded()) return all;
  const krLinear::Point size = all.size();
  const auto [thinnest, thickest] = std::minmax({float(size.x), float(size.y), float(size.z)});
  if (!(thickest > 0)) return {};
  const float least = leastThickness(all);
  if (thinnest > least) return all;
  const krLinear::Vector margin(least, least, least);
  return {all.min - margin, all.max + margin};
}

bool NativeShadowCaster::updateBoundingBoxes() {
  if (isDirty(kDirtyCasters)) m_casterBounds = calcBoundingBox(getCasterNodeIds());
  if (isDirty(kDirtyReceivers)) m_receiverBounds = calcBoundingBox(getReceiverNodeIds());
  return !m_casterBounds.isUnbounded() && !m_receiverBounds.isUnbounded();
}

}  // namespace krDrawBridge
