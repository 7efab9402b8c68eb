/*
 * Times smpSort against tbb::parallel_sort on the indices of ten million random keys, both with
 * the same predicate. The pool has to be installed first, or smpSort would run on the caller
 * alone.
 */
#include <tbb/parallel_sort.h>

#include <random>
#include <thread>

#include "krThread/Pool.h"
#include "krUtil/Ordering.h"
#include "tools/Compare.h"

int main() {
  constexpr int kCount = 10000000;
  krThread::Pool pool(static_cast<int>(std::thread::hardware_concurrency()));
  krUtil::ThreadPool::install(&pool);
  std::mt19937 random(1);
  kr::vector<double> keys(kCount);
  for (double& key : keys) key = random();
  const krUtil::Ordering::IndexedLessThan<double> less(keys.data());
  krUtil::Ordering order;
  bench::compare(
      "index sort, 10 million", 1.3,
      [&] {
        // Back to 0, 1, 2 ..., so that no run starts from sorted indices.
        order.resize(kCount);
        krUtil::smpSort(order.data(), order.data() + kCount, less);
      },
      [&] {
        order.resize(kCount);
        tbb::parallel_sort(order.data(), order.data() + kCount, less);
      },
      5);
}
