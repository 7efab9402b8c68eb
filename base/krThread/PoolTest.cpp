/*
 * Checks that the pool runs each part and chunk exactly once, whichever thread takes it, and that
 * it puts the installed pool back afterwards. The algorithms count their own calls, and the tests
 * read the counts when execute() has returned.
 */
#include <gtest/gtest.h>

#include <stdexcept>
#include <thread>
#include <vector>

#include "krThread/Pool.h"

namespace krThread {
namespace {

using krUtil::ThreadPool;

struct Slices : krUtil::ThreadedAlg {
  std::vector<int> calls;
  int finalized = 0;
  std::thread::id caller;

  void initialize(int numThreads) override { calls.assign(numThreads, 0); }
  void execute(int thread, int numThreads) override {
    EXPECT_EQ(numThreads, static_cast<int>(calls.size()));
    // Needs no lock, as each part has an element of its own.
    ++calls[thread];
    if (thread == 0) caller = std::this_thread::get_id();
  }
  void finalize() override {
    for (const int n : calls) finalized += n;
  }
};

struct Chunks : krUtil::ThreadedChunkAlg {
  explicit Chunks(int n) : calls(n) { setNumChunks(n); }
  // Atomic, so that a chunk run twice at the same time would still be counted twice.
  std::vector<std::atomic<int>> calls;
  bool nestedIsSingle = true;

  void executeChunk(int chunk, int thread, int numThreads) override {
    ++calls[chunk];
    EXPECT_LT(thread, numThreads);
    if (chunk == 0) nestedIsSingle = ThreadPool::get() == ThreadPool::getSingleThreadedPool();
  }
  bool allRanOnce() const {
    return std::all_of(calls.begin(), calls.end(), [](const auto& n) { return n == 1; });
  }
};

TEST(Pool, RunsAnAlgorithmOnceOnEachThread) {
  Pool pool(4);
  // Many short rounds vary which workers wake up in time; the counts must not depend on it.
  for (int round = 0; round < 200; ++round) {
    Slices slices;
    pool.execute(slices);
    EXPECT_EQ(slices.calls, std::vector<int>(4, 1));
    EXPECT_EQ(slices.finalized, 4);
    EXPECT_EQ(slices.caller, std::this_thread::get_id());
  }
  Slices alone;
  // Counts as one thread, so only part 0 runs and the sum is 1.
  Pool(0).execute(alone);
  EXPECT_EQ(alone.finalized, 1);
}

TEST(Pool, RunsEachChunkOnceWhileNoPoolIsInstalled) {
  {
    Pool pool(4);
    ThreadPool::install(&pool);
    // Covers fewer chunks than threads: 0 and 1 ask for no other thread, 2 for one, 3 for two, and
    // from 4 on all three are asked.
    for (const int n : {0, 1, 2, 3, 100, 1000}) {
      Chunks chunks(n);
      ThreadPool::get()->execute(chunks);
      EXPECT_TRUE(chunks.allRanOnce()) << n;
      EXPECT_TRUE(chunks.nestedIsSingle);
      EXPECT_EQ(ThreadPool::get(), &pool);
    }
  }
  EXPECT_EQ(ThreadPool::get(), ThreadPool::getSingleThreadedPool());
}

TEST(Pool, ServesSeveralThreadsAtOnce) {
  Pool pool(3);
  std::vector<std::thread> threads;
  // One thread at a time gets the crew. Those that come meanwhile run their chunks alone, with the
  // same counts.
  for (int t = 0; t < 4; ++t)
    threads.emplace_back([&] {
      for (int i = 0; i < 100; ++i) {
        Chunks chunks(10);
        pool.execute(chunks);
        EXPECT_TRUE(chunks.allRanOnce());
      }
    });
  for (auto& thread : threads) thread.join();
}

TEST(Pool, OutlivesAnExceptionOfTheCaller) {
  struct Thrower : krUtil::ThreadedAlg {
    void execute(int thread, int) override {
      if (thread == 0) throw std::runtime_error("no");
    }
  } thrower;
  Pool pool(2);
  // The caller's part throws, and the exception gets out only after the crew has finished and been
  // given back.
  EXPECT_THROW(pool.execute(thrower), std::runtime_error);
  Chunks chunks(10);
  pool.execute(chunks);
  EXPECT_TRUE(chunks.allRanOnce());
}

}  // namespace
}  // namespace krThread
