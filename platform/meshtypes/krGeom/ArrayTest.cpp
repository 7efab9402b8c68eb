/*
 * Compares an array with a std::vector through random changes of size, then lets it copy from its
 * own storage.
 */
#include <gtest/gtest.h>

#include <cstdint>
#include <random>
#include <vector>

#include "krGeom/Array.h"

namespace krGeom {
namespace {

TEST(Array, KeepsWhatFitsAndZeroesWhatIsNew) {
  std::mt19937 random(1);
  Array<float> array;
  std::vector<float> expected;
  for (int step = 0; step < 2000; ++step) {
    // Two steps in three grow by one; the others jump to a size from -2 to 97, where negative
    // counts as 0.
    const int n = random() % 3 ? array.size() + 1 : int(random() % 100) - 2;
    array.resize(n);
    expected.resize(std::max(n, 0));
    ASSERT_EQ(std::vector<float>(array.begin(), array.end()), expected);
    ASSERT_EQ(array.data() == nullptr, expected.empty());
    ASSERT_EQ(reinterpret_cast<std::uintptr_t>(array.data()) % 16, 0u);
    if (!expected.empty()) {
      // Leaves dirt where the next element will be, so growing must really clear it.
      array.data()[array.size()] = 7;  // the spare float
      array[array.size() - 1] = expected.back() = float(step);
    }
  }
}

TEST(Array, TakesPartsOfItself) {
  Array<int> array(40);
  for (int i = 0; i < 40; ++i) array[i] = i;
  array.assign(array.data() + 5, 3);
  EXPECT_EQ(std::vector<int>(array.begin(), array.end()), (std::vector<int>{5, 6, 7}));
  // The argument lies in the storage that growing may move.
  for (int i = 0; i < 100; ++i) array.append(array[0]);
  EXPECT_EQ(array[102], 5);
}

}  // namespace
}  // namespace krGeom
