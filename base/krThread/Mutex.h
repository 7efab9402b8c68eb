#pragma once

#include <pthread.h>
#include <semaphore.h>

#include <atomic>

#include "kr/ReferenceCount.h"
#include "krUtil/Interval.h"

namespace krThread {

// A lock that its holder may take again. It is locked only through a MutexOp.
class Mutex {
 public:
  // Both kinds lock alike; the argument stays for callers that tell them apart.
  explicit Mutex(bool recursive = true);
  ~Mutex() { pthread_mutex_destroy(&m_mutex); }
  Mutex(const Mutex&) = delete;
  Mutex& operator=(const Mutex&) = delete;

 private:
  friend class MutexOp;
  friend class Condition;

  pthread_mutex_t m_mutex;
};

// Locks a mutex for a scope. The constructor doesn't lock; the destructor gives back every lock
// that this operator still holds, unless it was told not to.
class MutexOp {
 public:
  MutexOp(Mutex& mutex, bool releaseOnDestroy)
      : m_mutex(mutex), m_releaseOnDestroy(releaseOnDestroy) {}
  ~MutexOp() {
    while (m_releaseOnDestroy && m_locks > 0) unlock();
  }
  MutexOp(const MutexOp&) = delete;
  MutexOp& operator=(const MutexOp&) = delete;

  void lock() {
    pthread_mutex_lock(&m_mutex.m_mutex);
    ++m_locks;
  }

  // Does nothing unless this operator holds a lock.
  void unlock() {
    if (m_locks == 0) return;
    --m_locks;
    pthread_mutex_unlock(&m_mutex.m_mutex);
  }

 private:
  Mutex& m_mutex;
  int m_locks = 0;
  bool m_releaseOnDestroy;
};

// Locks at once.
class Lock : public MutexOp {
 public:
  explicit Lock(Mutex& mutex) : MutexOp(mutex, true) { lock(); }
};

// Waits may end without a signal, so callers wait in a loop that tests what they wait for.
class Condition {
 public:
  Condition();
  ~Condition() { pthread_cond_destroy(&m_condition); }
  Condition(const Condition&) = delete;
  Condition& operator=(const Condition&) = delete;

  Mutex& getMutex() { return m_mutex; }

  void signal() { pthread_cond_signal(&m_condition); }
  void broadcast() { pthread_cond_broadcast(&m_condition); }

  // The caller holds getMutex() once; the wait gives it up and returns with it held. A zero
  // interval means no limit.
  void wait(krUtil::Interval limit);

 private:
  Mutex m_mutex;
  pthread_cond_t m_condition;
};

class Semaphore {
 public:
  explicit Semaphore(unsigned int initial = 0);  // throws krUtil::Error beyond maxValue()
  ~Semaphore() { sem_destroy(&m_semaphore); }
  Semaphore(const Semaphore&) = delete;
  Semaphore& operator=(const Semaphore&) = delete;

  void wait();
  bool tryWait();
  void post() { sem_post(&m_semaphore); }
  static unsigned int maxValue() { return 2147483647; }

 private:
  sem_t m_semaphore;
};

// Both return the new value. What a thread did before is seen by those that see the change.
inline int atomicIncrement(int& value) { return std::atomic_ref(value).fetch_add(1) + 1; }
inline int atomicDecrement(int& value) { return std::atomic_ref(value).fetch_sub(1) - 1; }

class ReferenceCount : public kr::ReferenceCount {
 protected:
  ReferenceCount() = default;
  ~ReferenceCount() override = default;

 public:
  ReferenceCount(const ReferenceCount&) = default;
  ReferenceCount& operator=(const ReferenceCount&) = default;
};

}  // namespace krThread
