#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "krThread/Pool.h"
#include "krUtil/Ordering.h"

namespace krUtil {
namespace {

TEST(Ordering, SortsIndicesOnAnyNumberOfThreads) {
  std::mt19937 random(1);
  for (int threads = 1; threads <= 9; ++threads) {
    krThread::Pool pool(threads);
    ThreadPool::install(&pool);
    const int n = 10000 + random() % 20000, distinct = threads % 2 ? 5 : 1000000;
    kr::vector<double> items;
    for (int i = 0; i < n; ++i) items.append(random() % distinct);
    Ordering order;
    order.resize(n);
    smpSort(order.data(), order.data() + n, Ordering::IndexedLessThan<double>(items.data()));
    ThreadPool::install(nullptr);
    std::vector<bool> seen(n);
    for (int i = 0; i < n; ++i) {
      ASSERT_LE(items[order[i ? i - 1 : 0]], items[order[i]]);
      ASSERT_FALSE(seen[order[i]]);
      seen[order[i]] = true;
    }
  }
}

TEST(Ordering, ComparesTheItemsThatIndicesName) {
  const double items[] = {3, 1, 2};
  auto greater = [](double a, double b) { return a > b; };
  Ordering order;
  order.resize(3);
  smpSort(order.data(), order.data() + 3,
          Ordering::IndexedBinaryPredicate<double, decltype(greater)>(items, greater));
  EXPECT_EQ(order[0], 0);
  EXPECT_EQ(order[1], 2);
  EXPECT_EQ(order[2], 1);
}

}  // namespace
}  // namespace krUtil
