/*
 * Provides what algorithms share, their slices and the cancel flag, and the pool that runs them on
 * the caller when none is installed. Only thread 0 asks the progress; the others read the flag it
 * sets.
 */
#include "krUtil/ThreadPool.h"

#include <algorithm>

#include "krUtil/Progress.h"

namespace krUtil {
namespace {

std::atomic<ThreadPool*> sInstalled;

class SingleThreadedPool : public ThreadPool {
 public:
  SingleThreadedPool() : ThreadPool(1) {}

  void execute(ThreadedChunkAlg& algorithm) override {
    algorithm.initialize(1);
    for (int i = 0; i < algorithm.getNumChunks(); ++i) algorithm.executeChunk(i, 0, 1);
    algorithm.finalize();
  }
  void execute(ThreadedAlg& algorithm) override {
    algorithm.initialize(1);
    algorithm.execute(0, 1);
    algorithm.finalize();
  }
};

}  // namespace

ThreadedAlgBase& ThreadedAlgBase::operator=(const ThreadedAlgBase& other) {
  m_progress = other.m_progress;
  // An atomic can't be copied, so the flag is loaded and stored by hand.
  m_cancelled = other.m_cancelled.load();
  return *this;
}

bool ThreadedAlgBase::cancelled(int thread) {
  if (thread == 0 && m_progress && m_progress->cancelled()) m_cancelled = true;
  return m_cancelled.load(std::memory_order_relaxed);
}

void ThreadedAlgBase::updateProgress(int thread, double fraction) {
  if (thread == 0 && m_progress) m_progress->set(fraction);
}

int ThreadedAlgBase::getBeginIndex(int thread, int numThreads, int count) const {
  // The first count % numThreads slices get one item more: 10 items for 3 threads begin at 0, 4
  // and 7. Dividing first keeps the product from overflowing.
  return count / numThreads * thread + std::min(thread, count % numThreads);
}
int ThreadedAlgBase::getEndIndex(int thread, int numThreads, int count) const {
  return getBeginIndex(thread + 1, numThreads, count);
}

void ThreadPool::install(ThreadPool* pool) { sInstalled = pool; }

ThreadPool* ThreadPool::get() {
  ThreadPool* pool = sInstalled;
  return pool ? pool : getSingleThreadedPool();
}

ThreadPool* ThreadPool::getSingleThreadedPool() {
  // Never deleted, so it can be used until the process ends.
  static ThreadPool* const pool = new SingleThreadedPool;
  return pool;
}

}  // namespace krUtil
