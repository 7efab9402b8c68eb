/*
 * Walks the tree depth first with a stack of cells that meet the box and are still to be visited.
 * After reset and next the top is a leaf, or the stack is empty and the walk over.
 */
#include "geometry/space/QuadtreeIntersectIt.h"

namespace krGeom {

void QuadtreeIntersectIt::reset(const Quadtree& quadtree, const BoundingBox& box) {
  m_box = &box;
  m_stack.clear();
  push(quadtree.getRoot());
  findLeaf();
}

void QuadtreeIntersectIt::next() {
  m_stack.eraseBack();
  findLeaf();
}

void QuadtreeIntersectIt::push(const QuadtreeIterator& cell) {
  if (m_box->intersects2D(cell)) m_stack.append(cell);
}

void QuadtreeIntersectIt::findLeaf() {
  while (valid() && !get().isLeaf()) {
    // A copy, because the entry is removed before its children are pushed.
    const QuadtreeIterator parent = get();
    m_stack.eraseBack();
    // Pushed in reverse, so that child 0 is visited first.
    for (int i = 3; i >= 0; --i) {
      QuadtreeIterator child = parent;
      if (child.descend(i)) push(child);
    }
  }
}

}  // namespace krGeom
