#pragma once

#include "kr/vector.h"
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

  struct Item {
    float p[3];
    int index;
  };
  // Has its own copies of the points, coordinate by coordinate, so that they can be compared side
  // by side. Unused places hold no number.
  struct alignas(64) Bucket {
    float p[3][kBucketSize];
    int index[kBucketSize];
    unsigned inside(const BoundingBox& box) const;
  };
  // Points on the plane may lie in either half.
  struct Node {
    int axis = -1;  // -1 for a bucket
    float plane = 0;
    int child = 0;  // lower half, the upper one follows; or the bucket
    int numPoints = 0;
  };

  void build(int node, Item* items, int n);
  static bool leans(int lower, int upper, int ratio);
  bool rotate(int node);
  static int longestAxis(const Item* items, int n);
  void add(int node, const Item& item);
  void dissolve(int node, kr::vector<Item>& items);
  template <class Found>
  void visit(const BoundingBox& box, const Found& found) const;

  kr::vector<Node> m_nodes;
  kr::vector<Bucket> m_buckets;
  kr::vector<int> m_freeNodes;  // pairs
  kr::vector<int> m_freeBuckets;
};

}  // namespace krGeom
