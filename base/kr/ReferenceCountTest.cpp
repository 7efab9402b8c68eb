/*
 * Follows the counts through copies, moves, assignments and threads, and checks that the last
 * reference deletes its object just once. Counted notes each end in an int of the test, which has
 * to outlive the object. The last test is about hashes: equal zeros must agree, and pairs of small
 * numbers must all differ.
 */
#include <gtest/gtest.h>

#include <thread>

#include "kr/ReferenceCount.h"
#include "kr/pair.h"
#include "kr/vector.h"

namespace kr {
namespace {

struct Counted : ReferenceCount {
  explicit Counted(int& deaths) : deaths(deaths) {}
  ~Counted() override {
    // The count stands at kDying here, so it goes up by one and back without meeting 0, and no
    // second delete follows.
    Reference<Counted> self(this);  // as a listener to the end of the object may do
    ++deaths;
  }
  int& deaths;
};
struct Derived : Counted {
  using Counted::Counted;
};

TEST(Reference, TheLastOneDeletesTheObjectOnce) {
  int deaths = 0;
  Reference<Derived> first(new Derived(deaths));
  Reference<Counted> second = first;
  EXPECT_EQ(first->refs(), 2);
  EXPECT_TRUE(first == second && second == first.get() && !(first < second));
  second = second;
  Reference<Counted> third = std::move(first);
  EXPECT_EQ(first, nullptr);
  EXPECT_EQ(third->refs(), 2);
  second.reset();
  EXPECT_EQ(deaths, 0);
  third = new Counted(deaths);
  EXPECT_EQ(deaths, 1);
  {
    vector<Reference<Counted>> many(50, third);
    // 50 copies and third make 51 references; three copies and third remain.
    many.erase(many.begin() + 3, many.end());
    EXPECT_EQ(third->refs(), 4);
  }
  EXPECT_EQ(third->refs(), 1);
  third.reset();
  EXPECT_EQ(deaths, 2);
}

TEST(Reference, CopiesOfAnObjectStartWithoutReferences) {
  Reference<ReferenceCount> first(new ReferenceCount), second(first);
  const ReferenceCount copy(*first);
  EXPECT_EQ(copy.refs(), 0);
  *first = copy;
  // Still first and second: assignment doesn't bring along the 0 of the copy.
  EXPECT_EQ(first->refs(), 2);
}

TEST(Reference, ThreadsCountTogether) {
  int deaths = 0;
  Reference<Counted> shared(new Counted(deaths));
  auto work = [&shared] {
    for (int i = 0; i < 20000; ++i) Reference<Counted> copy(shared);
  };
  std::thread other(work), another(work);
  other.join();
  another.join();
  EXPECT_EQ(shared->refs(), 1);
}

TEST(Hash, EqualKeysHashAlikeAndNeighboursApart) {
  EXPECT_EQ(hash<double>()(0.0), hash<double>()(-0.0));
  EXPECT_EQ(hash<float>()(0.0f), hash<float>()(-0.0f));
  vector<unsigned> seen;
  for (int x = -50; x < 50; ++x)
    for (int y = -50; y < 50; ++y) seen.append(hash<pair<int, std::int64_t>>()({x, y}));
  std::sort(seen.begin(), seen.end());
  EXPECT_EQ(std::adjacent_find(seen.begin(), seen.end()), seen.end());
}

}  // namespace
}  // namespace kr
