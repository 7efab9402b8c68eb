/*
 * Checks in which order nodes come back, how far apart they lie and that the count is right, and
 * in checked builds that a second free aborts.
 */
#include <gtest/gtest.h>

#include <cstring>

#include "kr/BlockAllocator.h"

namespace kr {
namespace {

TEST(BlockAllocator, HandsOutWhatWasFreedLast) {
  // Size 3 is rounded up to 8, hence the distance below.
  BlockAllocator nodes(3, 2);
  void* const a = nodes.alloc();
  void* const b = nodes.alloc();
  EXPECT_EQ(static_cast<char*>(b) - static_cast<char*>(a), 8);
  nodes.free(a), nodes.free(b);
  EXPECT_EQ(nodes.alloc(), b);
  EXPECT_EQ(nodes.alloc(), a);
  for (int i = 0; i < 1000; ++i) std::memset(nodes.alloc(), i, 8);
  EXPECT_EQ(nodes.numAllocated(), 1002);
}

#ifdef KR_CHECKED
TEST(BlockAllocatorDeathTest, FindsNodesFreedTwice) {
  BlockAllocator nodes(24, 10);
  void* node = nodes.alloc();
  nodes.alloc();
  nodes.free(node);
  EXPECT_DEATH(nodes.free(node), "check failed");
}
#endif

}  // namespace
}  // namespace kr
