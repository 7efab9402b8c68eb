/*
 * Builds sets from pairs, inverts them and compares both with nested vectors, including empty
 * sets, repeated elements and keys out of range.
 */
#include <gtest/gtest.h>

#include <vector>

#include "krGeom/ArrayOfSets.h"

namespace krGeom {
namespace {

std::vector<std::vector<int>> setsOf(const ArrayOfSets& sets) {
  std::vector<std::vector<int>> result;
  for (int i = 0; i < sets.size(); ++i) {
    result.emplace_back(sets.getSet(i), sets.getSet(i) + sets.getSetSize(i));
  }
  return result;
}

TEST(ArrayOfSets, GroupsPairsAndInverts) {
  const int pairs[] = {2, 7, 0, 1, 2, 3, -1, 5, 3, 9, 2, 3};
  ArrayOfSets sets;
  sets.assignFromPairs(3, 6, pairs);
  // The pairs that begin with -1 and 3 are dropped; the repeated 3 stays.
  EXPECT_EQ(setsOf(sets), (std::vector<std::vector<int>>{{1}, {}, {7, 3, 3}}));

  ArrayOfSets inverse;
  inverse.assignInverse(sets, 4);
  // Element 7 has no set among 0 to 3. Set 2 holds 3 twice and so appears twice.
  EXPECT_EQ(setsOf(inverse), (std::vector<std::vector<int>>{{}, {0}, {}, {2, 2}}));

  sets.assignFromPairs(0, 6, pairs);
  EXPECT_EQ(sets.size(), 0);
  EXPECT_EQ(ArrayOfSets(4, 10).starts()[4], 10);
}

}  // namespace
}  // namespace krGeom
