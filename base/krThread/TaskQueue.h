#pragma once

#include "krUtil/ThreadedTask.h"

namespace krThread {

// Runs trees of tasks on the threads of the pool that was installed when the queue was made. The
// thread that submits them asks them for their sub-tasks and destroys them; the workers execute
// them. Without a pool, or while another thread uses the pool or has acquired the queue, that
// thread does everything itself.
class TaskQueue : public krUtil::ThreadedTaskQueue {
 public:
  TaskQueue();
  TaskQueue(const TaskQueue& other);  // the same queue; must not outlive `other`
  TaskQueue& operator=(const TaskQueue&) = delete;
  ~TaskQueue() override;  // installs the single-threaded queue in its place

  void acquire() override;
  void submit(krUtil::ThreadedTask* task) override;  // between acquire and release
  void wait() override;
  void release() override;
  int getNumThreads() override;
  void setCancelObject(krUtil::Progress* progress) override;  // until the release
  bool cancelled() override;

 private:
  class Impl;
  krUtil::ThreadedTaskQueue& ofThisThread();

  Impl* m_impl;
  bool m_ownsImpl;
};

}  // namespace krThread
