/*
 * Checks the trees by running random operations on them and on their standard counterparts, then
 * looks at the end position and at the number of comparisons. In the random part cheap checks
 * follow every step, and a full comparison in both directions every twentieth.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <random>
#include <string>

#include "kr/map.h"

namespace kr {
namespace {

template <class Ours, class Standard>
void compareTrees(int distinctKeys) {
  std::mt19937 random(1);
  Ours ours;
  Standard standard;
  // Subscripting exists only where keys are unique, which tells a map from a multimap.
  constexpr bool isUnique = requires { ours[0]; };
  for (int step = 0; step < 20000; ++step) {
    const int key = random() % distinctKeys;
    const std::string value = std::to_string(step);
    const auto equal = standard.equal_range(key);
    // Elements are added for a while, then removed.
    switch (random() % 8 + (step / 2000 % 2 ? 2 : 0)) {
      // Steps 0 to 1999 draw cases 0 to 7, of which four insert; steps 2000 to 3999 draw 2 to 9,
      // with two inserting and the same four erasing, and so on in turn.
      case 0:
      case 1:
      case 2: {
        const auto [position, isNew] = ours.insert(key, value);
        EXPECT_EQ(isNew, !isUnique || equal.first == equal.second);
        // The value is the step number, so an older element cannot have it.
        EXPECT_EQ(position.value() == value, isNew);
        standard.insert({key, value});
        break;
      }
      case 3: {  // a good hint, one near by, a bad one
        auto hint = step % 3 ? ours.upperBound(key) : ours.begin();
        // When the hint is the first element, this steps to the end position.
        if (step % 3 == 1) --hint;
        const auto position = ours.insert(hint, key, value);
        EXPECT_EQ(position.key(), key);
        // Without a hint the standard multimap puts the element after its equals, and ours must
        // arrive at the same order.
        standard.insert({key, value});
        break;
      }
      case 4:
      case 5:
        EXPECT_EQ(ours.eraseMatching(key), static_cast<int>(standard.erase(key)));
        break;
      case 6:
      case 7: {
        const auto found = ours.lowerBound(key);
        if (found == ours.end()) break;
        ours.erase(found);
        standard.erase(standard.lower_bound(key));
        break;
      }
      case 8:
        EXPECT_EQ(ours.count(key), static_cast<int>(standard.count(key)));
        EXPECT_EQ(std::distance(ours.begin(), ours.upperBound(key)),
                  std::distance(standard.begin(), equal.second));
        break;
      case 9:
        EXPECT_EQ(ours.contains(key), equal.first != equal.second);
        break;
    }
    ASSERT_EQ(ours.size(), static_cast<int>(standard.size()));
    if (step % 20) continue;
    Ours copy = ours, moved = std::move(copy);
    copy = ours;
    ours.clear();
    ours.swap(moved);
    ASSERT_TRUE(ours == copy && moved.isEmpty());
    auto same = [](const auto& a, const auto& b) {
      return a.first == b.first && a.second == b.second;
    };
    ASSERT_TRUE(std::equal(ours.begin(), ours.end(), standard.begin(), same)) << step;
    ASSERT_TRUE(std::equal(std::reverse_iterator(ours.end()), std::reverse_iterator(ours.begin()),
                           standard.rbegin(), same));
  }
}

TEST(Map, BehavesLikeTheStandardOne) {
  compareTrees<map<int, std::string>, std::map<int, std::string>>(2000);
  compareTrees<multimap<int, std::string>, std::multimap<int, std::string>>(300);
}

TEST(Map, EndLiesBeforeTheFirstElementToo) {
  set<int> numbers{3, 1, 2, 3};
  EXPECT_EQ(numbers.size(), 3);
  auto position = numbers.end();
  EXPECT_EQ(*++position, 1);
  EXPECT_EQ(--position, numbers.end());
  EXPECT_EQ(*--position, 3);
  set<int> none;
  EXPECT_EQ(++none.end(), none.end());
}

struct CountingLess {
  int* comparisons = nullptr;
  bool operator()(int a, int b) const { return ++*comparisons, a < b; }
};

TEST(Map, TheTreeStaysShallow) {
  int comparisons = 0;
  set<int, CountingLess> ascending(CountingLess{&comparisons});
  // Each key after the first is compared once, with the last element, which makes 99999
  // comparisons.
  for (int i = 0; i < 100000; ++i) ascending.insert(ascending.end(), i);
  EXPECT_LT(comparisons, 200000);  // the hint spares the search
  for (int i = 0; i < 100000; i += 999) {
    comparisons = 0;
    EXPECT_TRUE(ascending.contains(i));
    // 100000 is below 2^17, so a red-black tree has at most 2 * 17 levels with a comparison each;
    // the one on top tests for equality.
    EXPECT_LE(comparisons, 2 * 17 + 1);
  }
}

}  // namespace
}  // namespace kr
