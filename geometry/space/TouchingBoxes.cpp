/*
 * Reports each pair of touching boxes once, by their indices in the input, the lower one first.
 * The finite boxes are copied and sorted into a tree whose nodes refer to stretches of that one
 * array. Pairs are then sought within each half of a node and between its halves, leaving out
 * subtrees whose boxes are apart.
 */
#include "geometry/space/TouchingBoxes.h"

#include <algorithm>
#include <cmath>
#include <vector>

// A bounding volume hierarchy, split at medians, is tested against itself: O(n log n) and the
// number of pairs for boxes of similar size, also where many share their range on an axis.

namespace krGeom {
namespace {

using krLinear::Range3d;

// Boxes that share only a face, edge or corner touch as well. NaN would pass all these
// comparisons.
bool touch(const Range3d& a, const Range3d& b) {
  for (int k = 0; k < 3; ++k)
    if (a.min[k] > b.max[k] || b.min[k] > a.max[k]) return false;
  return true;
}

// What fails here takes part in no pair; NaN would also spoil the order that nth_element relies
// on.
bool isFinite(const Range3d& box) {
  for (int k = 0; k < 3; ++k)
    if (!std::isfinite(box.min[k]) || !std::isfinite(box.max[k])) return false;
  return !box.isUnbounded();
}

class BoxTree {
 public:
  BoxTree(std::span<const Range3d> boxes, const std::function<void(int, int)>& visit)
      : m_visit(visit) {
    for (size_t i = 0; i < boxes.size(); ++i)
      if (isFinite(boxes[i])) m_items.push_back({boxes[i], int(i)});
  }

  void visitPairs() {
    // Nodes hold spans of m_items, so it must not grow or be reordered once they are built.
    if (!m_items.empty()) visitWithin(build(m_items));
  }

 private:
  static constexpr size_t kLeafSize = 8;  // so few are tested faster one by one

  struct Item {
    Range3d box;
    int index;
  };
  struct Node {
    Range3d box;
    std::span<Item> items;
    int low = -1, high = -1;

    bool isLeaf() const { return low < 0; }
  };

  // Needs at least one item. Children are stored before their parent, so the root comes last.
  int build(std::span<Item> items) {
    Node node{items[0].box, items};
    Range3d corners(items[0].box.min);
    for (const Item& item : items) {
      node.box.include(item.box);
      corners.include(item.box.min);
    }
    if (items.size() > kLeafSize) {
      // The spread of the lower corners picks the axis, as the split is by these: long boxes that
      // start at the same place would not be separated.
      const krLinear::Point size = corners.size();
      const int axis = size.x >= std::max(size.y, size.z) ? 0 : size.y >= size.z ? 1 : 2;
      // By count, so nine items make four and five even when all corners coincide, and the
      // recursion ends.
      const size_t half = items.size() / 2;
      std::ranges::nth_element(items, items.begin() + half, {},
                               [axis](const Item& item) { return item.box.min[axis]; });
      node.low = build(items.first(half));
      node.high = build(items.subspan(half));
    }
    // Stored only now, since the calls above grow the vector and would leave a reference dangling.
    m_nodes.push_back(node);
    return int(m_nodes.size()) - 1;
  }

  void visitWithin(int index) const {
    const Node& node = m_nodes[index];
    if (node.isLeaf()) {
      for (size_t i = 0; i < node.items.size(); ++i)
        visitWith(node.items[i], node.items.subspan(i + 1));
      return;
    }
    visitWithin(node.low);
    visitWithin(node.high);
    visitBetween(m_nodes[node.low], m_nodes[node.high]);
  }

  void visitBetween(const Node& a, const Node& b) const {
    if (!touch(a.box, b.box)) return;
    // The larger one is split. When that is a leaf, the other has no more than eight items either.
    if (a.items.size() < b.items.size()) return visitBetween(b, a);
    if (a.isLeaf()) {
      for (const Item& item : a.items)
        if (touch(item.box, b.box)) visitWith(item, b.items);
      return;
    }
    visitBetween(m_nodes[a.low], b);
    visitBetween(m_nodes[a.high], b);
  }

  void visitWith(const Item& item, std::span<const Item> others) const {
    for (const Item& other : others)
      if (touch(item.box, other.box))
        m_visit(std::min(item.index, other.index), std::max(item.index, other.index));
  }

  const std::function<void(int, int)>& m_visit;
  std::vector<Item> m_items;
  std::vector<Node> m_nodes;
};

}  // namespace

void forEachTouchingPair(std::span<const Range3d> boxes,
                         const std::function<void(int, int)>& visit) {
  BoxTree(boxes, visit).visitPairs();
}

// Growing all boxes by a margin finds those up to twice that apart on each axis: [0, 1] and [2, 3]
// touch when grown by 0.5. Unbounded ones stay as they are, and so are still left out above.
Range3d grown(Range3d box, double margin) {
  if (box.isUnbounded()) return box;
  for (int k = 0; k < 3; ++k) box.min[k] -= margin, box.max[k] += margin;
  return box;
}

}  // namespace krGeom
