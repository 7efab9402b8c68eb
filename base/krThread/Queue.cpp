/*
 * Builds a read-write lock and a reusable barrier on one condition each, whose mutex guards the
 * counters and flags. Waiters test their state again after each wake-up, so a broadcast may wake
 * more threads than can go on.
 */
#include "krThread/Queue.h"

namespace krThread {

void RWLock::readLock() {
  // Looks only at an active writer, not at waiting ones, so a thread that reads already may lock
  // again without a deadlock.
  const Lock lock(m_condition.getMutex());
  while (m_writer) m_condition.wait(krUtil::Interval());
  ++m_readers;
}

void RWLock::writeLock() {
  const Lock lock(m_condition.getMutex());
  while (m_writer || m_readers > 0) m_condition.wait(krUtil::Interval());
  m_writer = true;
}

void RWLock::readUnlock() {
  const Lock lock(m_condition.getMutex());
  if (--m_readers == 0) m_condition.signal();  // only writers wait for readers
}

void RWLock::writeUnlock() {
  const Lock lock(m_condition.getMutex());
  m_writer = false;
  // Readers and writers may both be waiting, and all the readers can enter together.
  m_condition.broadcast();
}

void RWLockOp::read() {
  // Gives up the old lock first, so a writer may get in between and what was read before may have
  // changed.
  unlock();
  m_lock.readLock();
  m_reading = true;
}

void RWLockOp::write() {
  unlock();
  m_lock.writeLock();
  m_writing = true;
}

void RWLockOp::unlock() {
  if (m_reading) {
    m_reading = false;
    m_lock.readUnlock();
  } else if (m_writing) {
    m_writing = false;
    m_lock.writeUnlock();
  }
}

class Barrier::Impl : public ReferenceCount {
 public:
  explicit Impl(int count) : m_count(count < 1 ? 1 : count) {}

  void wait();

 private:
  Condition m_condition;
  int m_count;
  int m_arrived = 0;   // threads between arrival and departure
  bool m_open = true;  // false while the threads of a meeting leave
};

void Barrier::Impl::wait() {
  const Lock lock(m_condition.getMutex());
  while (!m_open) m_condition.wait(krUtil::Interval());
  // With a count of 3, the third arrival closes the barrier and wakes the other two. Newcomers
  // wait until the last of the three has left and opened it again, so they count for the next
  // meeting.
  if (++m_arrived == m_count) {
    m_open = false;
    m_condition.broadcast();
  } else {
    while (m_open) m_condition.wait(krUtil::Interval());
  }
  if (--m_arrived == 0) {
    m_open = true;
    m_condition.broadcast();
  }
}

Barrier::Barrier(int count) : m_impl(new Impl(count)) {}
Barrier::~Barrier() = default;

void Barrier::wait() {
  const kr::Reference<Impl> impl = m_impl;  // outlives the barrier while this thread leaves
  impl->wait();
}

}  // namespace krThread
