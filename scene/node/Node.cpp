// Life, relatives, properties and dirty flags of a node. Ids, matrices, boxes, signals and paging
// have source files of their own.
#include "scene/node/Node.h"

#include <algorithm>
#include <cstdio>
#include <vector>

#include "scene/node/Group.h"
#include "scene/node/NodeExtras.h"
#include "scene/node/NodeVisitor.h"
#include "scene/node/keepAlive.h"

namespace krScene {

using krString::IString;

namespace {

constexpr int kLastCommonFlag = Node::kDirtyQuietSomething;
constexpr std::uint64_t kAllCommonFlags = (2 << kLastCommonFlag) - 1;

int flagForParents(int flag, bool quiet) {
  if (flag == Node::kDirtyChildren || flag == Node::kDirtyStructure) return Node::kDirtyStructure;
  if (flag == Node::kDirtyQuietSomething || (flag == Node::kDirtySomething && quiet))
    return Node::kDirtyQuietSomething;
  return Node::kDirtySomething;
}

}  // namespace

Node::Node() : m_dirtyMask(kAllCommonFlags), m_lastDirtyFlag(kDirtyIsVisible) {
  for (int property : {kSelectable, kVisible, kAlternateVisible})
    PropertyHolder::setProperty(property, true);
}

Node::Node(const Node& other) : Node() {
  copySettings(other);
  PropertyHolder::setProperty(kNodeFlag13, false);
  m_lastDirtyFlag = kLastCommonFlag;
}

Node& Node::operator=(const Node& other) {
  const auto self = keepAlive(this);
  copySettings(other);
  if (m_extras || other.m_extras) extras().triggerSignal = other.readExtras().triggerSignal;
  dirtyBoxesAfterMove();
  setAllDirty(true);
  return *this;
}

void Node::copySettings(const Node& other) {
  setProperties(other);
  PropertyHolder::setProperty(kDemo, false);
  storeMatrix(other.localMatrix());
  m_label = other.m_label;
  m_visibilityMask = other.m_visibilityMask;
  m_useNodePivot = other.m_useNodePivot;
  m_quietDirtyPropagation = other.m_quietDirtyPropagation;
  m_maintainSceneHierarchy = other.m_maintainSceneHierarchy;
  if (readExtras().pivot != other.readExtras().pivot) extras().pivot = other.readExtras().pivot;
  Node::setCollapseRoot(other.nearestCollapseRoot());

  const kr::Reference<Appearance> appearance = other.getAppearance();
  if (m_appearance) m_appearance->removeOwner(this);
  m_appearance = appearance;
  m_appearance->addOwner(this);
}

Node::~Node() {
  if (m_extras && m_extras->asCollapseRoot) m_extras->asCollapseRoot->group = nullptr;
  m_original.reset();
  m_collapseRoot.reset();
  sendDeletionSignal();
  m_bridge.reset();
  if (m_appearance) m_appearance->removeOwner(this);
  clearUniqueId();
}

const IString& Node::getOwnerType() const {
  static const IString kType = u"Node";
  return kType;
}

Node::Extras& Node::extras() const {
  if (!m_extras) m_extras = std::make_unique<Extras>();
  return *m_extras;
}

const Node::Extras& Node::readExtras() const {
  static const Extras& kDefaults = *new Extras;  // nodes may outlive static objects
  return m_extras ? *m_extras : kDefaults;
}

// Relatives

const kr::vector<kr::Reference<Node>>& Node::getChildren() const {
  static const kr::vector<kr::Reference<Node>> kNone;
  return m_children ? m_children->nodes : kNone;
}

kr::Reference<const Node::ChildList> Node::shareChildren() const {
  const krThread::Lock lock(getMutex());
  return m_children;
}

kr::vector<kr::Reference<Node>>& Node::editChildren() {
  if (!m_children) {
    m_children = new ChildList;
    m_children->nodes.reserve(3);  // most have one, and growing begins with eight
  } else if (m_children->refs() > 1) {
    m_children = new ChildList(*m_children);
  }
  return m_children->nodes;
}

kr::Reference<Node> Node::getChild(int index) const {
  const krThread::Lock lock(getMutex());
  return index >= 0 && index < childCount() ? m_children->nodes[index] : nullptr;
}

int Node::getChildIndex(const kr::Reference<Node>& node) const {
  const krThread::Lock lock(getMutex());
  const auto& children = getChildren();
  const auto place = std::find(children.begin(), children.end(), node);
  return place == children.end() ? -1 : static_cast<int>(place - children.begin());
}

int Node::nonDeletedChildCount() const {
  int count = 0;
  forEachChild([&](const Node& child) { count += !child.getIsDeleted(); });
  return count;
}

bool Node::hasForeignChildren() const {
  return !getModelId().isEmpty() && std::ranges::any_of(getChildren(), [&](const auto& child) {
    return !child->getModelId().isEmpty() && child->getModelId() != getModelId();
  });
}

Group* Node::parentAt(int index) const {
  if (index < 0 || index >= parentCount()) return nullptr;
  return index == 0 ? m_firstParent : m_otherParents[index - 1];
}

kr::vector<Group*> Node::getParents() const {
  const krThread::Lock lock(getMutex());
  kr::vector<Group*> parents(parentCount());
  for (int i = 0; i < parents.size(); ++i) parents[i] = parentAt(i);
  return parents;
}

kr::Reference<Group> Node::getParent(int index) const {
  const krThread::Lock lock(getMutex());
  return parentAt(index);
}

bool Node::hasParent(const kr::Reference<Group>& group) const {
  return group && isChildOf(group.get());
}

// Either list knows the link. One of them may be very long, but hardly ever both.
bool Node::isChildOf(const Group* group) const {
  if (m_firstParent == group) return true;
  if (m_otherParents.size() <= group->childCount())
    return std::ranges::find(m_otherParents, group) != m_otherParents.end();
  return std::ranges::any_of(group->getChildren(), [&](const auto& node) { return node == this; });
}

bool Node::isAtOrBelow(const Node* ancestor) const {
  if (this == ancestor) return true;
  for (int i = 0; i < parentCount(); ++i)
    if (parentAt(i)->isAtOrBelow(ancestor)) return true;
  return false;
}

kr::Reference<Group> Node::getSingleParent() const {
  if (parentCount() > 1) std::printf("Warning: Multiple parents condition on %s\n", m_id.asUTF8());
  return getParent(0);
}

void Node::insertParent(Group* group) {
  const krThread::Lock lock(getMutex());
  if (m_firstParent)
    m_otherParents.append(group);
  else
    m_firstParent = group;
}

bool Node::removeParent(Group* group) {
  const krThread::Lock lock(getMutex());
  if (group && group == m_firstParent) {
    m_firstParent = parentAt(1);
    if (m_firstParent) m_otherParents.erase(m_otherParents.begin());
    return true;
  }
  const auto place = std::ranges::find(m_otherParents, group);
  if (place == m_otherParents.end()) return false;
  m_otherParents.erase(place);
  return true;
}

void Node::setCollapseRoot(Group* root) {
  // Copies bring their root along, so that it could come to name itself through others.
  for (const Node* outer = root; outer; outer = outer->nearestCollapseRoot())
    if (outer == this) root = nullptr;
  if (!root) return m_collapseRoot.reset();
  kr::Reference<CollapseRoot>& record = root->extras().asCollapseRoot;
  if (!record) record = new CollapseRoot(root);
  m_collapseRoot = record;
}

Group* Node::nearestCollapseRoot() const {
  return m_collapseRoot ? m_collapseRoot->group : nullptr;
}

Group* Node::getCollapseRoot() const {
  Group* root = nearestCollapseRoot();
  while (root && root->nearestCollapseRoot()) root = root->nearestCollapseRoot();
  return root;
}

void Node::accept(NodeVisitor& visitor) { visitor.apply(*this); }

void Node::traverse(NodeVisitor& visitor) {
  forEachChild([&](Node& child) { child.accept(visitor); });
}

// Properties

bool Node::setProperty(int property, bool value, bool recursive) {
  const auto self = keepAlive(this);
  bool changed = PropertyHolder::setProperty(property, value);
  if (changed) onPropertyChange(property, value);
  if (recursive)
    forEachChild([&](Node& child) { changed |= child.setProperty(property, value, true); });
  return changed;
}

bool Node::childrenHaveProperty(int property) const {
  return std::ranges::all_of(getChildren(),
                             [&](const auto& child) { return child->hasProperty(property, true); });
}

void Node::onPropertyChange(int property, bool value) {
  switch (property) {
    case kSelected:
      return setDirty(kDirtyIsSelected);
    case kNodeFlag2:
      return setDirty(kDirtyNodeFlag2);
    case kNodeFlag3:
      return setDirty(kDirtyNodeFlag3);
    case kVisible:
    case kAlternateVisible:
    case kNodeFlag13:
      return markVisibilityChanged();
    case kDeleted:
    case kRemoved:
      markVisibilityChanged();
      setProperty(kSelectable, !value);
      return;
    case kCollapsed:
      return dirtyBoundingBox(true, false);
    case kOverlay:  // each world draws what it shows in its own way
    case kUnderlay:
    case kOffscreen:
    case kCrossSection:
    case kCrossSectionOutline:
    case kManipulator:
    case kEnvironment:
    case kLocator:
    case kSceneWidget:
      return setDirty(kDirtyAppearance);
  }
}

void Node::markVisibilityChanged() {
  dirtyBoundingBox(true, false);  // nothing below has moved
  setDirty(kDirtyIsVisible);
}

void Node::setVisibilityMask(unsigned mask) {
  if (mask == m_visibilityMask) return;
  m_visibilityMask = mask;
  markVisibilityChanged();
}

bool Node::isWorldVisible() const {
  for (const Node* node = this; node; node = node->m_firstParent)
    if (!node->isDisplayed() || node->getIsDeleted()) return false;
  return true;
}

bool Node::areParentsShown() const { return !m_firstParent || m_firstParent->isWorldVisible(); }

int Node::getWorldInfo() const {
  for (int type : {kDefault, kEnvironment, kUnderlay, kOverlay, kOffscreen, kCrossSection,
                   kCrossSectionOutline, kManipulator, kLocator, kSceneWidget, kWorldType29})
    if (hasProperty(type)) return type;
  return kWorldTypeNotSet;
}

// Original, appearance, metadata, bridge

void Node::setOriginalNode(kr::Reference<Node> original) {
  for (const Node* node = original.get(); node; node = node->m_original.get())
    if (node == this) return;
  m_original = std::move(original);
  setProperty(kOriginal, false);
}

void Node::setMaintainSceneHierarchy(bool on, bool propagate) {
  m_maintainSceneHierarchy = on;
  if (!propagate) return;
  if (on)
    for (int i = 0; i < parentCount(); ++i) parentAt(i)->setMaintainSceneHierarchy(true, true);
  else
    forEachChild([](Node& child) { child.setMaintainSceneHierarchy(false, true); });
}

bool Node::isMaintainSceneHierarchyFlagConsistent() const {
  const auto agrees = [&](const auto& node) {
    return node->m_maintainSceneHierarchy == m_maintainSceneHierarchy &&
           node->isMaintainSceneHierarchyFlagConsistent();
  };
  return m_maintainSceneHierarchy ? std::ranges::all_of(getParents(), agrees)
                                  : std::ranges::all_of(getChildren(), agrees);
}

bool Node::needToMaintainSceneHierarchy() const {
  if (!m_original || childCount() != m_original->childCount()) return true;
  const auto* originalGroup = dynamic_cast<const Group*>(m_original.get());
  return std::ranges::any_of(getChildren(), [&](const auto& child) {
    return child->m_maintainSceneHierarchy ||
           (!child->getModelId().isEmpty() && child->getModelId() != getModelId()) ||
           (child->m_original && !child->m_original->isChildOf(originalGroup));
  });
}

void Node::setMaintainSceneHierarchyIfNeeded() {
  if (needToMaintainSceneHierarchy()) return setMaintainSceneHierarchy(true, true);
  m_maintainSceneHierarchy = false;
  for (Group* parent : getParents()) parent->setMaintainSceneHierarchyIfNeeded();
}

kr::Reference<Appearance> Node::getAppearance() const {
  if (!m_appearance) {
    m_appearance = new Appearance;
    m_appearance->addOwner(const_cast<Node*>(this));
  }
  return m_appearance;
}

void Node::copyAppearance() {
  const kr::Reference<Appearance> shared = getAppearance();
  shared->removeOwner(this);
  m_appearance = new Appearance(*shared);
  m_appearance->addOwner(this);
}

kr::Reference<krSupport::ParameterGroup> Node::getBaseMaterial() const {
  return m_appearance ? m_appearance->getMaterial() : nullptr;
}

void Node::setMaterial(const kr::Reference<krSupport::ParameterGroup>& material) {
  getAppearance()->setMaterial(material);
}

void Node::setMetaData(const kr::Reference<MetaData>& metaData) {
  if (metaData || m_extras) extras().metaData = metaData;
}

kr::Reference<MetaData> Node::getMetaData() const {
  if (readExtras().metaData) return readExtras().metaData;
  return m_original ? m_original->getMetaData() : nullptr;
}

void Node::setBridge(const kr::Reference<Bridge>& bridge) {
  const auto self = keepAlive(this);
  m_bridge = bridge;
  dirtyBoundingBox(true, true);  // first, so that listeners can ask for the new box
  sendBridgeChangedSignal();
}

// Dirty flags

void Node::onOwnedObjectDirty(krSupport::OwnedObject*) { setDirty(kDirtyAppearance); }

// The climb doesn't stop at an ancestor that is marked already: the renderer clears the nodes
// above a subgraph that it skips.
void Node::setDirty(int flag, bool on, bool propagate, Node* source) {
  KR_CHECK(flag >= 0 && flag < 64);
  const std::uint64_t bit = std::uint64_t{1} << flag;
  if (!on) {
    m_dirtyMask &= ~bit;
    return;
  }
  m_dirtyMask |= bit;
  m_lastDirtySource = source;
  setLastDirtyFlag(flag);

  // Once, from where the move began: groups pass the flag down without propagation.
  const bool tellsSubgraph = flag == kDirtyMatrix && m_followsParents;
  // Counting would be most of the cost, and a plain node is done once it has called its parent.
  const bool goesOnAfterHandlers = m_extras || tellsSubgraph || parentCount() > 1;
  const auto self = keepAlive(goesOnAfterHandlers ? this : nullptr);
  if (m_extras && !isDirty(kDirtyQuietSomething)) send(m_extras->dirtySignal);
  if (!propagate) return;
  setDirtyParents(flagForParents(flag, m_quietDirtyPropagation));
  if (tellsSubgraph) Node::parentTransformDirty();
}

void Node::setDirtyParents(int flag) {
  if (m_otherParents.isEmpty()) {
    if (m_firstParent) m_firstParent->setDirty(flag, true, true, this);
    return;
  }
  std::vector<kr::Reference<Group>> held;
  const kr::vector<Group*> parents = getParents();
  for (Group* parent : parents) held.push_back(keepAlive(parent));
  for (Group* parent : parents)  // a handler may have taken this node out of it
    if (isChildOf(parent)) parent->setDirty(flag, true, true, this);
}

void Node::setAllDirty(bool on) { setFlagsUpTo(kLastCommonFlag, on); }

void Node::setFlagsUpTo(int last, bool on) {
  const auto self = keepAlive(this);
  for (int flag = 0; flag <= last; ++flag) setDirty(flag, on);
}

Node* Node::getLastDirtySource(bool deep) const {
  Node* source = m_lastDirtySource ? m_lastDirtySource : const_cast<Node*>(this);
  while (deep && source->m_lastDirtySource) source = source->m_lastDirtySource;
  return source;
}

void Node::parentTransformDirty() {
  forEachChild([](Node& child) {
    if (child.m_followsParents) child.parentTransformDirty();
  });
}

// After it has come to another parent.
void Node::markPlaced() {
  setDirty(kDirtyMatrix);
  if (m_followsParents) parentVisibilityChanged(areParentsShown());
}

void Node::followParents() {
  if (std::exchange(m_followsParents, true)) return;
  for (int i = 0; i < parentCount(); ++i) parentAt(i)->followParents();
}

}  // namespace krScene
