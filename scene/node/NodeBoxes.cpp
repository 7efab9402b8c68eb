// The cached boxes. They are in world space, so a move makes those below and above it stale, and
// any other change only those above. A stale box is unbounded and is computed when asked for.
#include "scene/node/Group.h"
#include "scene/node/Node.h"

namespace krScene {

using krSupport::BoundingBox;

void Node::forgetBoundingBox() {
  m_box.setUnbounded();
  m_boxForgotten = true;
}

void Node::dirtyBoundingBox(bool up, bool down) {
  forgetBoundingBox();
  if (up)
    for (int i = 0; i < parentCount(); ++i) parentAt(i)->dirtyBoundingBox(true, false);
  if (down) forEachChild([](Node& child) { child.dirtyBoundingBox(false, true); });
}

void Node::dirtyBoxesAfterMove() {
  dirtyBoundingBox(true, false);
  dirtyBoxesBelow();
}

// A child moves only with its first parent, but its box counts for all of them.
void Node::dirtyBoxesBelow() {
  forEachChild([&](Node& child) {
    if (child.m_firstParent != this) return;
    child.forgetBoundingBox();
    for (Group* other : child.m_otherParents) other->dirtyBoundingBox(true, false);
    child.dirtyBoxesBelow();
  });
}

const BoundingBox& Node::updateBoundingBox(bool useBridge) {
  if (!m_box.isUnbounded()) return m_box;
  m_boxForgotten = false;
  BoundingBox box = findBoundingBox(useBridge);
  if (m_boxForgotten) box = findBoundingBox(useBridge);  // a child's listener has moved something
  m_box = box;
  if (m_box.isUnbounded()) return m_box;

  // A parent that has a box got it while this node had none.
  for (int i = 0; i < parentCount(); ++i)
    if (!parentAt(i)->m_box.isUnbounded()) parentAt(i)->dirtyBoundingBox(true, false);
  sendBoundingBoxSignal();
  return m_box;
}

BoundingBox Node::findBoundingBox(bool useBridge) const {
  if (!m_bridge || !useBridge) return calculateBoundingBox(useBridge);
  BoundingBox box = m_bridge->getBoundingBox();
  if (!m_bridge->isWorldspaceBoundingBox()) {
    krLinear::AffineMatrix world;
    getWorldTransform(world, false);
    box *= world;
  }
  return box;
}

BoundingBox Node::calculateBoundingBox(bool) const {
  return hasProperty(kCollapsed) ? BoundingBox({}, {}) : BoundingBox();
}

void Node::getBoundingBox(BoundingBox& box) const {
  box = hasProperty(kCollapsed) ? BoundingBox({}, {}) : m_box;
}

void Node::getBoundingBoxCenter(krLinear::Point& center) const {
  center = m_box.isUnbounded() ? krLinear::Point::origin : m_box.mid();
}

void Node::setBoundingBox(const BoundingBox& box) {
  const BoundingBox given = box;  // the argument may be a cached box
  dirtyBoundingBox(true, false);
  m_box = given;
  sendBoundingBoxSignal();
}

}  // namespace krScene
