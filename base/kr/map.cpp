#include "kr/map.h"

namespace kr {

void TreeHeader::swap(TreeHeader& other) noexcept {
  std::swap(child[0], other.child[0]);
  std::swap(ends, other.ends);
  adopt();
  other.adopt();
}

void TreeHeader::adopt() {
  if (child[0])
    child[0]->setParent(this);
  else
    ends[0] = ends[1] = this;
}

TreeLink* TreeHeader::step(TreeLink* link, int side) {
  if (!link->parent()) return static_cast<TreeHeader*>(link)->ends[!side];
  if (TreeLink* next = link->child[side]) {
    while (next->child[!side]) next = next->child[!side];
    return next;
  }
  TreeLink* from;
  do {
    from = link;
    link = link->parent();
  } while (link->parent() && link->child[side] == from);
  return link;
}

// Takes the link's child on the other side up to its place and the link down to `side`.
void TreeHeader::rotate(TreeLink* link, int side) {
  TreeLink* up = link->child[!side];
  link->child[!side] = up->child[side];
  if (up->child[side]) up->child[side]->setParent(link);
  replace(link, up);
  up->child[side] = link;
  link->setParent(up);
}

// Puts `link`, which may be null, in the old one's place below its parent.
void TreeHeader::replace(TreeLink* old, TreeLink* link) {
  TreeLink* parent = old->parent();
  parent->child[parent->child[1] == old] = link;
  if (link) link->setParent(parent);
}

void TreeHeader::link(TreeLink* node, TreeLink* parent, int side) {
  node->setParent(parent);
  node->setRed(true);
  parent->child[side] = node;
  if (parent == this)
    ends[0] = ends[1] = node;
  else if (parent == ends[side])
    ends[side] = node;

  while (parent->isRed()) {  // the root and the header are black
    TreeLink* above = parent->parent();
    const int at = above->child[1] == parent;
    TreeLink* uncle = above->child[!at];
    above->setRed(true);
    if (uncle && uncle->isRed()) {
      parent->setRed(false);
      uncle->setRed(false);
      node = above;
      parent = node->parent();
      continue;
    }
    if (parent->child[!at] == node) {
      rotate(parent, at);
      parent = node;
    }
    parent->setRed(false);
    rotate(above, !at);
    break;
  }
  child[0]->setRed(false);
}

void TreeHeader::unlink(TreeLink* node) {
  for (int side : {0, 1})
    if (ends[side] == node) ends[side] = step(node, !side);

  // With two children the next node, which has none on the left, moves into this one's place;
  // `gap` is what moves up into the place that becomes free, below `parent`.
  TreeLink* moved = node;
  if (node->child[0] && node->child[1]) moved = step(node, 1);
  TreeLink* gap = moved->child[!moved->child[0]];
  TreeLink* parent = moved->parent();
  bool wasRed = moved->isRed();
  replace(moved, gap);
  if (moved != node) {
    if (parent == node) parent = moved;
    for (int side : {0, 1}) {
      moved->child[side] = node->child[side];
      if (moved->child[side]) moved->child[side]->setParent(moved);
    }
    replace(node, moved);
    moved->setRed(node->isRed());
  }
  if (wasRed) return;

  // The paths through the gap lack a black node: pass the lack up until a rotation makes it good.
  auto isRed = [](const TreeLink* link) { return link && link->isRed(); };
  while (parent != this && !isRed(gap)) {
    const int side = parent->child[1] == gap;
    TreeLink* sibling = parent->child[!side];
    if (sibling->isRed()) {
      sibling->setRed(false);
      parent->setRed(true);
      rotate(parent, side);
      sibling = parent->child[!side];
    }
    if (!isRed(sibling->child[0]) && !isRed(sibling->child[1])) {
      sibling->setRed(true);
      gap = parent;
      parent = gap->parent();
      continue;
    }
    if (!isRed(sibling->child[!side])) {
      sibling->child[side]->setRed(false);
      sibling->setRed(true);
      rotate(sibling, !side);
      sibling = parent->child[!side];
    }
    sibling->setRed(parent->isRed());
    parent->setRed(false);
    sibling->child[!side]->setRed(false);
    rotate(parent, side);
    return;
  }
  if (gap) gap->setRed(false);
}

}  // namespace kr
