#pragma once

#include <atomic>

#include "kr/ReferenceCount.h"
#include "krRTB/Signal.h"

namespace krThread {

// Work for the one background thread, which takes tasks in the order of their submission.
// sigFinished is sent by the thread that polls the idle tasks (krUtil::getIdleTasks).
class AsyncTask : public kr::ReferenceCount {
 public:
  virtual void run() = 0;  // on the background thread

  // The task lives at least until sigFinished has been sent. Until then a further submission
  // does nothing.
  void submit() { submitTask(this); }

  void setFinished() { m_finished = true; }
  bool isFinished() const { return m_finished; }

  krRTB::SignalArg<AsyncTask*> sigFinished;

 protected:
  static void submitTask(AsyncTask* task);

 private:
  class PollingWait;

  std::atomic<bool> m_finished = false;
  std::atomic<bool> m_submitted = false;
};

}  // namespace krThread
