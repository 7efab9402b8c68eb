/*
 * Exercises the lock, the barrier and the queue with several threads at once. Each test has its
 * threads change shared state under the class being tested, joins them, and then compares the
 * totals with what the loops must have produced.
 */
#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "krThread/Queue.h"

namespace krThread {
namespace {

// Both writers raise a and b under one lock, so 2 * 500 rounds make 1000, and a reader that finds
// them different has seen a half-done write.
TEST(RWLock, KeepsWritersApartFromAll) {
  RWLock lock;
  int a = 0, b = 0;
  std::atomic<int> torn = 0;
  std::vector<std::thread> threads;
  for (int t = 0; t < 4; ++t)
    threads.emplace_back([&, t] {
      for (int i = 0; i < 500; ++i) {
        RWLockOp op(lock, true);
        if (t < 2) {
          op.write();
          ++a;
          ++b;
        } else {
          op.read();
          torn += a != b;
        }
      }
    });
  for (auto& thread : threads) thread.join();
  EXPECT_EQ(a, 1000);
  EXPECT_EQ(torn, 0);

  RWLockOp first(lock, true), second(lock, true);
  first.read();
  second.read();
  EXPECT_EQ(lock.numberOfReaders(), 2);
  first.unlock();
  second.unlock();
  first.write();
  EXPECT_TRUE(lock.hasWriter());
}

TEST(Barrier, HoldsAllThreadsInEveryRound) {
  constexpr int kThreads = 4, kRounds = 50;
  Barrier barrier(kThreads);
  std::atomic<int> arrived = 0;
  std::atomic<bool> early = false;
  std::vector<std::thread> threads;
  for (int t = 0; t < kThreads; ++t)
    threads.emplace_back([&] {
      for (int round = 1; round <= kRounds; ++round) {
        ++arrived;
        barrier.wait();
        // Others may have raised the count for the next round already, so only a number below
        // round * 4 shows that the barrier opened too soon.
        if (arrived < round * kThreads) early = true;
      }
    });
  for (auto& thread : threads) thread.join();
  EXPECT_FALSE(early);
  Barrier(1).wait();
  Barrier(0).wait();
}

TEST(Queue, HandsItemsOverInOrder) {
  Queue<int> queue;
  std::vector<int> taken;
  // 0 is the agreed last item: it ends the loop and is not stored.
  std::thread consumer([&] {
    while (const int item = queue.pop()) taken.push_back(item);
  });
  for (int i = 1; i <= 100; ++i) queue.push(i);
  queue.push(0);
  consumer.join();
  ASSERT_EQ(taken.size(), 100u);
  for (int i = 0; i < 100; ++i) EXPECT_EQ(taken[i], i + 1);

  queue.push(1);
  queue.clear();
  queue.push(2);
  EXPECT_EQ(queue.pop(), 2);
}

}  // namespace
}  // namespace krThread
