// The overload for the most derived class makes and records the duplicate; those for its bases
// find it there, and the one for Node fills it.
#include "scene/visitors/DuplicateVisitor.h"

#include "scene/geometry/MeshGeometry.h"
#include "scene/geometry/RpcGeometry.h"
#include "scene/light/Light.h"
#include "scene/lod/LodCollapse.h"
#include "scene/node/Import.h"

namespace krScene {

using krSupport::Id;

namespace {

constexpr const char16_t* kType = u"explicitLightType";  // of a sun, it may say "none"

void copyOriginalMatrices(const Node& original, Node& duplicate) {
  krLinear::AffineMatrix matrix;
  if (original.getOriginalMatrix(matrix)) duplicate.setOriginalMatrix(matrix);
  if (original.getOriginalWorldMatrix(matrix)) duplicate.setOriginalWorldMatrix(matrix);
  duplicate.setProperty(Node::kOriginalLabel, original.hasProperty(Node::kOriginalLabel));
}

void shareMaterials(const Appearance& original, Appearance& duplicate) {
  duplicate.setDrawStates(original.getDrawStates());
  // Layers first: one that is also the base material would be refused as the second.
  for (int i = 0; i < original.getLayerMaterialCount(); ++i) {
    duplicate.insertLayerMaterial(original.getLayerMaterial(i), i);
    duplicate.setLayerVisible(i, original.isLayerVisible(i));
  }
  if (original.isValid()) duplicate.setMaterial(original.getMaterial());
  duplicate.setLighting(original.getLighting());
  duplicate.setEnvironmentLighting(original.getEnvironmentLighting());
  duplicate.setStyleProperties(original.getStyleProperties());
  for (const auto& [id, light] : original.getLightMap()) duplicate.addLight(id, light);
  for (const auto& [id, light] : original.getClipLightMap()) duplicate.addClipLight(id, light);
}

void copyAssociations(const Appearance& original, Appearance& duplicate) {
  if (const auto associations = original.getObjectAssociations())
    duplicate.setObjectAssociations(new ObjectAssociations(*associations));
  for (int i = 0; i < original.getLayerMaterialCount(); ++i)
    duplicate.setLayerAssociations(new ObjectAssociations(*original.getLayerAssociations(i)), i);
}

// Whether the node was linked to the light with these attributes.
bool unlink(const Appearance::Values& light, const Node& node) {
  const kr::Reference<Appearance> appearance = node.getAppearance();
  const int before = appearance->getNumLights() + appearance->getNumClipLights();
  for (const auto& [id, held] : Appearance::LightMap(appearance->getLightMap()))
    if (held == light) appearance->removeLight(id);
  for (const auto& [id, held] : Appearance::LightMap(appearance->getClipLightMap()))
    if (held == light) appearance->removeClipLight(id);
  return appearance->getNumLights() + appearance->getNumClipLights() < before;
}

// Parts that are duplicated with their sun must look as the originals do, so it is as bright.
void copySun(const Light& original, Light& duplicate) {
  const auto values = duplicate.attributes(), overrides = duplicate.overriddenAttributes();
  values->setName(duplicate.getUniqueId());
  values->forceParameter(kType, krSupport::Parameter::kString, original.getValueAsString(kType));
  for (const auto given = original.overriddenAttributes()->getIterator(); given->hasNext();)
    overrides->addParameter(given->next()->clone());
  duplicate.setIsLightOn(original.isLightOn());
}

Id withCopyId(Id id, const krString::IString& copyId) {
  id.setCopyId(copyId);
  return id;
}

}  // namespace

kr::Reference<Node> DuplicateVisitor::getDuplicate(const kr::Reference<Node>& original) const {
  const auto entry = m_duplicates.find(original);
  return entry == m_duplicates.end() ? nullptr : entry->second.node;
}

template <class T>
T& DuplicateVisitor::record(Node& original, T* duplicate) {
  m_duplicates[&original].node = duplicate;
  return *duplicate;
}

void DuplicateVisitor::apply(Group& group) {
  if (skip(group)) return;
  if (isNew(group)) record(group, copyConstructs() ? new Group(group) : new Group);
  NodeVisitor::apply(group);
}

void DuplicateVisitor::apply(Import& import) {
  if (skip(import)) return;
  if (isNew(import))
    record(import, copyConstructs() ? new Import(import) : new Import(import.getFilename()));
  NodeVisitor::apply(import);
}

void DuplicateVisitor::apply(LodGroup& group) {
  if (skip(group)) return;
  if (isNew(group) && copyConstructs()) {
    record(group, new LodGroup(group));
  } else if (isNew(group)) {
    LodGroup& duplicate = record(group, new LodGroup);
    copyLevelOfDetail(group, duplicate);
    duplicate.setSourceFilename(group.getSourceFilename());
    duplicate.setSourceId(group.getSourceId());
  }
  NodeVisitor::apply(group);
}

void DuplicateVisitor::apply(LodCollapse& node) {
  if (skip(node)) return;
  if (!isNew(node)) return apply(static_cast<Group&>(node));
  LodCollapse& duplicate = record(node, new LodCollapse);
  copyLevelOfDetail(node, duplicate);
  duplicate.copyRetainedOcclusion(node);
  duplicate.setProperty(Node::kCollapseGroup, node.hasProperty(Node::kCollapseGroup));
  if (copyConstructs()) copyState(node, duplicate);  // no constructor has done it
  apply(static_cast<Group&>(node));
  for (int state : {Appearance::kDrawShowNormals, Appearance::kDrawHostFlag8})
    duplicate.getAppearance()->setDrawState(state, node.getAppearance()->getDrawState(state));
}

void DuplicateVisitor::apply(MeshGeometry& mesh) {
  if (skip(mesh)) return;
  if (isNew(mesh)) {
    auto& duplicate = record(mesh, copyConstructs() ? new MeshGeometry(mesh) : new MeshGeometry);
    if (has(kDuplicateShareGeometry)) duplicate.setGeometryData(mesh.getGeometryData());
  }
  NodeVisitor::apply(mesh);
}

void DuplicateVisitor::apply(RpcGeometry& rpc) {
  if (skip(rpc)) return;
  if (isNew(rpc)) record(rpc, new RpcGeometry(rpc));
  NodeVisitor::apply(rpc);
}

void DuplicateVisitor::apply(Light& light) {
  if (skip(light)) return;
  if (!isNew(light)) return apply(static_cast<Node&>(light));
  Light& duplicate = record(light, new Light);
  duplicate.setAttributes(new krSupport::ValueParameterGroup(*light.attributes()));
  apply(static_cast<Node&>(light));
  finishLight(light, duplicate);
}

void DuplicateVisitor::apply(Node& original) {
  if (skip(original)) return;
  if (isNew(original)) record(original, copyConstructs() ? new Node(original) : new Node);
  Duplicate& entry = m_duplicates[&original];
  Node& duplicate = *entry.node;
  if (m_childCollector) m_childCollector->append(entry.node);
  if (std::exchange(entry.filled, true)) return;

  if (duplicate.getModelId().isEmpty()) duplicate.setModelId(original.getModelId());
  duplicate.setMetaData(original.getMetaData());
  if (has(kDuplicateRename)) rename(original, duplicate);
  if (!copyConstructs()) copyState(original, duplicate);
  if (has(kDuplicateOriginalMatrices)) copyOriginalMatrices(original, duplicate);
  if (has(kDuplicateAppearance | kDuplicateObjectProperties)) copyAppearance(original, duplicate);
  if (m_traverseChildren) duplicateChildren(original, duplicate);
  onDuplicated(original, duplicate);
}

void DuplicateVisitor::rename(const Node& original, Node& duplicate) {
  // Before the id is given away: the duplicate may take that of the original.
  const krString::IString label = original.getLabel();
  Id id = generateNodeId(original);
  assignNodeId(duplicate, id);
  duplicate.setLabel(m_mirroring ? label + u"-MIRRORED" : label);
}

void DuplicateVisitor::copyState(const Node& original, Node& duplicate) const {
  if (has(kDuplicateMatrix)) {
    krLinear::AffineMatrix matrix;
    original.getMatrix(matrix);
    duplicate.setMatrix(matrix);
  }
  if (has(kDuplicateVisibility)) {
    duplicate.setIsVisible(original.getIsVisible());
    duplicate.setVisibilityMask(original.getVisibilityMask());
  }
  if (has(kDuplicateDeleted)) duplicate.setIsDeleted(original.getIsDeleted());
  duplicate.setMaintainSceneHierarchy(original.getMaintainSceneHierarchy(), false);
  duplicate.setProperty(Node::kOriginal, original.hasProperty(Node::kOriginal));
}

void DuplicateVisitor::copyAppearance(Node& original, Node& duplicate) const {
  const kr::Reference<Appearance> from = original.getAppearance(), to = duplicate.getAppearance();
  if (from == to) return;  // shared by a copy constructor: writing to it would change the original
  if (has(kDuplicateAppearance)) {
    shareMaterials(*from, *to);
    passLinks(*from, original);
  }
  if (!has(kDuplicateObjectProperties)) return;
  copyObjectProperties(*from, *to);
  if (has(kDuplicateAppearance)) copyAssociations(*from, *to);
}

void DuplicateVisitor::finishLight(const Light& original, Light& duplicate) {
  duplicate.setLightType(original.getLightType());
  duplicate.setMaterial(original.getBaseMaterial());
  duplicate.setShowGrip(original.showGrip());
  duplicate.setProperty(Node::kEnvironment, original.hasProperty(Node::kEnvironment));
  if (original.isSun() && duplicate.hasUniqueId()) copySun(original, duplicate);
  m_lights[original.attributes()] = &duplicate;
  kr::list<kr::Reference<Node>> linked;
  getLinkedNodes(original, linked);
  for (const kr::Reference<Node>& node : linked) passLink(original.attributes(), *node);
}

// For lights that were duplicated before the node.
void DuplicateVisitor::passLinks(const Appearance& appearance, Node& original) const {
  passLink(appearance.getLighting(), original);
  for (const auto& lights : {appearance.getLightMap(), appearance.getClipLightMap()})
    for (const auto& [id, light] : lights) passLink(light, original);
}

// If both a light and what it is linked to are duplicated, the duplicates are linked to each other.
void DuplicateVisitor::passLink(const Appearance::Values& light, Node& linked) const {
  const auto found = m_lights.find(light);
  if (found == m_lights.end()) return;
  Light& duplicate = *found->second;
  const kr::Reference<Node> copy = getDuplicate(&linked);
  const bool hasOwnLinks =
      copy && has(kDuplicateAppearance) && copy->getAppearance() != linked.getAppearance();
  if (!hasOwnLinks) {
    if (duplicate.isClipping()) linkLightToNode(duplicate, linked);
    return;
  }
  if (!duplicate.hasUniqueId()) return;
  if (unlink(light, *copy)) {
    unlink(duplicate.attributes(), linked);
    linkLightToNode(duplicate, *copy);
  }
  if (copy->getAppearance()->getLighting() == light)
    copy->getAppearance()->setLighting(duplicate.attributes());
}

void DuplicateVisitor::copyObjectProperties(const Appearance& original,
                                            Appearance& duplicate) const {
  if (!original.getObjectProperties()) return;
  const kr::Reference copy = new ObjectProperties(*original.getObjectProperties());
  duplicate.setObjectProperties(copy);
  if (!has(kDuplicateShadowReceiver)) return;
  if (copy->hasParameter(u"shadowReceiver")) duplicate.forceDrawPropertyS(u"shadowReceiver", u"");
  copy->removeParameterByName(u"shadowReceive");
}

void DuplicateVisitor::copyLevelOfDetail(const LodGroup& original, LodGroup& duplicate) const {
  if (has(kDuplicatePreload)) duplicate.requestPreload(original.isPreloadRequested());
  if (has(kDuplicatePendingLevel)) duplicate.setPendingLevel(original.getPendingLevel());
  duplicate.setSurfaceData(original.getSurfaceData());
  duplicate.setTextureTransforms(original.textureTransforms());
  duplicate.setTextureTransformsNormalized(original.areTextureTransformsNormalized());
  duplicate.setPatchesDeleted(original.getPatchesDeleted());
  duplicate.setPatchesReversed(original.getPatchesReversed());
  duplicate.setPatchCountOverride_for_testing_only(
      original.getPatchCountOverride_for_testing_only());
  duplicate.setPriority(original.getPriority());
}

void DuplicateVisitor::duplicateChildren(Node& original, Node& duplicate) {
  kr::vector<kr::Reference<Node>> children;
  auto* const outer = std::exchange(m_childCollector, &children);
  if (const auto* collapse = dynamic_cast<const LodCollapse*>(&original)) {
    // Not the merged meshes: the duplicate makes its own when it collapses.
    LodCollapse::Nodes parts;
    collapse->getCollapseChildren(parts);
    for (const kr::Reference<Node>& part : parts) part->accept(*this);
  } else {
    original.traverse(*this);
  }
  m_childCollector = outer;
  auto* group = dynamic_cast<Group*>(&duplicate);
  if (group && has(kDuplicateHierarchy))
    for (const kr::Reference<Node>& child : children) group->insertChild(child);
}

Id DuplicateVisitor::generateNodeId(const Node& original) {
  return Node::generateUniqueId(original.getId());
}

Id DuplicateModelVisitor::generateNodeId(const Node& original) {
  return withCopyId(original.getId(), m_copyId);
}

Id DuplicateSubgraphVisitor::generateNodeId(const Node& original) {
  if (original.getModelId().isEmpty()) return DuplicateVisitor::generateNodeId(original);
  return withCopyId(original.getId(), m_copyIds[original.getModelId()]);
}

}  // namespace krScene
