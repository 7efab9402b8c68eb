#include <tbb/parallel_sort.h>

#include <random>
#include <thread>
#include <vector>

#include "krUtil/Ordering.h"
#include "tools/Compare.h"

namespace {

class Threads : public krUtil::ThreadPool {
 public:
  using ThreadPool::ThreadPool;
  void execute(krUtil::ThreadedChunkAlg&) override {}
  void execute(krUtil::ThreadedAlg& algorithm) override {
    std::vector<std::thread> threads;
    for (int t = 1; t < numThreads(); ++t)
      threads.emplace_back([&, t] { algorithm.execute(t, numThreads()); });
    algorithm.execute(0, numThreads());
    for (std::thread& thread : threads) thread.join();
  }
};

}  // namespace

int main() {
  constexpr int kCount = 10000000;
  Threads pool(static_cast<int>(std::thread::hardware_concurrency()));
  krUtil::ThreadPool::install(&pool);
  std::mt19937 random(1);
  kr::vector<double> keys(kCount);
  for (double& key : keys) key = random();
  const krUtil::Ordering::IndexedLessThan<double> less(keys.data());
  krUtil::Ordering order;
  bench::compare(
      "index sort, 10 million", 1.3,
      [&] {
        order.resize(kCount);
        krUtil::smpSort(order.data(), order.data() + kCount, less);
      },
      [&] {
        order.resize(kCount);
        tbb::parallel_sort(order.data(), order.data() + kCount, less);
      },
      5);
}
