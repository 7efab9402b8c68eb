/*
 * Checks ReferenceTable against a std::map, with numbers that mostly run upwards and now and then
 * jump far off or below zero.
 */
#include <gtest/gtest.h>

#include <climits>
#include <map>
#include <random>

#include "io/ReferenceTable.h"

namespace io {
namespace {

TEST(ReferenceTable, AgreesWithAMap) {
  std::mt19937 random(1);
  ReferenceTable<int> table;
  std::map<int, int> expected;
  for (int i = 1; i < 20'000; ++i) {
    const int ahead = static_cast<int>(random() >> random() % 31);  // most are near, some far off
    const int number = random() % 8 ? i : random() % 2 ? ahead : -ahead;
    // Read before the write, so a number not used yet must give 0.
    ASSERT_EQ(table.get(number), expected[number]) << number;
    table[number] = expected[number] = i;
  }
  for (const int number : {INT_MIN, -1, 0, INT_MAX}) table[number] = expected[number] = number;
  for (const auto& [number, value] : expected) ASSERT_EQ(table.get(number), value) << number;
}

}  // namespace
}  // namespace io
