/*
 * Fills a map out of order, sorts it, then checks lookups before and after erasing and purging.
 */
#include <gtest/gtest.h>

#include "geometry/topo/ArrayMap.h"

namespace krGeom {
namespace {

TEST(ArrayMap, FindsWhatWasNotErased) {
  ArrayMap<int, int> map(-1);
  map.reserve(5);
  // Once sorted, 4 stands at place 2, not 4, so finding it takes the binary search.
  for (const int key : {9, 0, 4, 1, 7}) map.append(key, 10 * key);
  map.sort();
  for (int key = -1; key < 12; ++key) {
    const bool has = key == 9 || key == 0 || key == 4 || key == 1 || key == 7;
    EXPECT_EQ(map.get(key), has ? 10 * key : -1) << key;
  }
  map.erase(0);
  map.erase(7);
  map.erase(8);
  EXPECT_EQ(map.find(0), map.end());
  EXPECT_EQ(map.get(7), -1);
  EXPECT_EQ(map.size(), 5);
  map.purge();
  EXPECT_EQ(map.size(), 3);
  EXPECT_EQ(map.get(9), 90);
}

}  // namespace
}  // namespace krGeom
