/*
 * Wraps a pthread in an object whose state lives in a Record that copies share and the original
 * deletes. start() packs what the new thread needs into a Start of its own, so the thread does not
 * touch the Record and can outlive it. The running flag ties start(), wait() and the destructor
 * together: it tells whether there is a handle still to be joined or detached.
 */
#include "krThread/Thread.h"

#include <memory>

#include "krOS/errors.h"

namespace krThread {

namespace {

// What the new thread owns and runs.
struct Start {
  void (*function)(void*);
  void* argument;
  std::unique_ptr<krRTB::SignalVoid> signal;
};

void* run(void* argument) {
  const std::unique_ptr<Start> start(static_cast<Start*>(argument));
  if (start->function)
    start->function(start->argument);
  else
    start->signal->send();
  return nullptr;
}

}  // namespace

struct Thread::Record {
  void (*function)(void*) = nullptr;
  void* argument = nullptr;
  std::unique_ptr<krRTB::SignalVoid> signal;
  bool running = false;  // started and not yet waited for
  pthread_t handle{};
};

Thread::Thread() : m_record(new Record), m_ownsRecord(true) {
  m_record->signal = std::make_unique<krRTB::SignalVoid>();
}

Thread::Thread(void (*function)(void*), void* argument) : m_record(new Record), m_ownsRecord(true) {
  m_record->function = function;
  m_record->argument = argument;
}

Thread::Thread(const Thread& other) : m_record(other.m_record), m_ownsRecord(false) {}

Thread::~Thread() {
  if (!m_ownsRecord) return;
  if (m_record->running) pthread_detach(m_record->handle);
  delete m_record;
}

void Thread::setArg(void* argument) { m_record->argument = argument; }

krRTB::SignalVoid& Thread::getSignal() {
  KR_CHECK(m_record->signal);
  return *m_record->signal;
}

krUtil::Error Thread::start() {
  // A signal thread is refused a second start because the first one moved its signal away.
  if (m_record->running || (!m_record->function && !m_record->signal))
    return krUtil::Error(1, "thread already started");
  std::unique_ptr<Start> start(
      new Start{m_record->function, m_record->argument, std::move(m_record->signal)});
  const int error = pthread_create(&m_record->handle, nullptr, run, start.get());
  if (error != 0)
    return krUtil::Error(1, "_beginthread() failed: %s", krOS::getWin32ErrorMessage(error));
  // The new thread may have deleted the struct by now; release() merely forgets the pointer. If
  // pthread_create() fails, the unique_ptr frees it instead.
  start.release();
  m_record->running = true;
  return krUtil::Error();
}

krUtil::Error Thread::wait() {
  if (!m_record->running) return krUtil::Error(2, "cannot wait for a stopped thread");
  // Cleared before the join, so that neither a second wait() nor the destructor uses the handle
  // again, even when joining fails.
  m_record->running = false;
  const int error = pthread_join(m_record->handle, nullptr);
  if (error == 0) return krUtil::Error();
  pthread_detach(m_record->handle);
  return krUtil::Error(1, "WaitForSingleObject() failed: %S\n", krOS::getWin32ErrorMessage(error));
}

unsigned int createThreadKey() {
  pthread_key_t key;
  // No destructor is registered, so what a value points to is not freed when its thread ends.
  return pthread_key_create(&key, nullptr) == 0 ? key : ~0u;
}

void freeThreadKey(unsigned int key) { pthread_key_delete(key); }
void* getThreadSpecificValue(unsigned int key) { return pthread_getspecific(key); }
void setThreadSpecificValue(unsigned int key, void* value) { pthread_setspecific(key, value); }

}  // namespace krThread

int krThread_CreateThread(void (*function)(void*), void* argument) {
  // The temporary Thread is destroyed at the end of this statement, which detaches the thread it
  // started.
  return krThread::Thread(function, argument).start().num() == 0;
}
