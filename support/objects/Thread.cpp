/*
 * Starts threads that run a derived object's body, and joins them. The starter and the new thread
 * meet at a barrier, so starting returns only once the other has begun.
 */
#include "support/objects/Thread.h"

#include <cstdio>

#include "krThread/Queue.h"
#include "krThread/Thread.h"

namespace krSupport {

Thread::Thread(const krString::CString& name) : m_name(name) {}
Thread::~Thread() = default;

void Thread::start() {
  if (!m_threads.empty()) std::fputs("Warning: krSupport::Thread restarted.\n", stderr);
  m_startBarrier = std::make_unique<krThread::Barrier>(2);
  m_threads.push_back(std::make_unique<krThread::Thread>(&kickStart, this));
  // A refused thread never comes to the barrier, so waiting would hang. It is dropped so that join
  // doesn't wait for it.
  if (m_threads.back()->start().num() == 0)
    m_startBarrier->wait();
  else
    m_threads.pop_back();
  m_startBarrier.reset();
}

void Thread::join() {
  for (const auto& thread : m_threads) thread->wait();
  m_threads.clear();
}

void Thread::kickStart(void* self) {
  Thread& thread = *static_cast<Thread*>(self);
  thread.m_startBarrier->wait();
  thread.run();
}

}  // namespace krSupport
