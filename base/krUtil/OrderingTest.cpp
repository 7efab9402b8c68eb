/*
 * Checks that smpSort yields a sorted permutation which doesn't depend on the number of threads,
 * and that the index predicates compare the items behind the indices.
 */
#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "krThread/Pool.h"
#include "krUtil/Ordering.h"

namespace krUtil {
namespace {

Ordering sorted(const kr::vector<double>& items, int threads) {
  krThread::Pool pool(threads);
  ThreadPool::install(&pool);
  Ordering order;
  order.resize(items.size());
  smpSort(order.data(), order.data() + order.size(),
          Ordering::IndexedLessThan<double>(items.data()));
  return order;
}

TEST(Ordering, IsTheSameForAnyNumberOfThreads) {
  std::mt19937 random(1);
  // With five distinct keys nearly all items have equals, so a tie broken differently would show;
  // with a million, ties are rare.
  for (const int distinct : {5, 1000000}) {
    // At least 10007 items, since smpSort leaves fewer than 10000 to std::sort.
    kr::vector<double> items(10007 + random() % 20000);
    for (double& item : items) item = random() % distinct;
    const Ordering order = sorted(items, 1);
    std::vector<bool> seen(items.size());
    for (int i = 0; i < items.size(); ++i) {
      ASSERT_LE(items[order[i ? i - 1 : 0]], items[order[i]]);
      // No index comes twice, so n of them are a permutation.
      ASSERT_FALSE(seen[order[i]]);
      seen[order[i]] = true;
    }
    for (int threads = 2; threads < 10; threads += 3) {
      const Ordering same = sorted(items, threads);
      EXPECT_TRUE(std::equal(order.data(), order.data() + order.size(), same.data()));
    }
  }
}

TEST(Ordering, ComparesTheItemsThatIndicesName) {
  const double items[] = {3, 1, 2};
  auto greater = [](double a, double b) { return a > b; };
  Ordering order;
  order.resize(3);
  // Three items take the std::sort path, without a pool.
  smpSort(order.data(), order.data() + 3,
          Ordering::IndexedBinaryPredicate<double, decltype(greater)>(items, greater));
  EXPECT_EQ(order[0], 0);
  EXPECT_EQ(order[1], 2);
  EXPECT_EQ(order[2], 1);
}

}  // namespace
}  // namespace krUtil
