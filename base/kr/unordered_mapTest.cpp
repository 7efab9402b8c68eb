/*
 * Runs the hash containers against std::map with random operations, checks bucketOf against the
 * remainder operator, and covers two further matters: the time that a nearly empty table with many
 * buckets takes, and the references held by its elements.
 */
#include <gtest/gtest.h>

#include <map>
#include <random>
#include <string>

#include "kr/ReferenceCount.h"
#include "kr/unordered_map.h"
#include "krString/IString.h"

namespace kr {
namespace {

TEST(UnorderedMap, BehavesLikeTheStandardOne) {
  std::mt19937 random(1);
  unordered_map<krString::IString, std::string> ours;
  std::map<int, std::string> standard;
  for (int step = 0; step < 20000; ++step) {
    const int key = random() % 3000;
    krString::IString name;
    name.format("some long name %d", key);
    const auto expected = standard.find(key);
    const bool isIn = expected != standard.end();
    // Odd stretches of 2000 steps shift the choice by two, so insertions fall from three cases in
    // six to one and erasures rise from two to four. The table thus grows and shrinks in turn.
    switch (random() % 6 + (step / 2000 % 2 ? 2 : 0)) {
      case 0:
      case 1:
      case 2: {
        const auto [position, isNew] = ours.insert(name, std::to_string(step));
        EXPECT_EQ(isNew, !isIn);
        EXPECT_EQ(position.key(), name);
        standard.insert({key, std::to_string(step)});
        break;
      }
      case 3:
        // When the key is absent, both sides insert an empty string.
        EXPECT_EQ(ours[name], standard[key]);
        break;
      case 4:
        EXPECT_EQ(ours.eraseMatching(name), isIn);
        standard.erase(key);
        break;
      default: {
        const auto found = ours.find(name);
        EXPECT_EQ(found != ours.end(), isIn);
        if (!isIn) break;
        EXPECT_EQ(found->second, expected->second);
        ours.erase(found), standard.erase(expected);
      }
    }
    ASSERT_EQ(ours.size(), static_cast<int>(standard.size())) << step;
    if (step % 500) continue;
    // The copy is moved from and then assigned again, which a moved-from table must allow.
    auto copy = ours, moved = std::move(copy);
    copy = ours;
    ours.clear();
    EXPECT_EQ(ours.begin(), ours.end());
    // Goes on with the moved table at steps such as 500 and with the assigned copy at 1000, so
    // later steps also test what those hold.
    ours.swap(step % 1000 ? moved : copy);
    int count = 0;
    for (auto& [text, value] : ours) {
      // The number starts after the 15 characters of "some long name ".
      const int number = std::atoi(text.asUTF8() + 15);
      ASSERT_EQ(value, standard[number]);
      ++count;
    }
    EXPECT_EQ(count, ours.size());
  }
  while (!ours.isEmpty()) ours.erase(ours.begin());
  EXPECT_EQ(ours.begin(), ours.end());
}

TEST(UnorderedMap, FindsTheBucketOfEveryHash) {
  std::mt19937 random(1);
  for (int i = 0; i < 100000; ++i) {
    // At most the largest prime of the list, so this never throws.
    const BucketCount count(random() % 1610612741 + 1);
    // Each ninth hash is near the top of the range, where rounding errors would show first: i = 9
    // gives 4294967287.
    const unsigned hash = i % 9 ? random() : -i;
    ASSERT_EQ(count.bucketOf(hash), static_cast<int>(hash % count.get()));
  }
  EXPECT_EQ(BucketCount(98).get(), 193);
  EXPECT_THROW(BucketCount(2000000000), std::bad_alloc);
}

// Takes a minute if each step goes through all buckets.
TEST(UnorderedSet, ForgetsThatItWasLarge) {
  constexpr int kMany = 200000;
  unordered_set<int> numbers;
  for (int i = 0; i < kMany; ++i) numbers.insert(i);
  for (int i = 0; i < kMany; ++i) EXPECT_EQ(numbers.eraseMatching(i), 1);
  // The table has kept its 393241 buckets, and each round has one element in them.
  for (int i = 0; i < kMany; ++i) {
    numbers.insert(i);
    EXPECT_EQ(*numbers.begin(), i);
    numbers.eraseMatching(i);
  }
  EXPECT_EQ(numbers.begin(), numbers.end());
  for (int i = 0; i < kMany; ++i) {
    numbers.insert(i);
    // The first call gives up the large array, as 1 is less than 393241 / 16; later rounds clear 7
    // buckets.
    numbers.clear();
  }
  EXPECT_FALSE(numbers.contains(0));
}

TEST(UnorderedSet, HoldsReferences) {
  const Reference<ReferenceCount> a(new ReferenceCount), b(new ReferenceCount);
  unordered_set<Reference<ReferenceCount>> objects{a, b, a};
  EXPECT_EQ(objects.size(), 2);
  // One reference is `a` itself and one is in the set; the duplicate added none.
  EXPECT_EQ(a->refs(), 2);
  objects.eraseMatching(a);
  EXPECT_EQ(a->refs(), 1);
  EXPECT_TRUE(objects.contains(b));
}

}  // namespace
}  // namespace kr
