#include "drawbridge/mirror/UpdateVisitor.h"

#include <algorithm>

#include "drawbridge/mirror/RenderLists.h"
#include "drawbridge/nodes/GroupNode.h"
#include "drawbridge/nodes/LeafNodes.h"
#include "drawbridge/nodes/MeshNode.h"
#include "drawbridge/nodes/RPCNode.h"
#include "drawbridge/shadows/CutAgent.h"
#include "qvr/Convert.h"
#include "qvr/WorldWalk.h"
#include "scene/geometry/CircleGeometry.h"
#include "scene/geometry/ImageGeometry.h"
#include "scene/geometry/LineGeometry.h"
#include "scene/geometry/PointGeometry.h"
#include "scene/geometry/RpcGeometry.h"
#include "scene/geometry/TextGeometry.h"
#include "scene/light/Light.h"
#include "scene/lod/LodCollapse.h"
#include "scene/node/Import.h"
#include "scene/visitors/LeafNodeCollector.h"
#include "support/parameters/ParameterConstants.h"

namespace krDrawBridge {

using krScene::LodGroup;
using krScene::MeshGeometry;
using krScene::Node;

namespace {

constexpr int kFirstOwnFlag = Node::kDirtyImage;  // from here on each class numbers its own
constexpr int kNoLinesObjectID = -1;              // of what strokes of a pen pass over
// Packets are applied in batches so small that their nodes are still in the processor's cache, and
// that their memory serves the next ones.
constexpr int kPacketsInBatch = 64;

// True if any of them was set.
bool clearDirtyFlags(Node& node, int first = 0, int last = kFirstOwnFlag - 1) {
  const std::uint64_t mask = (std::uint64_t{2} << last) - (std::uint64_t{1} << first);
  if (!(node.getDirtyMask() & mask)) return false;
  for (int flag = first; flag <= last; ++flag)
    if (node.isDirty(flag)) node.setDirty(flag, false);
  return true;
}

template <class Packet = ChangePacket>
Packet* newPacket(ARenderNode* node) {
  return static_cast<Packet*>(node->NewChangePacket());
}

template <class T>
T* named(T* renderNode, const Node& node) {
  renderNode->setName(node.getUniqueId());
  return renderNode;
}

template <class Shape>
vec3<float> givenColor(const Shape& shape) {
  vec3<float> color;
  shape.getColor(color.x, color.y, color.z);
  return color;
}

template <class T>
T* colored(T* renderNode, const vec3<float>& color) {
  renderNode->setColor(color.x, color.y, color.z);
  return renderNode;
}

// Whether the node is new in its world, on which its colour depends.
bool isNewInWorld(const QVRBridge* bridge) { return !bridge || bridge->isOutdated(); }

LineNode* createLineNode() {
  auto* node = new LineNode;
  if (auto* style = ObjModel::Factory().CreateAs<StyleGraph>(StyleGraphs::Symbolize())) {
    style->Input(StyleParameters::LineStroke())->AsObject(new LineStroke(1, 0xFFFFFFFF));
    style->Input(StyleParameters::GetEffectInstFromStroke())->AsBool(true);
    node->Style(style);
  }
  return node;
}

RPC::RPCClient* rpcClient() {
  static RPC::RPCClient* const sClient = [] {
    RPC::RPCClient* client = RPC::CreateRPCClient();
    if (client) client->Configure(3);
    return client;
  }();
  return sClient;
}

void copyProjection(const krScene::ObjectProperties& from, DrawGeometryConversionData& to) {
  using krSupport::ParameterConstants;
  if (const auto type = from.getParameterByConstant(ParameterConstants::kNacreneProjection))
    to.setProjectionType(type->getValueAsString());
  const auto parameter = from.getParameterByConstant(ParameterConstants::kNacreneProjMatrix);
  if (krLinear::ProjMatrix matrix; parameter && parameter->getValueAsProjMatrix(matrix))
    to.setProjectionMatrix(matrix);
}

// A grip is there to be seen directly: it neither darkens the scene nor shows in it.
void hideFromSecondaryRays(ARenderNode& node) {
  using QVR::Brixtel::Attributes;
  QVR::Brixtel::NodeAttributes attributes;
  Attributes::GetNodeAttributes(&node, attributes);
  attributes.OcclusionVisibility(false);
  attributes.ReflectionVisibility(false);
  attributes.GlobalIlluminationVisibility(false);
  attributes.TransmissionVisibility(false);
  Attributes::SetNodeAttributes(&node, nullptr, attributes);
}

}  // namespace

UpdateVisitor::UpdateVisitor(WorldManager& worlds, kr::Reference<EffectSource> effects,
                             bool rtUpdateMode)
    : m_worlds(worlds), m_effects(std::move(effects)), m_rtUpdateMode(rtUpdateMode) {}

// The walk

void UpdateVisitor::visit(Node& root) {
  m_root = &root;
  if (m_state.shouldTraverse(root)) visitNode(root);
  m_looks.clear();  // shadows would count what is held here among their receivers
  m_shadowed = {};
  m_areCut.clear();
}

void UpdateVisitor::visitNode(Node& node) {
  const kr::Reference<Node> held = &node;
  m_state.push(node);
  node.accept(*this);
  m_state.pop();
}

// Goes through the children by index, as listeners may edit the graph meanwhile.
void UpdateVisitor::visitChildren(Node& parent) {
  for (int i = 0; i < parent.childCount(); ++i) {
    Node& child = *parent.getChildren()[i];
    if (m_state.shouldTraverse(child) && !isVisitedElsewhere(child, parent)) visitNode(child);
  }
}

// A node has one render node, so of several parents the first, which places it, also decides how it
// looks, provided that the walk comes there.
bool UpdateVisitor::isVisitedElsewhere(const Node& child, const Node& parent) const {
  if (child.parentCount() < 2 || child.getParent(0).get() == &parent) return false;
  for (const Node* node = child.getParent(0).get(); node; node = node->getParent(0).get()) {
    if (node->isLeafNode() || node->hasProperty(Node::kCollapsed)) return false;
    if (node == m_root) return true;
  }
  return false;
}

bool UpdateVisitor::markWaitingNodes() {
  m_locatorsMayWait = false;
  const auto waiting = std::exchange(m_waiting, {});
  for (const auto& [node, flag] : waiting) node->setDirty(flag);
  return !waiting.empty();
}

// What all nodes have in common

// No packet takes an appearance away, so a node that has lost its own starts anew.
UpdateVisitor::BridgeRef UpdateVisitor::findBridge(Node& node) {
  QVRBridge* bridge = m_worlds.getBridge(node);
  if (!bridge) return nullptr;
  if (bridge->isOutdated()) m_state.setAllDirty();
  if (m_state.isDirty(Node::kDirtyAppearance) && bridge->hasAppearance() &&
      !m_state.hasAppearance()) {
    node.setBridge(nullptr);
    return nullptr;
  }
  return bridge;
}

// The new render node takes the place of any that the node has.
UpdateVisitor::BridgeRef UpdateVisitor::addRenderNode(Node& node, AutoPtr<ARenderNode> renderNode) {
  if (node.getBridge()) node.setBridge(nullptr);
  m_worlds.addToWorld(node, *renderNode);
  m_state.setAllDirty();
  return QVRBridge::of(node);
}

bool UpdateVisitor::isCut(EffectInstance* effect) {
  const auto [known, isNew] = m_areCut.emplace(effect, false);
  if (isNew) known->second = CutAgent::isCut(effect);
  return known->second;
}

// Of a node that casts one. A caster watches the nodes that the host has named, and doesn't hear of
// a group above them that is hidden or cut.
bool UpdateVisitor::changesShadow(ChangePacket& packet) {
  auto* const node = queryAs<RenderNode>(packet.Node());
  if (!node || node->ShadowIds().size() == 0) return false;
  if (packet.Changes() & (kChangeShow | kChangeHide)) return true;
  auto* const own = queryAs<NodeChangePacket>(&packet);
  return own && packet.Changes() & kChangeEffects &&
         (isCut(node->EffectInst()) || isCut(own->effectInst()));
}

// Adds what the node inherits to the packet with its content, and posts that.
void UpdateVisitor::finishNode(Node& node, QVRBridge* bridge, PacketRef packet) {
  if (bridge) {
    UpdateObjectManager& manager = *bridge->getObjectManager();
    if (!packet) packet = newPacket(bridge->getRenderNode());
    if (m_state.isDirty(Node::kDirtyMatrix)) updateMatrix(*packet);
    if (m_state.isDirty(Node::kDirtyIsVisible)) updateVisibility(*packet, manager);
    if (auto* own = queryAs<NodeChangePacket>(packet)) updateNodeState(node, *own, &manager);
    if (m_state.isDirty(Node::kDirtyAppearance)) bridge->setHasAppearance(m_state.hasAppearance());
    bridge->setOutdated(false);

    if (changesShadow(*packet)) m_worlds.setShadowsChanged();
    if (IChangePacket::AffectsWorldBox(packet->Changes())) node.dirtyBoundingBox(true, false);
    if (packet->Changes()) manager.ChangeNode(packet);
    if (manager.ChangePacketCount() >= kPacketsInBatch) manager.SyncChanges();
  }
  if (m_state.isDirty(Node::kDirtyAppearance) && node.hasMaterial())
    node.getAppearance()->clearDirtyFlags();
  clearDirtyFlags(node);
}

void UpdateVisitor::updateMatrix(ChangePacket& packet) const {
  auto* matrix = new SharedMatrix;
  krQVR::Assign(m_state.getWorldTransform(), *matrix);
  packet.NewMatrix(matrix);
  announce(packet, kChangeMatrix);
}

void UpdateVisitor::updateVisibility(ChangePacket& packet, UpdateObjectManager& manager) const {
  const auto* traced = dynamic_cast<BrixtelUpdateObjectManager*>(&manager);
  if (traced && traced->getWorldType() == kUnplacedRayTracedWorld) return;
  announce(packet, m_state.isVisible() ? kChangeShow : kChangeHide);
}

// Groups

// The children mark their ancestors as their data is loaded. Who waits for a shared mesh, but was
// passed before the walk came to it, stays marked below the root and follows with the next change.
void UpdateVisitor::apply(Node& node) {
  finishNode(node, findBridge(node).get());
  visitChildren(node);
  if (const auto converter = m_worlds.getGeometryConverter(); converter && &node == m_root)
    converter->tellSharers();
  clearDirtyFlags(node, Node::kDirtyStructure, Node::kDirtyQuietSomething);
}

void UpdateVisitor::apply(krScene::Import& import) {
  using namespace krDataTranslation;
  const ModelImport* running = ModelImportManager::instance().getModelImport(import.getUniqueId());
  if (!running || running->getState() != ModelImport::kLoading) apply(static_cast<Node&>(import));
}

// Meshes and their levels

// Null when the data cannot be loaded; the mesh then stays uncompiled, for its next visit.
kr::Reference<SharedGeomList> UpdateVisitor::convertMeshGeometry(MeshGeometry& mesh, int level) {
  static const krUtil::BitFieldAuto kNoPatches;
  static const LodGroup::TextureTransforms kNoTransforms;
  const auto converter = m_worlds.getGeometryConverter();
  const auto data = mesh.getGeometryData();
  if (!converter) return nullptr;
  if (!data) {  // it was taken away
    mesh.setState(MeshGeometry::kCompiled);
    return new SharedGeomList;
  }

  LodGroup* group = m_state.getLodGroup();
  IString occlusion;
  const bool isTexture = m_state.getOcclusionTexture(occlusion);
  if (!isTexture) occlusion = m_state.getOcclusionAttribute(level);
  DrawGeometryConversionData conversion(
      *data, true, group ? group->getPatchesDeleted() : kNoPatches,
      group ? group->getPatchesReversed() : kNoPatches, krLinear::AffineMatrix::Identity, occlusion,
      isTexture, group ? group->textureTransforms() : kNoTransforms,
      group && !group->areTextureTransformsNormalized() ? group : nullptr);
  if (const AppearanceRef appearance = m_state.getAppearance())
    if (const auto properties = appearance->getObjectProperties())
      copyProjection(*properties, conversion);

  const bool reconvert = mesh.getState() == MeshGeometry::kNeedsRecompile;
  const auto list = converter->getGeometry(conversion, mesh.getPatchMap(), reconvert);
  if (list)
    mesh.setState(MeshGeometry::kCompiled);
  else if (mesh.getState() == MeshGeometry::kCompiled)
    mesh.setState(MeshGeometry::kUncompiled);  // for a former render node it was
  return list;
}

void UpdateVisitor::apply(MeshGeometry& mesh) {
  BridgeRef bridge = findBridge(mesh);
  const bool isUpToDate = bridge && mesh.getState() == MeshGeometry::kCompiled;
  const kr::Reference<SharedGeomList> list = isUpToDate ? nullptr : convertMeshGeometry(mesh);
  if (list && !bridge) bridge = addRenderNode(mesh, named(new MeshNode, mesh));
  if (!list || !bridge) return finishNode(mesh, bridge.get());

  auto* packet = new MeshNodeChangePacket(bridge->getRenderNode(), kChangeGeometry);
  packet->setRenderGeoms(list);
  finishNode(mesh, bridge.get(), packet);
}

void UpdateVisitor::apply(krScene::LodCollapse& collapse) {
  if (!collapse.hasProperty(Node::kCollapseGroup) && !collapse.getOriginalNode()) return;
  if (!collapse.collapse())
    m_waiting.emplace_back(&collapse, krScene::LodCollapse::kDirtyLodCollapse);
  else if (!collapse.hasProperty(Node::kCollapsed))
    apply(static_cast<LodGroup&>(collapse));
}

namespace {

bool hasOnlyInheritedFlags(const Node& node) {
  return node.getDirtyMask() == TraversalState::inheritedFlagsOf(node);
}

bool areAllLevelsConverted(const LodGroup& group) {
  return group.getPendingLevel() < 0 &&
         std::ranges::all_of(group.getChildren(), [](const kr::Reference<Node>& level) {
           const auto* mesh = dynamic_cast<const MeshGeometry*>(level.get());
           return !mesh || mesh->getState() == MeshGeometry::kCompiled;
         });
}

}  // namespace

// A copy is drawn only once it knows its original.
void UpdateVisitor::apply(LodGroup& group) {
  if (!group.getOriginalNode() && !group.hasProperty(Node::kOriginal) &&
      !group.hasProperty(Node::kCollapseGroup))
    return;

  BridgeRef bridge = findBridge(group);
  if (bridge && bridge->hasAllLevels() && hasOnlyInheritedFlags(group))
    return finishNode(group, bridge.get());

  const bool hasLevels = group.childCount() != 1;
  const bool isNew = !bridge || LodNode::HasLOD(bridge->getRenderNode()) != hasLevels;
  if (isNew) {
    RenderNode* node = hasLevels ? static_cast<RenderNode*>(new LodNode) : new MeshNode;
    node->ObjectID(m_state.getObjectID());
    bridge = addRenderNode(group, named(node, group));
  }
  if (!bridge) return;

  const PacketRef packet = newPacket(bridge->getRenderNode());
  if (hasLevels)
    updateLevels(group, isNew, *queryAs<LodNodeChangePacket>(packet));
  else
    updateOnlyLevel(group, isNew, *queryAs<MeshNodeChangePacket>(packet));
  for (const kr::Reference<Node>& level : group.getChildren()) clearDirtyFlags(*level);
  clearDirtyFlags(group, kFirstOwnFlag, LodGroup::kDirtyLodCollapseGroup);
  bridge->setHasAllLevels(areAllLevelsConverted(group));
  finishNode(group, bridge.get(), packet);
}

void UpdateVisitor::updateOnlyLevel(LodGroup& group, bool isNew, MeshNodeChangePacket& packet) {
  auto* mesh = dynamic_cast<MeshGeometry*>(group.getChildren()[0].get());
  const bool isAnother = isNew || group.isDirty(Node::kDirtyChildren);
  const bool isStale = (mesh && mesh->getState() != MeshGeometry::kCompiled) ||
                       group.isDirty(LodGroup::kDirtyLodPreload) ||
                       group.isDirty(LodGroup::kDirtyLodPendingLevel) ||
                       group.isDirty(LodGroup::kDirtyLodPatches);
  if (!isAnother && !isStale) return;

  const kr::Reference<SharedGeomList> list = mesh ? convertMeshGeometry(*mesh, 0) : nullptr;
  if (!list && !isAnother) return;
  packet.setRenderGeoms(list);
  announce(packet, kChangeGeometry);
  if (!list) return;
  group.setPendingLevel(-1);
  group.setCurrentLevel(0);
}

// Levels are converted when they are asked for. Nobody asks for one that counts as compiled, so
// those are converted whenever the node has lost them or they have changed.
void UpdateVisitor::updateLevels(LodGroup& group, bool isNew, LodNodeChangePacket& packet) {
  if (isNew || group.isDirty(LodGroup::kDirtyLodPriority)) {
    packet.setPriority(LodNode::LodPriority(group.getPriority()));
    announce(packet, kChangeOther);
  }
  const int count = group.childCount();
  const bool isResized = isNew || group.isDirty(Node::kDirtyChildren);
  if (isResized) packet.setSize(count);
  if (group.getPendingLevel() >= count) group.setPendingLevel(-1);

  const int pending = group.getPendingLevel();
  const bool isAsked = isResized || pending >= 0 || group.isDirty(LodGroup::kDirtyLodPreload);
  const int unasked = m_rtUpdateMode ? count - 1 : std::max(pending, 0);
  const bool renewsAll = isResized || group.isDirty(LodGroup::kDirtyLodPatches);
  const LodNode& node = *queryAs<LodNode>(packet.Node());

  for (int level = 0; level < count; ++level) {
    auto* mesh = dynamic_cast<MeshGeometry*>(group.getChild(level).get());
    if (!mesh) continue;
    const bool isWanted = group.isPreloadRequested() || level == pending || level == unasked;
    const bool wasCompiled = mesh->getState() != MeshGeometry::kUncompiled;
    const bool hasChanged = mesh->getState() != MeshGeometry::kCompiled && node.IsLoaded(level);
    if (!(isAsked && isWanted) && !(renewsAll && wasCompiled) && !hasChanged) continue;
    if (const kr::Reference<SharedGeomList> list = convertMeshGeometry(*mesh, level)) {
      packet.queueDetail(level, list);
      if (level == pending) group.setPendingLevel(-1);
    }
  }
}

// Other leaves

void UpdateVisitor::apply(krScene::LineGeometry& lines) {
  BridgeRef bridge = findBridge(lines);
  const auto converter = m_worlds.getGeometryConverter();
  if (!converter || (bridge && lines.getState() == MeshGeometry::kCompiled))
    return finishNode(lines, bridge.get());
  if (!bridge) bridge = addRenderNode(lines, named(createLineNode(), lines));
  if (!bridge) return;

  auto* packet = new LineNodeChangePacket(bridge->getRenderNode(), kChangeGeometry);
  SimpleMesh* mesh = converter->getLineGeometry(lines);
  packet->setRenderGeometry(mesh);
  if (mesh->PrimitiveCount() > 0)
    lines.setState(MeshGeometry::kCompiled);  // or its data is to come
  finishNode(lines, bridge.get(), packet);
}

void UpdateVisitor::apply(krScene::PointGeometry& point) {
  BridgeRef bridge = findBridge(point);
  if (clearDirtyFlags(point, kFirstOwnFlag, krScene::PointGeometry::kDirtyColor) ||
      isNewInWorld(bridge.get()))
    bridge = addRenderNode(point, colored(new PointNode(point.getPosition(), point.getSize()),
                                          colorOf(point, givenColor(point))));
  finishNode(point, bridge.get());
}

void UpdateVisitor::apply(krScene::CircleGeometry& circle) {
  BridgeRef bridge = findBridge(circle);
  if (clearDirtyFlags(circle, kFirstOwnFlag, krScene::CircleGeometry::kDirtyColor) ||
      isNewInWorld(bridge.get())) {
    krLinear::Point p1, p2, p3;
    circle.getControlPoints(p1, p2, p3);
    bridge = addRenderNode(
        circle, colored(new CircleNode(p1, p2, p3), colorOf(circle, givenColor(circle))));
  }
  finishNode(circle, bridge.get());
}

void UpdateVisitor::apply(krScene::ImageGeometry& image) {
  BridgeRef bridge = findBridge(image);
  const auto converter = m_worlds.getGeometryConverter();
  const bool isNew = !bridge && converter;
  if (isNew) {
    ImageNode* node = named(new ImageNode, image);
    node->setGeometry(converter->getQuad());
    node->setDepthState(RenderItem::_State(image.getDepthState()));
    node->ObjectID(kNoLinesObjectID);  // its rim may lie in a clear part of the picture
    bridge = addRenderNode(image, node);
  }
  PacketRef packet;
  if ((clearDirtyFlags(image, Node::kDirtyImage, Node::kDirtyImage) || isNew) && bridge) {
    auto* node = queryAs<ImageNode>(bridge->getRenderNode());
    node->setFixedPixelSize(image.getIsFixedPixelSize());
    node->setOrientationConstraint(image.getOrientationConstraint());
    packet = newPacket(node);
    announce(*packet, kChangeOther);  // the world has another place for what faces the viewer
    image.dirtyBoundingBox(true, false);
  }
  finishNode(image, bridge.get(), packet);
}

// Text, font and width go together, as all three decide where the text is cut.
void UpdateVisitor::apply(krScene::TextGeometry& text) {
  BridgeRef bridge = findBridge(text);
  const bool hasChanged =
      clearDirtyFlags(text, kFirstOwnFlag, krScene::TextGeometry::kDirtyFormat) ||
      isNewInWorld(bridge.get());
  if (!bridge) bridge = addRenderNode(text, named(new TextNode, text));
  if (!bridge) return;

  auto* packet = new TextNodeChangePacket(bridge->getRenderNode());
  if (hasChanged) {
    TextNodeChangePacket::Block block{text.getAlignment(), {}, text.getHeight(), text.getWidth()};
    vec3<float> color;
    text.getColor(color.x, color.y, color.z, block.color.w);
    color = colorOf(text, color);
    block.color = {color.x, color.y, color.z, block.color.w};
    packet->setBlock(block);
    packet->setText(text.getText());
    const bool hasFont = text.getFont().length() >= 2 && text.getFont() != u"None";
    packet->setFont(hasFont ? text.getFont() : IString());
  }
  m_state.pushTransform(text.getTextTransform());
  if (hasChanged) updateMatrix(*packet);
  finishNode(text, bridge.get(), packet);
  m_state.popTransform();
}

void UpdateVisitor::apply(krScene::RpcGeometry& rpc) {
  BridgeRef bridge = findBridge(rpc);
  if (clearDirtyFlags(rpc, kFirstOwnFlag, krScene::RpcGeometry::kDirtyURL) || !bridge) {
    RPC::ARPCNode* content =
        RPC::CreateRPCNode(rpc.getURL().asWChar(), rpcClient(), &m_effects->getVirtualDevice());
    if (content) {
      RPCNode* node = named(new RPCNode, rpc);
      node->setRPCNode(content);
      bridge = addRenderNode(rpc, node);
    }
  }
  if (!bridge) return finishNode(rpc, nullptr);

  auto* packet = new RPCNodeChangePacket(bridge->getRenderNode());
  if (m_state.isDirty(Node::kDirtyAppearance) && !m_state.hasAppearance())
    updateRPCAppearance(*packet, rpc.getAppearance());
  finishNode(rpc, bridge.get(), packet);
}

// Locators

void UpdateVisitor::apply(krScene::Light& light) {
  if (light.isIllumination()) m_effects->updateLightInstances(light);
  apply(static_cast<krScene::Locator&>(light));
}

// The world knows only the group. So the clones are changed at once, and the group tells of it.
void UpdateVisitor::apply(krScene::Locator& locator) {
  BridgeRef bridge = findBridge(locator);
  if (clearDirtyFlags(locator, Node::kDirtyImage, Node::kDirtyImage) || !bridge)
    bridge = addRenderNode(locator, createGrip(locator));
  if (!bridge) return;

  const PacketRef packet = newPacket(bridge->getRenderNode());
  krQVR::forEachNodeBelow(bridge->getRenderNode(), [&](ARenderNode& clone) {
    const AutoPtr<NodeChangePacket> changes = newPacket<NodeChangePacket>(&clone);
    updateNodeState(locator, *changes, nullptr);
    if (changes->UpdateNode()) announce(*packet, kChangeOther);
  });
  finishNode(locator, bridge.get(), packet);
}

ARenderNode* UpdateVisitor::createGrip(krScene::Locator& locator) {
  GroupNode* group = named(new GroupNode, locator);
  group->World(new SimpleRenderList);
  hideFromSecondaryRays(*group);
  const kr::Reference<Node> original = Node::getNodeById(locator.getTemplateGeomId());
  if (!original) return group;

  m_worlds.syncChanges();  // the template may have been visited just now
  krScene::LeafNodeCollector collector;
  original->accept(collector);
  const auto* light = dynamic_cast<krScene::Light*>(&locator);
  bool isComplete = true;
  for (const kr::Reference<Node>& leaf : collector.leafNodes()) {
    const QVRBridge* bridge = QVRBridge::of(*leaf);
    isComplete = isComplete && bridge && !leaf->isDirty();
    auto* node = queryAs<RenderNode>(bridge ? bridge->getRenderNode() : nullptr);
    if (!node) continue;
    RenderNode* clone = node->Clone();
    if (light && light->isIllumination()) clone->ObjectID(kNoLinesObjectID);
    group->SetFlag(clone->Flags() & kNodeHasBillboard);  // what turns may reach beyond its box
    clone->setParent(group);
    hideFromSecondaryRays(*clone);
    group->World()->Add(clone);
  }
  if (!isComplete && m_locatorsMayWait) m_waiting.emplace_back(&locator, Node::kDirtyImage);
  return group;
}

}  // namespace krDrawBridge
