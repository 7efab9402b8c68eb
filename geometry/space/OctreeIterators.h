#pragma once

#include <immintrin.h>

#include <cfloat>

#include "geometry/space/BoxTests.h"
#include "geometry/space/Ray.h"
#include "kr/vector.h"
#include "krGeom/Octree.h"

// Walks over the leaves of an octree, which must stay as it is meanwhile:
//
//   for (OctreeClosestIt it(octree, p); it.valid(); it.next()) use(it.get());
//
// get, getDistance2 and next need a valid iterator. Walks on one octree may run on many threads.
namespace krGeom {

// Every leaf, those with the nearest boxes first.
class OctreeClosestIt {
 public:
  OctreeClosestIt() = default;
  OctreeClosestIt(const Octree& octree, const krLinear::Point& p) { reset(octree, p); }
  void reset(const Octree& octree, const krLinear::Point& p);  // keeps the memory

  bool valid() const { return !m_queue.isEmpty(); }
  const OctreeIterator& get() const { return m_queue.front().cell; }
  double getDistance2() const { return m_queue.front().distance2; }
  void next();

 private:
  struct Entry {
    double distance2;
    OctreeIterator cell;

    friend bool operator<(const Entry& a, const Entry& b) { return a.distance2 > b.distance2; }
  };
  void push(const OctreeIterator& cell);

  krLinear::Point m_point;
  kr::vector<Entry> m_queue;  // a heap
};

// Calls visit(leaf) for the leaves that come nearer to p than the root of reach2, which the calls
// may make smaller. Roughly the nearest first: quicker than OctreeClosestIt, which sorts them.
template <class Visit>
void visitNearLeaves(const OctreeIterator& cell, const krLinear::Point& p, double& reach2,
                     const Visit& visit) {
  if (cell.isLeaf()) return visit(cell);
  OctreeIterator lowest = cell;
  lowest.descend(0);
  // From p to the lower and to the upper half along each axis, all axes at once: nobody could
  // predict the jumps.
  const auto wide = [](const auto& v) { return _mm256_setr_pd(v[0], v[1], v[2], 0); };
  const __m256d x = wide(p), plane = wide(lowest.max), zero = _mm256_setzero_pd();
  const __m256d lower = _mm256_max_pd(zero, _mm256_max_pd(wide(cell.min) - x, x - plane));
  const __m256d upper = _mm256_max_pd(zero, _mm256_max_pd(plane - x, x - wide(cell.max)));
  const int nearest = _mm256_movemask_pd(_mm256_cmp_pd(upper, lower, _CMP_LT_OQ));
  const __m256d near = _mm256_min_pd(lower, upper), far = _mm256_max_pd(lower, upper);
  const __m256d near2 = near * near, far2 = far * far;
  const auto visitPart = [&](int k, double gap2) {
    OctreeIterator part = cell;
    if (gap2 < reach2 && part.descend(k ^ nearest)) visitNearLeaves(part, p, reach2, visit);
  };
  visitPart(0, near2[0] + near2[1] + near2[2]);
  const double beside[] = {far2[0] + near2[1] + near2[2], near2[0] + far2[1] + near2[2],
                           near2[0] + near2[1] + far2[2]};
  if (!(std::min(std::min(beside[0], beside[1]), beside[2]) < reach2)) return;  // as a rule
  visitPart(1, beside[0]);
  visitPart(2, beside[1]);
  visitPart(4, beside[2]);
  visitPart(3, far2[0] + far2[1] + near2[2]);
  visitPart(5, far2[0] + near2[1] + far2[2]);
  visitPart(6, near2[0] + far2[1] + far2[2]);
  visitPart(7, far2[0] + far2[1] + far2[2]);
}

// What the walks below have to know of a shape: whether it meets a box, and along which direction
// the cells are visited from front to back.
template <class Shape>
struct OctreeShape {
  static bool meets(const BoundingBox& box, const Shape& shape) { return intersects(box, shape); }
  static krLinear::Vector direction(const Shape&) { return krLinear::Vector::xAxis; }
};
template <>
struct OctreeShape<Frustum> {
  static bool meets(const BoundingBox& box, const Frustum& f) { return intersects(box, f); }
  static krLinear::Vector direction(const Frustum& f) { return f.getVector(); }
};
template <>
struct OctreeShape<BoundingBox> {
  static bool meets(const BoundingBox& a, const BoundingBox& b) { return a.intersects(b); }
  static krLinear::Vector direction(const BoundingBox&) { return krLinear::Vector::xAxis; }
};
template <>
struct OctreeShape<Ray> {
  static bool meets(const BoundingBox& box, const Ray& r) { return r.intersects(box, 0, FLT_MAX); }
  static krLinear::Vector direction(const Ray& r) { return r.direction(); }
};

// The leaves whose boxes meet a shape. It is not copied: it must stay in place during the walk.
template <class Shape>
class OctreeShapeIterator {
 public:
  explicit OctreeShapeIterator(const Octree& octree)  // not valid until it gets a shape
      : m_octree(octree), m_stack(8 * octree.numLevels()) {}
  OctreeShapeIterator(const Octree& octree, const Shape& shape) : OctreeShapeIterator(octree) {
    reset(shape);
  }
  OctreeShapeIterator(const Octree& octree, const Shape&& shape) = delete;
  OctreeShapeIterator(const OctreeShapeIterator&) = delete;

  void reset(const Shape& shape) { reset(shape, OctreeShape<Shape>::direction(shape)); }
  void reset(const Shape&& shape) = delete;

  bool valid() const { return m_size > 0; }
  const OctreeIterator& get() const { return m_stack[m_size - 1]; }
  void next() {
    --m_size;
    findLeaf();
  }

 protected:
  void reset(const Shape& shape, const krLinear::Vector& direction) {
    m_shape = &shape;
    m_octree.getNodeOrdering(direction, m_order);
    m_size = 0;
    push(m_octree.getRoot());
    findLeaf();
  }

 private:
  void push(const OctreeIterator& cell) {
    if (OctreeShape<Shape>::meets(cell, *m_shape)) m_stack[m_size++] = cell;
  }
  // Each step takes one cell and adds up to eight, so there are never more than 7 for each level
  // and one.
  void findLeaf() {
    while (m_size > 0 && !get().isLeaf()) {
      const OctreeIterator parent = m_stack[--m_size];
      for (int k = 7; k >= 0; --k) {
        OctreeIterator child = parent;
        if (child.descend(m_order[k])) push(child);
      }
    }
  }

  const Octree& m_octree;
  const Shape* m_shape = nullptr;
  int m_order[8];
  int m_size = 0;
  Array<OctreeIterator> m_stack;
};

using OctreeIntersectIt = OctreeShapeIterator<Frustum>;
using OctreeBBoxIntersectIt = OctreeShapeIterator<BoundingBox>;
using OctreeRayIntersectIt = OctreeShapeIterator<Ray>;
using OctreeSphereIntersectIt = OctreeShapeIterator<Sphere>;

// Every leaf, depth first.
class OctreeLeafIterator {
 public:
  explicit OctreeLeafIterator(const Octree& octree) { reset(octree); }
  void reset(const Octree& octree);

  bool valid() const { return !m_stack.isEmpty(); }
  const OctreeIterator& get() const { return m_stack.back(); }
  void next();

 private:
  void findLeaf();

  kr::vector<OctreeIterator> m_stack;
};

}  // namespace krGeom
