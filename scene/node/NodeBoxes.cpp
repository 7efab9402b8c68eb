// The cached boxes. They are in world space, so a move makes those below and above it stale, and
// any other change only those above. A stale box is unbounded and is computed when asked for.
//
// There may be very many below a move, and few of them are asked for before the next. So a node
// that moves only notes that they are stale, and the note goes down as far as somebody asks.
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

// A child moves only with its first parent, but its box counts for all of them. So the boxes of the
// others must go at once, and nodes with several parents follow them.
void Node::dirtyBoxesBelow() {
  if (!m_followsParents) {
    m_boxesBelowAreStale = true;
    return;
  }
  forEachChild([&](Node& child) {
    if (child.m_firstParent != this) return;
    child.forgetBoundingBox();
    for (Group* other : child.m_otherParents) other->dirtyBoundingBox(true, false);
    child.dirtyBoxesBelow();
  });
}

bool Node::hasBoundingBox() const {
  if (m_box.isUnbounded()) return false;
  const Node* above = m_firstParent;
  while (above && !above->m_boxesBelowAreStale) above = above->m_firstParent;
  return !above;
}

// From the root down to here.
void Node::hearOfMoves() {
  if (!m_firstParent) return;
  m_firstParent->hearOfMoves();
  if (!std::exchange(m_firstParent->m_boxesBelowAreStale, false)) return;
  for (const kr::Reference<Node>& sibling : m_firstParent->getChildren()) {
    if (sibling->m_firstParent != m_firstParent) continue;
    sibling->forgetBoundingBox();
    sibling->m_boxesBelowAreStale = true;
  }
}

const BoundingBox& Node::updateBoundingBox(bool useBridge) {
  if (hasBoundingBox()) return m_box;
  hearOfMoves();
  BoundingBox box;
  m_boxForgotten = true;
  // Once more if a child's listener has moved something.
  for (int i = 0; i < 2 && std::exchange(m_boxForgotten, false); ++i) {
    box = findBoundingBox(useBridge);
    hearOfMoves();
  }
  m_box = box;
  if (m_box.isUnbounded()) return m_box;

  // A parent that has a box got it while this node had none.
  for (int i = 0; i < parentCount(); ++i)
    if (parentAt(i)->hasBoundingBox()) parentAt(i)->dirtyBoundingBox(true, false);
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
  if (hasProperty(kCollapsed))
    box = BoundingBox({}, {});
  else
    box = hasBoundingBox() ? m_box : BoundingBox();
}

void Node::getBoundingBoxCenter(krLinear::Point& center) const {
  center = hasBoundingBox() ? m_box.mid() : krLinear::Point::origin;
}

void Node::setBoundingBox(const BoundingBox& box) {
  const BoundingBox given = box;  // the argument may be a cached box
  dirtyBoundingBox(true, false);
  hearOfMoves();
  m_box = given;
  sendBoundingBoxSignal();
}

}  // namespace krScene
