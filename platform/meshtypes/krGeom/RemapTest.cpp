/*
 * Checks a deletion map, its use on a list of indices, and the identity.
 */
#include <gtest/gtest.h>

#include "krGeom/Remap.h"

namespace krGeom {
namespace {

TEST(Remap, DeletesAndRenumbers) {
  BitVector removed(5);
  removed.setBit(0);
  removed.setBit(3);
  Remap remap(2, 2);
  EXPECT_EQ(remap(1), -1);
  remap.setDeleteMap(removed);
  ASSERT_EQ(remap.getDomainSize(), 5);
  EXPECT_EQ(remap.getRangeSize(), 3);
  int indices[] = {4, 3, 2, 1, 0, -1};
  remap(indices, 6);
  // The survivors 1, 2 and 4 become 0, 1 and 2, so index 4 reads 2.
  const int expected[] = {2, -1, 1, 0, -1, -1};
  for (int i = 0; i < 6; ++i) EXPECT_EQ(indices[i], expected[i]) << i;

  remap.setSequential();
  EXPECT_EQ(remap(3), 3);
}

}  // namespace
}  // namespace krGeom
