#pragma once

#include <atomic>

#include "kr/ReferenceCount.h"
#include "krRTB/Signal.h"

namespace krUtil {

// Work done in small steps whenever the host is idle.
class IdleTask : public kr::ReferenceCount {
 public:
  virtual void poll() = 0;

  void setFinished() { m_finished = true; }
  bool isFinished() const { return m_finished; }

 private:
  std::atomic<bool> m_finished = false;
};

// May be used by all threads.
class IdleTaskList {
 public:
  virtual ~IdleTaskList() = default;
  virtual void add(kr::Reference<IdleTask> task) = 0;  // unless it is listed
  virtual void remove(IdleTask* task) = 0;
  virtual void poll() = 0;  // one step of the next task in turn; finished ones leave the list
  virtual bool hasTasks() = 0;

  // Sent when the first task comes, by whatever thread adds it, one at a time.
  krRTB::SignalVoid& activated() { return m_activated; }

 private:
  krRTB::SignalVoid m_activated;
};

IdleTaskList& getIdleTasks();  // the process's list, polled by the host

}  // namespace krUtil
