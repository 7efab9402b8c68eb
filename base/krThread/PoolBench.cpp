/*
 * Times krThread::Pool against TBB on the same two loads with four threads each. The first has
 * jobs with next to nothing in them, so what counts is the cost of starting and ending a job. The
 * second spreads real arithmetic over chunks.
 */
#include <tbb/parallel_for.h>
#include <tbb/task_arena.h>

#include <cmath>

#include "krThread/Pool.h"
#include "tools/Compare.h"

namespace {

constexpr int kThreads = 4;

// About 20 microseconds.
double work(int seed) {
  // The sum is returned, so the loop has a result that the caller can use.
  double sum = 0;
  for (int i = 1; i <= 4000; ++i) sum += std::sqrt(seed + i);
  return sum;
}

struct Chunks : krUtil::ThreadedChunkAlg {
  void executeChunk(int chunk, int, int) override { bench::keep(work(chunk)); }
};

struct Empty : krUtil::ThreadedAlg {
  void execute(int thread, int) override { bench::keep(thread); }
};

}  // namespace

int main() {
  krThread::Pool pool(kThreads);
  tbb::task_arena arena(kThreads);

  bench::compare(
      "1000 empty jobs, 4 threads", 1.5,
      [&] {
        for (int i = 0; i < 1000; ++i) {
          Empty job;
          pool.execute(job);
        }
      },
      [&] {
        // The simple partitioner splits the range down to single indices, which gives four calls a
        // round, like the four parts of a pool job.
        for (int i = 0; i < 1000; ++i)
          arena.execute([] {
            tbb::parallel_for(
                0, kThreads, [](int thread) { bench::keep(thread); }, tbb::simple_partitioner());
          });
      });

  bench::compare(
      "100 jobs of 100 chunks, 4 threads", 1.1,
      [&] {
        for (int i = 0; i < 100; ++i) {
          Chunks job;
          pool.execute(job);
        }
      },
      [&] {
        for (int i = 0; i < 100; ++i)
          arena.execute(
              [] { tbb::parallel_for(0, 100, [](int chunk) { bench::keep(work(chunk)); }); });
      });
}
