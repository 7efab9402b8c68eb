/*
 * Builds the mutex, the condition and the semaphore on POSIX threads. Time limits run on the
 * monotonic clock, so setting the system time neither stretches nor cuts a wait.
 */
#include "krThread/Mutex.h"

#include <cerrno>
#include <ctime>

#include "krOS/errors.h"
#include "krUtil/Error.h"

namespace krThread {

Mutex::Mutex(bool) {
  pthread_mutexattr_t attributes;
  pthread_mutexattr_init(&attributes);
  pthread_mutexattr_settype(&attributes, PTHREAD_MUTEX_RECURSIVE);
  pthread_mutex_init(&m_mutex, &attributes);
  pthread_mutexattr_destroy(&attributes);
}

Condition::Condition() {
  pthread_condattr_t attributes;
  pthread_condattr_init(&attributes);
  pthread_condattr_setclock(&attributes, CLOCK_MONOTONIC);
  pthread_cond_init(&m_condition, &attributes);
  pthread_condattr_destroy(&attributes);
}

void Condition::wait(krUtil::Interval limit) {
  if (limit.isZero()) {
    pthread_cond_wait(&m_condition, &m_mutex.m_mutex);
    return;
  }
  timespec end;
  // Must be the clock that the constructor chose, as the end is an absolute time.
  clock_gettime(CLOCK_MONOTONIC, &end);
  end.tv_sec += limit.seconds();
  end.tv_nsec += limit.microseconds() * 1000L;
  // Carries whole seconds over, since the call rejects nanoseconds from 1000000000 on: 1200000000
  // becomes one second and 200000000.
  end.tv_sec += end.tv_nsec / 1000000000;
  end.tv_nsec %= 1000000000;
  pthread_cond_timedwait(&m_condition, &m_mutex.m_mutex, &end);
}

Semaphore::Semaphore(unsigned int initial) {
  if (sem_init(&m_semaphore, 0, initial) != 0)
    throw krUtil::Error(1, krOS::getLastWin32ErrorMessage());
}

void Semaphore::wait() {
  // A signal handler can interrupt the call before a unit was taken, so it is tried again.
  while (sem_wait(&m_semaphore) != 0 && errno == EINTR) {
  }
}

bool Semaphore::tryWait() {
  int result;
  do {
    result = sem_trywait(&m_semaphore);
  } while (result != 0 && errno == EINTR);
  return result == 0;
}

}  // namespace krThread
