/*
 * Builds the cells of quadtrees and octrees. The constructor makes a root that holds all points,
 * and Builder splits it recursively, sorting each cell's range from one buffer into the other.
 * Leaves write their point indices into the tree, after which the buffers are freed. The planes
 * come from the same cut function that CellIterator::descend uses, so the boxes seen while walking
 * agree with the sorting.
 */
#include "krGeom/Octree.h"

#include <chrono>

namespace krGeom {

// The root is level 1. The limit ends the recursion for points that no plane separates, such as
// differing points far outside the box.
constexpr int kMaxLevels = 21;

// Sorts a copy of the points, cell by cell, between two buffers. That reads memory in order, needs
// none for each cell and keeps the points of a leaf in ascending order. O(points * levels).
template <int Axes>
struct CellTree<Axes>::Builder {
  static constexpr int kChildren = 1 << Axes;

  struct Item {
    float p[Axes];
    int index;
  };

  CellTree& tree;
  int leafCapacity;
  Array<Item> buffers[2];

  Builder(CellTree& tree, int n, const float* points, int leafCapacity)
      : tree(tree),
        leafCapacity(std::max(leafCapacity, 1)),
        buffers{Array<Item>(n), Array<Item>(n)} {
    for (int i = 0; i < n; ++i) {
      std::copy_n(points + long(Axes) * i, Axes, buffers[0][i].p);
      buffers[0][i].index = i;
    }
  }

  bool coincide(const Item* items, int n) const {
    for (int i = 1; i < n; ++i) {
      // NAN differs from itself, so points that contain it do not count as coincident.
      if (!std::equal(items[0].p, items[0].p + Axes, items[i].p)) return false;
    }
    return true;
  }

  void makeLeaf(int node, const Item* items) {
    const auto [child, first, n] = tree.m_nodes[node];
    for (int i = 0; i < n; ++i) tree.m_pointIndices[first + i] = items[i].index;
    // Leaf 0 is stored as -1 and leaf 1 as -2; the sign tells leaves from inner cells.
    tree.m_nodes[node].child = ~tree.m_numLeaves++;
  }

  void build(int node, const BoundingBox& box, int from, int level) {
    tree.m_numLevels = std::max(tree.m_numLevels, level);
    // Copied out, because the array of nodes can move when it grows below.
    const int first = tree.m_nodes[node].firstPoint, n = tree.m_nodes[node].numPoints;
    const Item* items = buffers[from].data() + first;
    float planes[Axes];
    int cutAxes = 0;  // a bit for each axis on which the box can be cut
    for (int axis = 0; axis < Axes; ++axis) {
      planes[axis] = CellIterator<Axes>::cut(box.min[axis], box.max[axis]);
      cutAxes |= (planes[axis] < box.max[axis]) << axis;
    }
    if (n <= leafCapacity || level == kMaxLevels || !cutAxes || coincide(items, n)) {
      makeLeaf(node, items);
      return;
    }

    const auto childOf = [&](const Item& item) {
      int child = 0;
      for (int axis = 0; axis < Axes; ++axis) child |= (item.p[axis] >= planes[axis]) << axis;
      // On an axis without a cut the plane equals the box's end, and a point there would set the
      // bit. Clearing it sends the point to a child that exists.
      return child & cutAxes;
    };
    int ends[kChildren] = {};
    for (int i = 0; i < n; ++i) ++ends[childOf(items[i])];
    const int children = tree.m_nodes.size();
    tree.m_nodes.resize(children + kChildren);
    tree.m_nodes[node].child = children;
    for (int child = 0, position = first; child < kChildren; ++child) {
      tree.m_nodes[children + child] = {0, position, ends[child]};
      // Turns the count in ends into a start: with first = 10 and counts 2, 0, 3 the starts are
      // 10, 12, 12. The scatter below advances them, and points of one child keep their order.
      position += std::exchange(ends[child], position);
    }
    Item* sorted = buffers[1 - from].data();
    for (int i = 0; i < n; ++i) sorted[ends[childOf(items[i])]++] = items[i];

    for (int child = 0; child < kChildren; ++child) {
      if (child & ~cutAxes) continue;
      BoundingBox part = box;
      for (int axis = 0; axis < Axes; ++axis) {
        if (cutAxes >> axis & 1) (child >> axis & 1 ? part.min : part.max)[axis] = planes[axis];
      }
      // The buffers can trade roles because this range of the old one has been read, and siblings
      // work on separate ranges.
      build(children + child, part, 1 - from, level + 1);
    }
  }
};

template <int Axes>
CellTree<Axes>::CellTree(int n, const float* points, const BoundingBox& box, int leafCapacity)
    : m_box(box) {
  const auto start = std::chrono::steady_clock::now();
  n = std::max(n, 0);
  m_pointIndices.resize(n);
  m_nodes.append({0, 0, n});
  Builder(*this, n, points, leafCapacity).build(0, box, 0, 1);
  m_partitionTime = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

template <int Axes>
int CellTree<Axes>::numBytesUsed() const {
  return int(sizeof(*this) + m_nodes.size() * sizeof(Node) + m_pointIndices.size() * sizeof(int));
}

template class CellTree<2>;
template class CellTree<3>;

}  // namespace krGeom
