#pragma once

#include <utility>

#include "kr/list.h"
#include "krThread/Mutex.h"

namespace krThread {

// Any number of readers, or one writer. New readers enter beside others even while a writer
// waits, so a steady stream of readers can keep it out. Locked only through an RWLockOp.
class RWLock {
 public:
  RWLock() = default;

  int numberOfReaders() const { return m_readers; }  // without locking
  bool hasWriter() const { return m_writer; }

 private:
  friend class RWLockOp;

  void readLock();
  void writeLock();
  void readUnlock();
  void writeUnlock();

  Condition m_condition;
  std::atomic<int> m_readers = 0;
  std::atomic<bool> m_writer = false;
};

// Holds one mode at a time, none at first; the destructor gives it back.
class RWLockOp {
 public:
  RWLockOp(RWLock& lock, bool) : m_lock(lock) {}
  ~RWLockOp() { unlock(); }
  RWLockOp(const RWLockOp&) = delete;
  RWLockOp& operator=(const RWLockOp&) = delete;

  void read();
  void write();
  void unlock();

 private:
  RWLock& m_lock;
  bool m_reading = false, m_writing = false;
};

// Holds every thread in wait() until `count` of them have come; then it is ready again. It may be
// destroyed while threads still leave it.
class Barrier {
 public:
  explicit Barrier(int count);  // below 1 counts as 1
  ~Barrier();
  Barrier(const Barrier&) = delete;
  Barrier& operator=(const Barrier&) = delete;

  void wait();

 private:
  class Impl;
  kr::Reference<Impl> m_impl;
};

// First in, first out, between any number of threads.
template <class T>
class Queue {
 public:
  Queue() = default;
  virtual ~Queue() = default;

  void push(const T& item) {
    const Lock lock(m_condition.getMutex());
    m_items.append(item);
    m_condition.signal();
  }

  // Waits while there is nothing. Consumers are stopped by pushing an agreed last item.
  T pop() {
    const Lock lock(m_condition.getMutex());
    while (m_items.isEmpty()) m_condition.wait(krUtil::Interval());
    T item = std::move(m_items.front());
    m_items.eraseFront();
    return item;
  }

  void clear() {
    kr::list<T> items;  // destroyed after the lock has gone
    const Lock lock(m_condition.getMutex());
    items.splice(items.end(), m_items);
  }

 private:
  Condition m_condition;
  kr::list<T> m_items;
};

}  // namespace krThread
