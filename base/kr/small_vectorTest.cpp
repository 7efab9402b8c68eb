/*
 * Puts small_vector through random appends and erasures of counted references beside std::vector,
 * and after each step compares the two, the reference counts and an assigned copy.
 */
#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "kr/ReferenceCount.h"
#include "kr/small_vector.h"

namespace kr {
namespace {

TEST(SmallVector, HoldsWhatTheStandardOneDoes) {
  struct Thing : ReferenceCount {};
  std::mt19937 random(1);
  const std::vector<Reference<Thing>> things(1, new Thing);
  for (int round = 0; round < 100; ++round) {
    small_vector<Reference<Thing>> ours;
    std::vector<Reference<Thing>> standard;
    for (int step = 0; step < 30; ++step) {
      if (ours.isEmpty() || random() % 5 < 3) {
        const Reference added = random() % 2 ? things[0] : new Thing;
        ours.append(added);
        standard.push_back(added);
      } else {
        const int at = random() % standard.size();
        ours.erase(ours.begin() + at);
        standard.erase(standard.begin() + at);
      }
      ASSERT_TRUE(std::equal(ours.begin(), ours.end(), standard.begin(), standard.end()));
      // Each container holds a new object once, which makes two references; things[0] is left out
      // because it may be in them many times.
      for (const auto& thing : standard) ASSERT_TRUE(thing == things[0] || thing->refs() == 2);
      small_vector<Reference<Thing>> copy;
      // The assignment must release this old element, or the count at the end stays above 1.
      copy.append(things[0]);
      copy = ours;
      ASSERT_TRUE(std::equal(copy.begin(), copy.end(), standard.begin(), standard.end()));
    }
  }
  EXPECT_EQ(things[0]->refs(), 1);
}

}  // namespace
}  // namespace kr
