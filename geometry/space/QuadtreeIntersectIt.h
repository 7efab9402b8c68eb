#pragma once

#include "kr/vector.h"
#include "krGeom/Octree.h"

namespace krGeom {

// The leaves of a quadtree that meet a box in x and y. Tree and box must stay in place during the
// walk. get and next need a valid iterator.
class QuadtreeIntersectIt {
 public:
  QuadtreeIntersectIt() = default;  // not valid
  QuadtreeIntersectIt(const Quadtree& quadtree, const BoundingBox& box) { reset(quadtree, box); }
  void reset(const Quadtree& quadtree, const BoundingBox& box);

  bool valid() const { return !m_stack.isEmpty(); }
  const QuadtreeIterator& get() const { return m_stack.back(); }
  void next();

 private:
  void push(const QuadtreeIterator& cell);
  void findLeaf();

  const BoundingBox* m_box = nullptr;
  kr::vector<QuadtreeIterator> m_stack;
};

}  // namespace krGeom
