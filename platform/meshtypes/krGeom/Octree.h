#pragma once

#include "kr/ReferenceCount.h"
#include "krGeom/Array.h"
#include "krGeom/BoundingBox.h"

namespace krGeom {

template <int Axes>
class CellIterator;

// Points sorted into nested cells; the common part of Octree and Quadtree. An inner cell has all
// its children, also empty ones, so the leaves tile the root's box. Only where a box has no extent
// along an axis the upper children of that axis are absent, since they would repeat the lower ones.
template <int Axes>
class CellTree : public kr::ReferenceCount {
 public:
  CellIterator<Axes> getRoot() const;
  int numLevels() const { return m_numLevels; }  // 1 when the root is a leaf
  int numVoxels() const { return m_numLeaves; }
  const int* pointIndices() const { return m_pointIndices.data(); }  // leaf after leaf, ascending
  int numBytesUsed() const;
  double partitionTime() const { return m_partitionTime; }  // seconds that it took to build

 protected:
  CellTree(int n, const float* points, const BoundingBox& box, int leafCapacity);

 private:
  friend class CellIterator<Axes>;

  struct Node {
    int child;  // the first of the children, which lie side by side; of a leaf ~(its number)
    int firstPoint, numPoints;
  };
  struct Builder;

  BoundingBox m_box;
  Array<Node> m_nodes;
  Array<int> m_pointIndices;
  int m_numLeaves = 0;
  int m_numLevels = 0;
  double m_partitionTime = 0;
};

// Stands on a cell and serves as its box. It must not outlive the tree.
template <int Axes>
class CellIterator : public BoundingBox {
 public:
  CellIterator() = default;  // no cell, an invalid box

  bool isLeaf() const { return node().child < 0; }
  int voxel() const { return ~node().child; }           // number of the leaf
  int firstPoint() const { return node().firstPoint; }  // in pointIndices()
  int numPoints() const { return node().numPoints; }

  // Bit 0 of the child takes the upper half in x, bit 1 in y, bit 2 in z. False, and nothing
  // changed, in a leaf and for an absent child.
  bool descend(int child) {
    const int first = node().child;
    if (first < 0) return false;
    BoundingBox box = *this;
    for (int axis = 0; axis < Axes; ++axis) {
      const float plane = cut(min[axis], max[axis]);
      const bool upper = child >> axis & 1;
      if (plane < max[axis])
        (upper ? box.min : box.max)[axis] = plane;
      else if (upper)
        return false;
    }
    static_cast<BoundingBox&>(*this) = box;
    m_node = first + child;
    return true;
  }

 private:
  friend class CellTree<Axes>;

  CellIterator(const BoundingBox& box, const CellTree<Axes>* tree)
      : BoundingBox(box), m_tree(tree) {}

  // Where a side is cut, or its end when it is too short for that. Not in the middle: whole sheets
  // of triangles lie on a model's planes of symmetry, and would be listed on both sides of the cut.
  static float cut(float low, float high) {
    const float plane = low + 0.4999f * (high - low);
    return low < plane && plane < high ? plane : high;
  }
  const typename CellTree<Axes>::Node& node() const { return m_tree->m_nodes[m_node]; }

  const CellTree<Axes>* m_tree = nullptr;
  int m_node = 0;
};

template <int Axes>
CellIterator<Axes> CellTree<Axes>::getRoot() const {
  return {m_box, this};
}

using OctreeIterator = CellIterator<3>;
using QuadtreeIterator = CellIterator<2>;

class Octree : public CellTree<3> {
 public:
  // Three floats per point; they are not kept. Points outside the box go to the nearest cell. The
  // flag has no effect.
  Octree(int n, const float* points, const BoundingBox& box, bool, int leafCapacity)
      : CellTree(n, points, box, leafCapacity) {}

  // Children from front to back along d.
  void getNodeOrdering(const krLinear::Vector& d, int order[8]) const {
    const int nearest = (d.x < 0) | (d.y < 0) << 1 | (d.z < 0) << 2;
    for (int k = 0; k < 8; ++k) order[k] = k ^ nearest;
  }
};

// Over x and y; the cells have the z range of the root's box.
class Quadtree : public CellTree<2> {
 public:
  Quadtree(int n, const float* coords, const BoundingBox& box) : CellTree(n, coords, box, 16) {}
};

extern template class CellTree<2>;
extern template class CellTree<3>;

}  // namespace krGeom
