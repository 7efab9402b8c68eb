#include "krGeom/KDTree.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <span>

#include "kr/fetch.h"

namespace krGeom {
namespace {

// Takes what was given back, or else n new elements.
template <class T>
int allocate(kr::vector<T>& elements, kr::vector<int>& free, int n) {
  if (free.isEmpty()) {
    elements.setSize(elements.size() + n);
    return elements.size() - n;
  }
  const int first = free.back();
  free.eraseBack();
  return first;
}

}  // namespace

// One bit for each place.
unsigned KDTree::Bucket::inside(const BoundingBox& box) const {
  unsigned bits = 0;
  for (int i = 0; i < kBucketSize; ++i) {
    const bool isInside = (p[0][i] >= box.min[0]) & (p[0][i] <= box.max[0]) &
                          (p[1][i] >= box.min[1]) & (p[1][i] <= box.max[1]) &
                          (p[2][i] >= box.min[2]) & (p[2][i] <= box.max[2]);
    bits |= unsigned(isInside) << i;
  }
  return bits;
}

KDTree::KDTree(int) { build(allocate(m_nodes, m_freeNodes, 1), nullptr, 0); }

void KDTree::build(int node, Item* items, int n) {
  if (n <= kBucketSize) {
    const int child = allocate(m_buckets, m_freeBuckets, 1);
    m_nodes[node] = {-1, 0, child, 0};
    std::fill_n(m_buckets[child].p[0], 3 * kBucketSize, NAN);
    for (int i = 0; i < n; ++i) add(node, items[i]);
    return;
  }
  const int axis = longestAxis(items, n), half = n / 2;
  std::nth_element(items, items + half, items + n,
                   [axis](const Item& a, const Item& b) { return a.p[axis] < b.p[axis]; });
  const int children = allocate(m_nodes, m_freeNodes, 2);
  m_nodes[node] = {axis, items[half].p[axis], children, n};
  build(children, items, half);
  build(children + 1, items + half, n - half);
}

int KDTree::longestAxis(const Item* items, int n) {
  float low[3], high[3];
  std::copy_n(items[0].p, 3, low);
  std::copy_n(items[0].p, 3, high);
  for (int i = 1; i < n; ++i) {
    for (int axis = 0; axis < 3; ++axis) {
      low[axis] = std::min(low[axis], items[i].p[axis]);
      high[axis] = std::max(high[axis], items[i].p[axis]);
    }
  }
  int longest = 0;
  for (int axis = 1; axis < 3; ++axis) {
    if (high[axis] - low[axis] > high[longest] - low[longest]) longest = axis;
  }
  return longest;
}

void KDTree::add(int node, const Item& item) {
  Bucket& bucket = m_buckets[m_nodes[node].child];
  const int i = m_nodes[node].numPoints++;
  for (int axis = 0; axis < 3; ++axis) bucket.p[axis][i] = item.p[axis];
  bucket.index[i] = item.index;
}

// Moves the node's points behind the items and gives back everything below it.
void KDTree::dissolve(int node, kr::vector<Item>& items) {
  const auto [axis, plane, child, numPoints] = m_nodes[node];
  if (axis >= 0) {
    dissolve(child, items);
    dissolve(child + 1, items);
    m_freeNodes.append(child);
    return;
  }
  const Bucket& bucket = m_buckets[child];
  for (int i = 0; i < numPoints; ++i) {
    items.append({{bucket.p[0][i], bucket.p[1][i], bucket.p[2][i]}, bucket.index[i]});
  }
  m_freeBuckets.append(child);
}

// Whether one half outweighs the other by more than the ratio. Small subtrees may lean.
bool KDTree::leans(int lower, int upper, int ratio) {
  return std::max(lower, upper) > ratio * std::min(lower, upper) + kBucketSize;
}

// Hands the inner part of the heavier half to the lighter one, if both are cut along the same axis
// and the halves are even then.
bool KDTree::rotate(int node) {
  const Node old = m_nodes[node];
  const int pair = old.child;
  const Node lower = m_nodes[pair], upper = m_nodes[pair + 1];
  const bool up = upper.numPoints > lower.numPoints;
  const Node heavy = up ? upper : lower, light = up ? lower : upper;
  if (heavy.axis != old.axis) return false;
  const Node inner = m_nodes[heavy.child + !up], outer = m_nodes[heavy.child + up];
  const int sum = light.numPoints + inner.numPoints;
  if (leans(sum, outer.numPoints, 2) || leans(light.numPoints, inner.numPoints, 2)) return false;

  m_nodes[node].plane = heavy.plane;
  m_nodes[pair + up] = outer;
  m_nodes[pair + !up] = {old.axis, old.plane, heavy.child, sum};
  m_nodes[heavy.child + !up] = light;
  m_nodes[heavy.child + up] = inner;
  return true;
}

// When one half outweighs the other by three to one, they are evened out, or else the subtree is
// built anew. That makes an insertion O(log^2 n) on average whatever the order of the points, and
// O(log n) for points in a row.
void KDTree::insert(int index, const float* points) {
  const float* p = points + 3L * index;
  if (std::isnan(p[0]) || std::isnan(p[1]) || std::isnan(p[2])) return;
  const Item item = {{p[0], p[1], p[2]}, index};
  int node = 0;
  while (m_nodes[node].axis >= 0) {
    const int child = m_nodes[node].child;
    if (leans(m_nodes[child].numPoints, m_nodes[child + 1].numPoints, 3) && !rotate(node)) break;
    const auto [axis, plane, children, numPoints] = m_nodes[node];
    const bool lighter = m_nodes[children + 1].numPoints < m_nodes[children].numPoints;
    ++m_nodes[node].numPoints;
    node = children + (p[axis] > plane || (p[axis] == plane && lighter));
  }
  if (m_nodes[node].axis < 0 && m_nodes[node].numPoints < kBucketSize) {
    add(node, item);
    return;
  }
  kr::vector<Item> items;
  dissolve(node, items);
  items.append(item);
  build(node, items.data(), items.size());
}

// Calls found(index) for the points in the box until it returns true. Buckets are read a few at a
// time, so that they come from memory while the walk goes on to the next ones.
template <class Found>
void KDTree::visit(const BoundingBox& box, const Found& found) const {
  constexpr int kAtOnce = 8;
  const Bucket* buckets[kAtOnce];
  int waiting[128];  // halves that weigh no more than 3 to 1 nest far less deep
  int numBuckets = 0, numWaiting = 0;
  for (int node = 0;;) {
    const auto [axis, plane, child, numPoints] = m_nodes[node];
    if (axis >= 0) {
      const bool lower = box.min[axis] <= plane, upper = box.max[axis] >= plane;
      if (lower && upper) waiting[numWaiting++] = child + 1;
      if (lower || upper) {
        node = child + !lower;
        continue;
      }
    } else {
      const Bucket& bucket = m_buckets[child];
      for (const float* p : bucket.p) kr::fetch(p);
      buckets[numBuckets++] = &bucket;
    }
    if (numWaiting == 0 || numBuckets == kAtOnce) {
      for (const Bucket* bucket : std::span(buckets, numBuckets)) {
        for (unsigned inside = bucket->inside(box); inside; inside &= inside - 1) {
          if (found(bucket->index[std::countr_zero(inside)])) return;
        }
      }
      if (numWaiting == 0) return;
      numBuckets = 0;
    }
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
