#pragma once

#include "kr/vector.h"
#include "krGeom/Array.h"
#include "krGeom/BoundingBox.h"

namespace krGeom {

// Finds points in boxes and grows point by point. The points, three floats each, lie in an array
// that belongs to the caller, who may move it but must not change the points. One that is not a
// number is never found.
class KDTree {
 public:
  explicit KDTree(int maxPoints);  // a hint; more may be inserted

  void insert(int index, const float* points);
  // A point in the closed box, the same one in every run, or -1.
  int search(const BoundingBox& box, const float* points) const;
  void searchAll(const BoundingBox& box, const float* points, kr::vector<int>& out) const;  // adds

 private:
  static constexpr int kBucketSize = 16;

  struct Item {  // has its own copy of the point, so that a bucket is read in one go
    float p[3];
    int index;
  };
  // Points on the plane may lie in either half.
  struct Node {
    int axis = -1;  // -1 for a bucket
    float plane = 0;
    int first = 0;  // lower half, the upper one follows; of a bucket its first item
    int numPoints = 0;
  };

  void build(int node, Item* items, int n);
  void dissolve(int node, Array<Item>& items);
  template <class Found>
  void visit(const BoundingBox& box, const Found& found) const;

  Array<Node> m_nodes;
  Array<Item> m_items;
  Array<int> m_freeNodes;  // pairs
  Array<int> m_freeBuckets;
};

}  // namespace krGeom
