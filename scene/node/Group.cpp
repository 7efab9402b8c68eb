// Every edit first brings lists, links and boxes in order and only then marks nodes, with no mutex
// held: the signal handlers that run then find a sound graph and may edit it again.
#include "scene/node/Group.h"

#include <vector>

#include "scene/node/NodeVisitor.h"
#include "scene/node/keepAlive.h"

namespace krScene {

namespace {

// Goes through the whole subgraph, since bridges further down are also told when a node above them
// is taken out.
void tellBridgesOfUnlinking(const Node& node) {
  if (const kr::Reference<Bridge> bridge = node.getBridge()) bridge->onUnlinked();
  for (const kr::Reference<Node>& child : node.getChildren()) tellBridgesOfUnlinking(*child);
}

}  // namespace

using krSupport::BoundingBox;

// Nothing is announced: marking nodes would run handlers on a group that is already being
// destroyed.
Group::~Group() { releaseChildren(false); }

int Group::insertChildAtIndex(kr::Reference<Node> child, int index) {
  // Only a node with children can stand above this group, so the search for a ring is skipped for
  // the others.
  if (!child || child == this || (child->hasChildren() && isAtOrBelow(child.get()))) return -1;
  // A group counts as parent once, however often the child stands in its list, so a further entry
  // adds no link.
  if (!child->isChildOf(this)) link(*child);
  {
    const krThread::Lock lock(getMutex());
    kr::vector<kr::Reference<Node>>& children = editChildren();
    if (index < 0 || index > children.size()) index = children.size();
    children.insert(children.begin() + index, child);
  }
  dirtyBoundingBox(true, false);
  if (Group* root = nearestCollapseRoot()) child->setCollapseRoot(root);

  // A handler that runs during the marking may drop the last reference to this group, which is
  // still used afterwards.
  const auto self = keepAlive(this);
  child->setLastDirtySource(nullptr);
  child->setLastDirtyFlag(kDirtyChildren);
  setDirty(kDirtyChildren, true, true, child.get());
  child->markPlaced();
  return index;
}

int Group::removeChild(kr::Reference<Node> child) {
  const int index = getChildIndex(child);
  if (index < 0) return -1;
  {
    const krThread::Lock lock(getMutex());
    kr::vector<kr::Reference<Node>>& children = editChildren();
    children.erase(children.begin() + index);
  }
  // The link goes with the last entry: after one a is taken from b, a, c, a the group is still its
  // parent, and unlink isn't called.
  const bool moved = !hasChild(child) && unlink(*child);
  dirtyBoundingBox(true, false);

  const auto self = keepAlive(this);
  child->setLastDirtySource(nullptr);
  child->setLastDirtyFlag(kDirtyChildren);
  setDirty(kDirtyChildren, true, true, child.get());
  // setDirty was given the child as source. The group no longer holds it, so the plain pointer
  // must not stay behind.
  if (child == m_lastDirtySource) setLastDirtySource(nullptr);
  if (moved) child->markPlaced();
  return index;
}

int Group::removeAllChildren() {
  const auto self = keepAlive(this);
  return releaseChildren(true);
}

int Group::releaseChildren(bool announce) {
  kr::Reference<ChildList> children;
  {
    const krThread::Lock lock(getMutex());
    // Taking the list away as a whole leaves the group empty before a child is unlinked, and the
    // loop below can't be disturbed by later edits.
    children.swap(m_children);
  }
  if (!children || children->nodes.isEmpty()) return 0;
  setLastDirtySource(nullptr);
  std::vector<Node*> moved;
  for (const kr::Reference<Node>& child : children->nodes) {
    // True if this list is the only one to hold the child and nobody else holds the list, so the
    // child ends together with it.
    const bool endsNow = children->refs() == 1 && child->refs() == 1;
    if (endsNow)
      child->removeParent(this);  // spares the walk through a subgraph that nobody will see
    else if (unlink(*child))
      moved.push_back(child.get());
  }
  if (announce) {
    dirtyBoundingBox(true, false);
    setDirty(kDirtyChildren);
  }
  // The detached list still holds the children, so these pointers stay valid whatever the handlers
  // do.
  for (Node* child : moved) child->markPlaced();
  return children->nodes.size();
}

void Group::link(Node& child) {
  // Only the first parent gives a node its place, so a further one leaves its boxes valid. This
  // has to be asked before the parent is added.
  if (!child.hasParents()) child.dirtyBoxesAfterMove();
  child.insertParent(this);
  if (child.parentCount() > 1) child.followParents();
  // Passes the need upwards: a group must hear of changes above it to tell a child that follows
  // its parents.
  if (child.m_followsParents) followParents();
}

// Whether the child now takes its place from another parent.
bool Group::unlink(Node& child) {
  // Read before the parent is removed, which may make another one the first.
  const bool placedHere = child.m_firstParent == this;
  child.removeParent(this);
  tellBridgesOfUnlinking(child);
  if (nearestCollapseRoot()) child.setCollapseRoot(nullptr);
  if (placedHere) child.dirtyBoxesAfterMove();
  return placedHere && child.hasParents();
}

void Group::accept(NodeVisitor& visitor) { visitor.apply(*this); }

void Group::setCollapseRoot(Group* root) {
  if (root == nearestCollapseRoot()) return;
  Node::setCollapseRoot(root);
  forEachChild([&](Node& child) { child.setCollapseRoot(root); });
}

void Group::setDirty(int flag, bool on, bool propagate, Node* source) {
  const bool tellsOfHiding = on && flag == kDirtyIsVisible && m_followsParents;
  const bool marksChildren = on && flag == kDirtyMatrix && !isLeafNode();
  // Node::setDirty may run handlers that let go of this group. It is kept alive only if there is
  // work left afterwards; otherwise just local values are read.
  const auto self = keepAlive(tellsOfHiding || marksChildren ? this : nullptr);
  Node::setDirty(flag, on, propagate, source);
  if (tellsOfHiding) parentVisibilityChanged(areParentsShown());
  if (!marksChildren) return;
  forEachChild([](Node& child) {
    // A child that is marked already is passed over together with all below it, which keeps
    // repeated moves of a large subgraph cheap.
    if (!child.isDirty(kDirtyMatrix)) child.setDirty(kDirtyMatrix, true, false);
  });
}

void Group::parentVisibilityChanged(bool areShown) {
  const bool isShown = areShown && isDisplayed() && !getIsDeleted();
  forEachChild([&](Node& child) { tellIfShown(child, isShown); });
}

void Group::tellIfShown(Node& below, bool isShown) const {
  // A child shared by several groups takes its visibility from its first parent, so the others
  // must not overrule it.
  const bool isPlacedHere = !below.m_firstParent || below.m_firstParent == this;
  if (below.m_followsParents && isPlacedHere) below.parentVisibilityChanged(isShown);
}

BoundingBox Group::calculateBoundingBox(bool useBridge) const {
  const BoundingBox origin({}, {});
  BoundingBox box;
  forEachChild([&](Node& child) {
    if (child.hasProperty(kCollapsed) || child.getIsDeleted()) return;
    const BoundingBox& ofChild = child.updateBoundingBox(useBridge);
    // A group without extent answers with the origin, which would stretch a box from 10 to 11 into
    // one from 0 to 11. A leaf with that box really lies there and counts.
    if (ofChild != origin || child.isLeafNode()) box.unite(ofChild);
  });
  return box.isUnbounded() ? origin : box;
}

}  // namespace krScene
