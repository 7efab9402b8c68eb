/*
 * Checks clusterBoxes against a plain quadratic method that joins two boxes at a time, on random
 * boxes from a fixed seed. The two must agree on the groups and on the order within and between
 * them.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "modelbase/stitch/box_clusters.h"

namespace krModelDefn {
namespace {

using Boxes = std::vector<krLinear::Range3d>;
using Clusters = std::vector<std::vector<int>>;

Clusters joinOneByOne(Boxes boxes, double tolerance) {
  const auto reach = [&](size_t i) {
    const krLinear::Point size = boxes[i].size();
    return tolerance >= 0 ? tolerance : 0.1 * std::max({size.x, size.y, size.z});
  };
  Clusters clusters;
  for (int i = 0; i < int(boxes.size()); ++i) clusters.push_back({i});
  for (size_t before = 0; before != boxes.size();) {
    before = boxes.size();
    for (size_t i = 0; i < boxes.size(); ++i)
      for (size_t j = boxes.size() - 1; j > i; --j) {
        if (!boxes[i].intersects(boxes[j], std::max(reach(i), reach(j)))) continue;
        // Box i grows at once, so the remaining j are tested against the larger box; those already
        // passed over wait for the next sweep.
        boxes[i].include(boxes[j]);
        clusters[i].insert(clusters[i].end(), clusters[j].begin(), clusters[j].end());
        // As j counts down, erasing it moves only boxes that were tested already.
        boxes.erase(boxes.begin() + j);
        clusters.erase(clusters.begin() + j);
      }
  }
  for (std::vector<int>& cluster : clusters) std::ranges::sort(cluster);
  return clusters;
}

TEST(box_clusters, AgreeWithJoiningOneByOne) {
  std::mt19937 random(1);
  for (int n = 0; n < 150; n += 5) {
    Boxes boxes;
    for (int i = 0; i < n; ++i) {
      const krLinear::Point corner(random() % 150, random() % 150, 0);
      // Sides are 1 to 9 in x and 0 to 8 in y, so some boxes have no height.
      boxes.emplace_back(corner, corner + krLinear::Vector(1 + random() % 9, random() % 9, 0));
    }
    if (n == 50) boxes[7].setUnbounded();
    for (const double tolerance : {-1.0, 1.5})
      EXPECT_EQ(clusterBoxes(boxes, tolerance), joinOneByOne(boxes, tolerance)) << n;
  }
}

}  // namespace
}  // namespace krModelDefn
