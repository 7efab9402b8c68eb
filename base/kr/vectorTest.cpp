/*
 * Compares kr::vector with std::vector through thousands of random operations on four element
 * types, then checks single promises: the steps of the capacity, construction in place, the limit
 * on the size and the alignment. Selfish is the element type that notices wrong handling, as it
 * knows its own address and counts its live objects.
 */
#include <gtest/gtest.h>

#include <memory>
#include <ranges>
#include <string>
#include <vector>

#include "kr/ReferenceCount.h"
#include "kr/vector.h"

namespace kr {
namespace {

// Relocated by its move constructor, since it holds its own address.
struct Selfish {
  Selfish(int number = 0) : number(number), self(this) { ++alive; }
  Selfish(const Selfish& other) : Selfish(other.number) { EXPECT_EQ(other.self, &other); }
  // The source keeps -1, so reading an element that was moved from shows up as a wrong number.
  Selfish(Selfish&& other) noexcept : Selfish(std::exchange(other.number, -1)) {}
  Selfish& operator=(const Selfish& other) {
    // The target keeps its own address; only the number is copied.
    EXPECT_EQ(self, this);
    number = other.number;
    return *this;
  }
  ~Selfish() {
    // Fails for an object whose bytes were moved without its constructor.
    EXPECT_EQ(self, this);
    --alive;
  }
  bool operator==(const Selfish& other) const { return number == other.number; }

  int number;
  const Selfish* self;
  // Must be back at zero when all vectors are empty: more means a missed destructor, less a
  // repeated one.
  static inline int alive = 0;
};

// The types take different ways through the vector: copyToEnd copies ints with memcpy and the
// others one by one.
template <class T>
struct VectorOf : testing::Test {};
using Elements = testing::Types<int, std::string, Selfish, std::shared_ptr<int>>;
TYPED_TEST_SUITE(VectorOf, Elements);

// Calls with the same number give equal values except for shared_ptr, where each call makes an
// object with another address.
template <class T>
T make(int i) {
  if constexpr (std::is_same_v<T, std::string>)
    return std::to_string(i) + std::string(20, 'x');
  else if constexpr (std::is_same_v<T, std::shared_ptr<int>>)
    return std::make_shared<int>(i);
  else
    return T(i);
}

// Every operation, in random order, does to the vector what the same one does to std::vector.
TYPED_TEST(VectorOf, BehavesLikeTheStandardOne) {
  using T = TypeParam;
  vector<T> ours;
  std::vector<T> theirs;
  unsigned random = 1;
  for (int step = 0; step < 3000; ++step) {
    random = random * 1664525 + 1013904223;
    // Takes higher bits, since the low ones of such a generator repeat after a few steps.
    const int at = theirs.empty() ? 0 : (random >> 8) % theirs.size();
    // Covers up to a quarter of what follows: with 20 elements and at = 4 it is 8. The range may
    // be empty.
    const int until = at + (theirs.size() - at) / 4;
    const T value = make<T>(step);
    switch ((random >> 24) % 12) {
      case 0:
        ours.append(value), theirs.push_back(value);
        break;
      case 1:
        // Appends a temporary. A shared_ptr made here differs from `value`, so the element is then
        // assigned to match.
        ours.append(make<T>(step)), theirs.push_back(value), ours.back() = value;
        break;
      case 2:
        *ours.appendAndReturnPtr() = value, theirs.push_back(value);
        break;
      case 3: {
        EXPECT_EQ(ours.insert(ours.begin() + at, value) - ours.begin(), at);
        theirs.insert(theirs.begin() + at, value);
        break;
      }
      case 4: {
        // std::vector doesn't allow inserting a range of itself, so it gets a copy; ours is given
        // its own pointers.
        const std::vector<T> part(theirs.begin() + at, theirs.begin() + until);
        ours.insert(ours.begin() + at, ours.begin() + at, ours.begin() + until);
        theirs.insert(theirs.begin() + at, part.begin(), part.end());
        break;
      }
      case 5:
        if (theirs.empty()) break;
        ours.erase(ours.begin() + at), theirs.erase(theirs.begin() + at);
        break;
      case 6:
        ours.erase(ours.begin() + at, ours.begin() + until);
        theirs.erase(theirs.begin() + at, theirs.begin() + until);
        break;
      case 7:
        ours.setSize(at), theirs.resize(at);
        break;
      case 8:
        // Grows or shrinks: of 20 elements, at = 15 makes 24 and at = 3 makes 12.
        ours.setSize(at + 9, value), theirs.resize(at + 9, value);
        break;
      case 9:
        if (theirs.empty()) break;
        // The argument is an element of the vector itself, also when the append has to grow.
        ours.append(ours[at]), theirs.push_back(T(theirs[at]));
        ours.insert(ours.begin(), ours.back()), theirs.insert(theirs.begin(), T(theirs.back()));
        break;
      case 10: {
        vector<T> copy = ours;
        // Doubles the copy with its own elements; cutting it back must leave the original ones.
        copy.append(copy);
        EXPECT_EQ(copy.size(), 2 * ours.size());
        copy.setSize(ours.size());
        ours.clear();
        ours = std::move(copy);
        break;
      }
      case 11:
        ours.eraseBack(), theirs.pop_back();
        break;
    }
    // No later step starts empty, so eraseBack() has an element to take.
    if (theirs.empty()) ours.append(value), theirs.push_back(value);
    ASSERT_TRUE(std::equal(ours.begin(), ours.end(), theirs.begin(), theirs.end())) << step;
  }
  ours.freeStorage();
  theirs.clear();
  EXPECT_EQ(ours.capacity(), 0);
  // The last `value` ended with the loop, so no element of either vector may be left.
  EXPECT_EQ(Selfish::alive, 0);
}

TEST(Vector, CapacityGrowsByEightThenDoubles) {
  vector<int> numbers;
  std::vector<int> capacities;
  for (int i = 0; i < 100; ++i) {
    numbers.append(i);
    if (capacities.empty() || capacities.back() != numbers.capacity())
      capacities.push_back(numbers.capacity());
  }
  // The hundredth element needs the step from 64 to 128.
  EXPECT_EQ(capacities, (std::vector<int>{8, 16, 24, 32, 64, 128}));
}

TEST(Vector, NewElementsCanBeMadeInPlace) {
  vector<bool> flags(3, true);
  flags.setSize(5);
  // Elements are real bools with addresses here, unlike the packed ones of std::vector<bool>.
  bool& last = flags.back();
  last = true;
  EXPECT_EQ(flags, (vector<bool>{true, true, true, false, true}));

  vector<int> numbers;
  int next = 7;
  numbers.setSize(3, [&](int* number) { *number = next++; });
  EXPECT_EQ(numbers, (vector<int>{7, 8, 9}));
}

TEST(Vector, MoreThanAnIntCanCountIsRefused) {
  vector<char> text(10);
  // Three billion numbers that take no memory. The count is refused before the first is copied, so
  // the text keeps its 10 characters.
  const auto endless = std::views::iota(0u, 3000000000u);
  EXPECT_THROW(text.insert(text.end(), endless.begin(), endless.end()), std::bad_alloc);
  EXPECT_EQ(text.size(), 10);
}

TEST(Vector, KeepsTheAlignmentOfItsElements) {
  struct alignas(64) Lane {
    float values[16];
  };
  vector<Lane> lanes;
  for (int i = 0; i < 100; ++i) {
    lanes.appendAndReturnPtr()->values[3] = i;
    // Checked after each append, and so after each growth up to 128 places.
    ASSERT_EQ(reinterpret_cast<std::uintptr_t>(lanes.data()) % 64, 0u);
  }
  EXPECT_EQ(lanes[70].values[3], 70);
}

}  // namespace
}  // namespace kr
