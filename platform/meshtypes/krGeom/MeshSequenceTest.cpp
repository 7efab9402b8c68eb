#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "krGeom/MeshSequence.h"

namespace krGeom {
namespace {

TEST(MeshSequence, KnowsWhereRunsStart) {
  MeshSequence runs({{4, 5, 6}, {}, {7}});
  ASSERT_EQ(runs.size(), 3);
  std::vector<std::thread> threads;  // the table of starts is made by whoever comes first
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] { EXPECT_EQ(*runs.start(2), 7); });
  }
  for (std::thread& thread : threads) thread.join();

  runs.resize(6, 4);  // appending keeps the old entries
  runs.lengths()[3] = 2;
  EXPECT_EQ(runs.startPosition(3), 4);
  MeshSequence copy(runs), other;
  copy.swap(other);
  EXPECT_EQ(copy.size(), 0);
  EXPECT_EQ(other.startPosition(2), 3);
  copy = other;
  EXPECT_EQ(*copy.start(0), 4);
}

}  // namespace
}  // namespace krGeom
