#pragma once

#include <atomic>

#include "kr/vector.h"
#include "krThread/Thread.h"
#include "krUtil/ThreadPool.h"

namespace krThread {

class PoolImpl;

// Spreads data-parallel algorithms over the calling thread and threads of its own. The host makes
// one and installs it (krUtil::ThreadPool::install). While an algorithm runs no pool is
// installed, so what it starts itself runs on its own thread. A second thread that comes with an
// algorithm meanwhile runs it alone. The parts of an algorithm must not wait for each other: those
// that find no thread in time run on the caller, one after the other.
class Pool : public krUtil::ThreadPool {
 public:
  explicit Pool(int numThreads);  // below 1 counts as 1; throws krUtil::Error without threads
  ~Pool() override;               // installs the built-in pool in its place
  Pool(const Pool&) = delete;
  Pool& operator=(const Pool&) = delete;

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
  // Each of the threads that work on a job has an index of its own, from 1 on.
  using Job = void (*)(void* argument, int index);

  explicit PoolImpl(int numWorkers);  // throws krUtil::Error when a thread can't start
  ~PoolImpl();
  PoolImpl(const PoolImpl&) = delete;
  PoolImpl& operator=(const PoolImpl&) = delete;

  // Whoever runs jobs must have taken the crew before.
  bool tryTake() { return !m_taken.exchange(true, std::memory_order_acquire); }
  void giveBack() { m_taken.store(false, std::memory_order_release); }

  void run(Job job, void* argument, int count);  // on up to `count` threads, as they come
  void finish();  // waits for those that have begun; the others never will

 private:
  void work();
  void stop();

  Job m_job = nullptr;
  void* m_argument = nullptr;
  std::atomic<bool> m_taken = false;
  std::atomic<bool> m_quit = false;
  kr::vector<Thread*> m_threads;

  // What idle threads look at lies apart from what the caller writes.
  alignas(64) std::atomic<int> m_jobNumber = 0;
  std::atomic<int> m_gate = 0;  // threads that may still begin << 16 | threads at work
};

}  // namespace krThread
