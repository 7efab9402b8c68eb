/*
 * Walks to the leaves of an octree by replacing inner cells with their children. One walk keeps
 * its open cells in a heap by distance, the other in a plain stack, and both stop with a leaf at
 * the place that get reads.
 */
#include "geometry/space/OctreeIterators.h"

#include <algorithm>

namespace krGeom {

void OctreeClosestIt::reset(const Octree& octree, const krLinear::Point& p) {
  m_point = p;
  m_queue.clear();
  push(octree.getRoot());
  if (!get().isLeaf()) next();
}

void OctreeClosestIt::push(const OctreeIterator& cell) {
  // A child's box lies within its parent's and is no nearer, so a leaf at the front cannot be
  // beaten by cells still unopened.
  m_queue.append({cell.distance2(m_point), cell});
  std::push_heap(m_queue.begin(), m_queue.end());
}

void OctreeClosestIt::next() {
  do {
    std::pop_heap(m_queue.begin(), m_queue.end());
    const OctreeIterator parent = m_queue.back().cell;
    m_queue.eraseBack();
    for (int i = 0; i < 8; ++i) {
      OctreeIterator child = parent;
      if (child.descend(i)) push(child);
    }
  } while (valid() && !get().isLeaf());
}

void OctreeLeafIterator::reset(const Octree& octree) {
  m_stack.clear();
  m_stack.reserve(7 * octree.numLevels() + 1);
  m_stack.append(octree.getRoot());
  findLeaf();
}

void OctreeLeafIterator::next() {
  m_stack.eraseBack();
  findLeaf();
}

void OctreeLeafIterator::findLeaf() {
  while (valid() && !get().isLeaf()) {
    const OctreeIterator parent = get();
    m_stack.eraseBack();
    for (int i = 0; i < 8; ++i) {
      OctreeIterator child = parent;
      if (child.descend(i)) m_stack.append(child);
    }
  }
}

}  // namespace krGeom
