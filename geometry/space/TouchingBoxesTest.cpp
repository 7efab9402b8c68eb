#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

#include "geometry/space/TouchingBoxes.h"

namespace krGeom {
namespace {

TEST(TouchingBoxes, AgreesWithTryingAllPairs) {
  std::mt19937 random(1);
  for (const int n : {0, 1, 9, 400}) {
    std::vector<krLinear::Range3d> boxes(n);  // every seventh stays unbounded
    for (int i = 0; i < n; ++i) {
      const krLinear::Point corner(random() % 30, random() % 30, random() % 3);
      if (i % 7) boxes[i] = grown(krLinear::Range3d(corner), random() % 3);
    }
    std::vector<std::pair<int, int>> found, expected;
    forEachTouchingPair(boxes, [&](int i, int j) { found.emplace_back(i, j); });
    for (int i = 0; i < n; ++i)
      for (int j = i + 1; j < n; ++j)
        if (i % 7 && j % 7 && boxes[i].intersects(boxes[j], 0.5)) expected.emplace_back(i, j);
    std::ranges::sort(found);
    EXPECT_EQ(found, expected) << n << " boxes";
  }
}

}  // namespace
}  // namespace krGeom
