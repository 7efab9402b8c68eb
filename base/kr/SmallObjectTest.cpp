/*
 * Fills objects of several sizes with a value and reads it back later, so that memory handed out
 * twice shows as wrong bytes. The tests for unchecked builds collect addresses in a set, which
 * stays small only if memory deleted on other threads comes back to the one that makes the
 * objects.
 */
#include <gtest/gtest.h>

#include <cstdint>
#include <cstring>
#include <memory>
#include <set>
#include <thread>
#include <vector>

#include "kr/SmallObject.h"

namespace kr {
namespace {

template <std::size_t N, std::size_t Alignment = 16>
struct alignas(Alignment) Thing : SmallObject {
  explicit Thing(int value) { std::memset(bytes, value, N); }
  bool holds(int value) const {
    const std::vector<unsigned char> expected(N, value);
    return std::memcmp(bytes, expected.data(), N) == 0;
  }
  unsigned char bytes[N];
};

template <class T>
void checkApart() {
  std::vector<std::unique_ptr<T>> things;
  for (int i = 0; i < 500; ++i) {
    things.push_back(std::make_unique<T>(i % 251));
    EXPECT_EQ(reinterpret_cast<std::uintptr_t>(things.back().get()) % alignof(T), 0);
    // The new object has the value of the old one, so the final loop needs no exception for it.
    if (i % 3 == 0) things[i / 2] = std::make_unique<T>(i / 2 % 251);
  }
  for (int i = 0; i < 500; ++i) EXPECT_TRUE(things[i]->holds(i % 251)) << i;
}

TEST(SmallObject, EachHasMemoryOfItsOwn) {
  checkApart<Thing<1>>();
  checkApart<Thing<48>>();
  checkApart<Thing<1024>>();
  checkApart<Thing<5000>>();
  checkApart<Thing<64, 64>>();
}

#ifndef KR_CHECKED
TEST(SmallObject, WhatOtherThreadsDeleteIsUsedAgain) {
  using T = Thing<100>;
  std::set<void*> places;
  for (int round = 0; round < 50; ++round) {
    std::vector<std::unique_ptr<T>> things;
    for (int i = 0; i < 1000; ++i) things.push_back(std::make_unique<T>(i));
    for (const auto& thing : things) places.insert(thing.get());
    std::thread([&] { things.clear(); }).join();
  }
  // 1000 objects live at once; without reuse, 50 rounds could come to 50000 places.
  EXPECT_LT(places.size(), 1300);
}

thread_local std::vector<std::unique_ptr<Thing<200>>> sEndsLate;

TEST(SmallObject, ThreadsThatEndKeepNothing) {
  std::set<void*> places;
  for (int round = 0; round < 200; ++round) {
    std::vector<std::unique_ptr<Thing<200>>> things;
    for (int i = 0; i < 20; ++i) things.push_back(std::make_unique<Thing<200>>(i));
    for (const auto& thing : things) places.insert(thing.get());
    const auto deleteFew = [&] { things.clear(); };
    const auto deleteAfterOthers = [&] {
      // Used before the thread's first allocation, so this vector ends after the thread has given
      // back its blocks. Its objects then have to go straight to the stock.
      sEndsLate.swap(things);
      std::make_unique<Thing<200>>(0);
    };
    (round % 2 ? std::thread(deleteFew) : std::thread(deleteAfterOthers)).join();
  }
  EXPECT_LT(places.size(), 500);
}
#endif

}  // namespace
}  // namespace kr
