#include <gtest/gtest.h>

#include "geometry/mesh/elements/InvertRemap.h"

namespace krGeom {
namespace {

TEST(InvertRemap, CollectsTheOldIndices) {
  Remap remap(3, 2);
  ArrayOfSets sets;
  EXPECT_FALSE(invertRemap(remap, sets));
  remap.set(0, 1);
  remap.set(2, 1);
  EXPECT_TRUE(invertRemap(remap, sets));
  ASSERT_EQ(sets.size(), 2);
  EXPECT_EQ(sets.getSetSize(0), 0);
  EXPECT_EQ(std::vector(sets.getSet(1), sets.getSet(1) + 2), (std::vector{0, 2}));
  EXPECT_TRUE(invertRemap(Remap(), sets));
  EXPECT_EQ(sets.size(), 0);
}

}  // namespace
}  // namespace krGeom
