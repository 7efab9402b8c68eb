/*
 * Applies 5000 random operations to kr::list and std::list alike and compares the two after each.
 * The generator has a fixed seed, so a failing step comes back on every run. Each step ends with a
 * round of copying, moving, clearing and swapping that must hand the contents back to the list
 * under test.
 */
#include <gtest/gtest.h>

#include <list>
#include <random>
#include <string>

#include "kr/list.h"

namespace kr {
namespace {

TEST(List, BehavesLikeTheStandardOne) {
  std::mt19937 random(1);
  list<std::string> ours;
  std::list<std::string> standard;
  for (int step = 0; step < 5000; ++step) {
    // With n elements `at` lies in 0..n and `last` in at..n, so empty ranges and the end position
    // occur too: for n = 3 and at = 1, last is 1, 2 or 3.
    const int at = random() % (standard.size() + 1),
              last = at + random() % (standard.size() + 1 - at);
    const auto i = std::next(ours.begin(), at);
    const auto k = std::next(standard.begin(), at);
    const std::string value = std::to_string(random() % 9) + std::string(20, 'x');
    switch (random() % 10) {
      case 0:
        ours.append(value), standard.push_back(value);
        break;
      case 1:
        ours.prepend(value), standard.push_front(value);
        break;
      case 2:
        EXPECT_EQ(*ours.insert(i, value), value);
        standard.insert(k, value);
        break;
      case 3: {
        if (last - at > 5) break;
        // std::list must not be given a range of its own for insertion, hence the copy; ours is
        // handed its own elements.
        const std::list<std::string> part(k, std::next(standard.begin(), last));
        const auto first = ours.insert(i, i, std::next(ours.begin(), last));
        EXPECT_EQ(std::distance(first, i), last - at);
        standard.insert(k, part.begin(), part.end());
        break;
      }
      case 4: {
        const auto next = ours.erase(i, std::next(ours.begin(), last));
        EXPECT_EQ(next, std::next(ours.begin(), at));
        standard.erase(k, std::next(standard.begin(), last));
        break;
      }
      case 5:
        ours.reverse(), standard.reverse();
        break;
      case 6: {
        auto byFirst = [](const std::string& a, const std::string& b) { return a[0] < b[0]; };
        ours.sort(byFirst), standard.sort(byFirst);
        break;
      }
      case 7: {
        if (standard.empty()) break;
        const std::string first = standard.front();
        // The argument refers to an element that is itself removed, while the standard list works
        // from a copy.
        EXPECT_EQ(ours.eraseMatching(ours.front()), static_cast<int>(standard.remove(first)));
        break;
      }
      case 8: {
        list<std::string> more{value, value};
        const auto position = std::next(ours.begin(), at);
        ours.splice(position, more);
        EXPECT_TRUE(more.isEmpty());
        standard.insert(k, 2, value);
        break;
      }
      case 9:
        EXPECT_EQ(ours.find(value) == ours.end(),
                  std::count(standard.begin(), standard.end(), value) == 0);
        break;
    }
    // The contents travel through `moved` and back; `copy` is assigned to after being moved from.
    list<std::string> copy = ours, moved = std::move(copy);
    copy = ours;
    ours.clear();
    ours.swap(moved);
    ASSERT_TRUE(ours == copy && moved.isEmpty());
    ASSERT_EQ(ours.size(), static_cast<int>(standard.size()));
    ASSERT_TRUE(std::equal(ours.begin(), ours.end(), standard.begin()));
    ASSERT_TRUE(std::equal(std::reverse_iterator(ours.end()), std::reverse_iterator(ours.begin()),
                           standard.rbegin()));
  }
}

}  // namespace
}  // namespace kr
