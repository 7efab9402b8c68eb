#include "krGeom/KDTree.h"

#include <algorithm>
#include <cmath>

namespace krGeom {
namespace {

// Takes what was given back, or else n new elements.
template <class T>
int allocate(Array<T>& elements, Array<int>& free, int n) {
  if (free.size() == 0) {
    elements.resize(elements.size() + n);
    return elements.size() - n;
  }
  const int first = free[free.size() - 1];
  free.resize(free.size() - 1);
  return first;
}

}  // namespace

KDTree::KDTree(int) { build(allocate(m_nodes, m_freeNodes, 1), nullptr, 0); }

void KDTree::build(int node, Item* items, int n) {
  if (n <= kBucketSize) {
    const int first = allocate(m_items, m_freeBuckets, kBucketSize);
    std::copy_n(items, n, m_items.data() + first);
    m_nodes[node] = {-1, 0, first, n};
    return;
  }
  BoundingBox box;
  for (int i = 0; i < n; ++i) box.extend(krLinear::PointFlt(items[i].p));
  const krLinear::VectorFlt size = box.halfDiagonal();
  const int axis = size.x >= size.y && size.x >= size.z ? 0 : size.y >= size.z ? 1 : 2;
  const int half = n / 2;
  std::nth_element(items, items + half, items + n,
                   [axis](const Item& a, const Item& b) { return a.p[axis] < b.p[axis]; });
  const int children = allocate(m_nodes, m_freeNodes, 2);
  m_nodes[node] = {axis, items[half].p[axis], children, n};
  build(children, items, half);
  build(children + 1, items + half, n - half);
}

// Moves the node's points behind the items and gives back everything below it.
void KDTree::dissolve(int node, Array<Item>& items) {
  const Node old = m_nodes[node];
  if (old.axis < 0) {
    for (int i = 0; i < old.numPoints; ++i) items.append(m_items[old.first + i]);
    m_freeBuckets.append(old.first);
    return;
  }
  dissolve(old.first, items);
  dissolve(old.first + 1, items);
  m_freeNodes.append(old.first);
}

// A subtree is built anew when one half outweighs the other by three to one, which makes an
// insertion O(log^2 n) on average whatever the order of the points.
void KDTree::insert(int index, const float* points) {
  const float* p = points + 3L * index;
  if (std::isnan(p[0]) || std::isnan(p[1]) || std::isnan(p[2])) return;
  const Item item = {{p[0], p[1], p[2]}, index};
  int node = 0;
  while (m_nodes[node].axis >= 0) {
    const auto [axis, plane, first, numPoints] = m_nodes[node];
    const int lower = m_nodes[first].numPoints, upper = m_nodes[first + 1].numPoints;
    const bool up = p[axis] > plane || (p[axis] == plane && upper < lower);
    if ((up ? upper : lower) > 3 * (up ? lower : upper) + kBucketSize) break;
    ++m_nodes[node].numPoints;
    node = first + up;
  }
  Node& place = m_nodes[node];
  if (place.axis < 0 && place.numPoints < kBucketSize) {
    m_items[place.first + place.numPoints++] = item;
    return;
  }
  Array<Item> items;
  dissolve(node, items);
  items.append(item);
  build(node, items.data(), items.size());
}

// Calls found(index) for the points in the box until it returns true.
template <class Found>
void KDTree::visit(const BoundingBox& box, const Found& found) const {
  int waiting[128];  // halves that weigh no more than 3 to 1 nest far less deep
  int numWaiting = 0;
  for (int node = 0;;) {
    const auto [axis, plane, first, numPoints] = m_nodes[node];
    if (axis >= 0) {
      const bool lower = box.min[axis] <= plane, upper = box.max[axis] >= plane;
      if (lower && upper) waiting[numWaiting++] = first + 1;
      if (lower || upper) {
        node = first + !lower;
        continue;
      }
    }
    for (const Item *item = m_items.data() + first, *end = item + (axis < 0 ? numPoints : 0);
         item != end; ++item) {
      const float* p = item->p;
      if (p[0] >= box.min[0] && p[0] <= box.max[0] && p[1] >= box.min[1] && p[1] <= box.max[1] &&
          p[2] >= box.min[2] && p[2] <= box.max[2] && found(item->index)) {
        return;
      }
    }
    if (numWaiting == 0) return;
    node = waiting[--numWaiting];
  }
}

int KDTree::search(const BoundingBox& box, const float*) const {
  int result = -1;
  visit(box, [&](int index) {
    result = index;
    return true;
  });
  return result;
}

void KDTree::searchAll(const BoundingBox& box, const float*, kr::vector<int>& out) const {
  visit(box, [&](int index) {
    out.append(index);
    return false;
  });
}

}  // namespace krGeom
