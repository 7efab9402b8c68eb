#pragma once

#include <memory>
#include <vector>

#include "krString/CString.h"

namespace krThread {
class Barrier;
class Thread;
}  // namespace krThread

namespace krSupport {

// A named thread whose body is `run`. One thread at a time controls it, and joins it before the
// derived object ends: the destructor doesn't wait.
class Thread {
 public:
  explicit Thread(const krString::CString& name);
  virtual ~Thread();

  void setName(const krString::CString& name) { m_name = name; }
  const krString::CString& getName() const { return m_name; }

  // Returns when the new thread has begun, or at once if the system refuses one. Without a `join`
  // in between it warns and starts one more.
  virtual void start();
  virtual void join();                                   // waits for all that were started
  bool isStarted() const { return !m_threads.empty(); }  // and not joined yet

 protected:
  virtual void run() = 0;

  krString::CString m_name;

 private:
  static void kickStart(void* self);

  std::vector<std::unique_ptr<krThread::Thread>> m_threads;
  std::unique_ptr<krThread::Barrier> m_startBarrier;
};

}  // namespace krSupport
