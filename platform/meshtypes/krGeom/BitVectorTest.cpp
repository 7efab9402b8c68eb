/*
 * Runs random operations on a bit vector and a plain vector of bools side by side and compares
 * them after each step, so that an error shows at the operation that causes it.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

#include "krGeom/BitVector.h"

namespace krGeom {
namespace {

void expectEqual(const BitVector& bits, const std::vector<bool>& expected) {
  ASSERT_EQ(bits.size(), int(expected.size()));
  for (int i = 0; i < bits.size(); ++i) ASSERT_EQ(bits.isBitSet(i), expected[i]) << i;
  // The vector keeps its count along the way, so it is checked against a fresh one.
  ASSERT_EQ(bits.numSet(), std::count(expected.begin(), expected.end(), true));
  ASSERT_FALSE(bits.isBitSet(-1));
  ASSERT_FALSE(bits.isBitSet(bits.size()));
}

TEST(BitVector, AgreesWithSingleBools) {
  std::mt19937 random(1);
  // Sizes just below, at and above a word's 32 bits, where masks and word counts change.
  for (const int size : {1, 31, 32, 33, 64, 100}) {
    BitVector bits(size);
    std::vector<bool> expected(size);
    for (int step = 0; step < 300; ++step) {
      const int b = random() % bits.size();
      switch (random() % 5) {
        case 0:
          bits.setBit(b), expected[b] = true;
          break;
        case 1:
          bits.clearBit(b), expected[b] = false;
          break;
        case 2:
          bits.flipBit(b), expected[b] = !expected[b];
          break;
        case 3: {  // what was cut off must not come back
          // At least 1, because the next step takes a remainder by the size.
          const int n = 1 + random() % (2 * size);
          bits.resize(n), expected.resize(n);
          break;
        }
        case 4: {
          BitVector other(1 + random() % (2 * size));
          for (int i = 0; i < other.size(); i += 3) {
            other.setBit(i);
            // The other may be longer; its bits past the end must have no effect, not even on the
            // count.
            if (i < bits.size()) expected[i] = true;
          }
          bits |= other;
        }
      }
      expectEqual(bits, expected);
    }
  }
}

}  // namespace
}  // namespace krGeom
