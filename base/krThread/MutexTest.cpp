/*
 * Checks the locks with real threads. Plain counters that are guarded only by the lock under test
 * show by their final sum whether it kept the threads apart.
 */
#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "krThread/Mutex.h"
#include "krUtil/Error.h"

namespace krThread {
namespace {

TEST(Mutex, LetsOneThreadInAndItsHolderInAgain) {
  Mutex mutex;
  int count = 0;
  std::vector<std::thread> threads;
  for (int t = 0; t < 4; ++t)
    threads.emplace_back([&] {
      for (int i = 0; i < 1000; ++i) {
        MutexOp op(mutex, true);
        op.lock();
        op.lock();
        ++count;
        // Gives back one of two locks, so the next increment is still guarded. Two increments in
        // 1000 rounds on 4 threads make 8000.
        op.unlock();
        ++count;
      }  // gives the first lock back
    });
  for (auto& thread : threads) thread.join();
  EXPECT_EQ(count, 8000);
}

TEST(MutexOp, UnlocksOnlyWhatItLocked) {
  Mutex mutex;
  MutexOp holder(mutex, true), other(mutex, true);
  holder.lock();
  // This operator has no lock of its own, so the call must leave the holder's lock alone, although
  // the same thread owns it.
  other.unlock();
  std::atomic<bool> entered = false;
  std::thread thread([&] {
    MutexOp op(mutex, true);
    op.lock();
    entered = true;
  });
  std::this_thread::sleep_for(std::chrono::milliseconds(5));
  EXPECT_FALSE(entered);
  holder.unlock();
  thread.join();
}

TEST(Condition, WakesOneOrAllWaitersAndKeepsTheLimit) {
  Condition condition;
  int tickets = 0, served = 0;
  std::vector<std::thread> threads;
  for (int t = 0; t < 4; ++t)
    threads.emplace_back([&] {
      MutexOp op(condition.getMutex(), true);
      op.lock();
      while (tickets == 0) condition.wait(krUtil::Interval());
      --tickets;
      ++served;
    });
  {
    MutexOp op(condition.getMutex(), true);
    op.lock();
    tickets = 1;
    condition.signal();
    op.unlock();
    op.lock();
    // Adds to what is there, as the first ticket may not have been taken yet. Four tickets in all
    // let each of the four waiters through once.
    tickets += 3;
    condition.broadcast();
  }
  for (auto& thread : threads) thread.join();
  EXPECT_EQ(served, 4);

  MutexOp op(condition.getMutex(), true);
  op.lock();
  condition.wait(krUtil::Interval(0, 1000));  // returns without a signal
}

TEST(Semaphore, CountsItsUnits) {
  // wait() and the first tryWait() use up both units, so the second tryWait() fails until post()
  // adds one.
  Semaphore semaphore(2);
  semaphore.wait();
  EXPECT_TRUE(semaphore.tryWait());
  EXPECT_FALSE(semaphore.tryWait());
  semaphore.post();
  EXPECT_TRUE(semaphore.tryWait());
  EXPECT_THROW(Semaphore(Semaphore::maxValue() + 1), krUtil::Error);
}

}  // namespace
}  // namespace krThread
