/*
 * Grows a KDTree one point at a time and compares its box queries with a plain scan over the
 * points inserted so far. Four point sources take turns, each with a new tree; after every
 * thirtieth insertion, from the first on, a random box is asked for. searchAll must find the same
 * indices as the scan, and search the first one that searchAll lists, or -1.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <random>
#include <vector>

#include "krGeom/KDTree.h"

namespace krGeom {
namespace {

TEST(KDTree, AgreesWithTryingAllPoints) {
  std::mt19937 random(1);
  // Whole numbers from 0 to 999, so coordinates repeat and points can lie exactly on a face of a
  // box.
  const auto number = [&] { return float(random() % 1000); };
  const struct {
    const char* name;
    std::function<std::vector<float>(int)> point;
  } cases[] = {
      {"random",
       [&](int) {
         return std::vector{number(), number(), number()};
       }},
      {"sorted",
       [&](int i) {
         return std::vector{i / 3.f, i / 3.f, 0.f};
       }},
      {"few places",
       [&](int i) {
         return std::vector{i % 3 * 400.f, 5.f, 5.f};
       }},
      {"some not numbers",
       [&](int i) {
         return std::vector{i % 5 ? number() : NAN, 1.f, 1.f};
       }},
  };
  for (const auto& c : cases) {
    KDTree tree(10);
    std::vector<float> points;
    EXPECT_EQ(tree.search(BoundingBox(krLinear::PointFlt(0, 0, 0), 1e9f), nullptr), -1);
    for (int i = 0; i < 3000; ++i) {
      const std::vector<float> p = c.point(i);
      points.insert(points.end(), p.begin(), p.end());
      tree.insert(i, points.data());
      if (i % 30) continue;
      const BoundingBox box(krLinear::PointFlt(number(), number(), number()), number());
      std::vector<int> expected;
      for (int k = 0; k <= i; ++k) {
        bool inside = true;
        for (int axis = 0; axis < 3; ++axis) {
          const float x = points[3 * k + axis];
          // A NAN coordinate fails both comparisons, so such a point is expected in no box.
          inside = inside && x >= box.min[axis] && x <= box.max[axis];
        }
        if (inside) expected.push_back(k);
      }
      kr::vector<int> found;
      tree.searchAll(box, points.data(), found);
      EXPECT_EQ(tree.search(box, points.data()), found.isEmpty() ? -1 : found[0]);
      // Sorting waits until search has been compared with the first index in the tree's own order.
      std::sort(found.begin(), found.end());
      ASSERT_EQ(std::vector<int>(found.begin(), found.end()), expected) << c.name;
    }
  }
}

}  // namespace
}  // namespace krGeom
