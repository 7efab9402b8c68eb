#pragma once

#include <atomic>

#include "krUtil/ThreadPool.h"

namespace krThread {

class PoolImpl;

// Spreads data-parallel algorithms over the calling thread and threads of its own. The host makes
// one and installs it (krUtil::ThreadPool::install). While an algorithm runs no pool is
// installed, so what it starts itself runs on its own thread. A second thread that comes with an
// algorithm meanwhile runs it alone.
class Pool : public krUtil::ThreadPool {
 public:
  explicit Pool(int numThreads);  // below 1 counts as 1; throws krUtil::Error without threads
  ~Pool() override;               // installs the built-in pool in its place

  void execute(krUtil::ThreadedChunkAlg& algorithm) override;
  void execute(krUtil::ThreadedAlg& algorithm) override;

  void acquire();  // no pool is installed, if this one was
  void release();  // installs this pool, if none is

  PoolImpl* getPoolImpl() { return m_crew; }

 private:
  PoolImpl* m_crew;
};

// The threads behind a pool and a task queue. They sleep between jobs.
class PoolImpl {
 public:
  using Job = void (*)(void* argument, int index, int numWorkers);

  explicit PoolImpl(int numWorkers);  // throws krUtil::Error when a thread can't start
  ~PoolImpl();
  PoolImpl(const PoolImpl&) = delete;
  PoolImpl& operator=(const PoolImpl&) = delete;

  int numWorkers() const { return m_numWorkers; }

  // Whoever runs jobs must have taken the crew before.
  bool tryTake() { return !m_taken.exchange(true, std::memory_order_acquire); }
  void giveBack() { m_taken.store(false, std::memory_order_release); }

  void run(Job job, void* argument, int count);  // on workers 1 to count
  void join();                                   // waits until each of them has done the job
  void recall();  // waits only for those that have begun; the others never will

 private:
  struct Worker;

  static void work(void* worker);
  void stop();

  Worker* m_workers;
  int m_numWorkers = 0;
  int m_count = 0;  // of workers called for the current job
  Job m_job = nullptr;
  void* m_argument = nullptr;
  std::atomic<bool> m_taken = false;
};

}  // namespace krThread
