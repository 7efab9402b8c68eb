/*
 * Runs tasks depth first on the submitting thread, and picks the queue to use: the installed one,
 * or else the calling thread's own. submit takes ownership of a task and finishes its work before
 * returning, which leaves acquire and wait nothing to do. The cancel state carries over from one
 * submit to the next until release clears it.
 */
#include "krUtil/ThreadedTask.h"

#include <atomic>
#include <memory>

#include "krUtil/Progress.h"

namespace krUtil {
namespace {

std::atomic<ThreadedTaskQueue*> sInstalled;

// Runs each task on the caller as soon as it is submitted.
class SingleThreadedQueue : public ThreadedTaskQueue {
 public:
  void acquire() override {}
  void submit(ThreadedTask* task) override {
    // Takes the task before the early return, so that a cancelled one is deleted too.
    const std::unique_ptr<ThreadedTask> owner(task);
    if (!task || cancelled()) return;
    if (!task->isCancellable()) m_cancellable = false;
    run(*task);
  }
  void wait() override {}
  void release() override {
    m_progress = nullptr;
    m_cancellable = true;
    m_cancelled = false;
  }
  int getNumThreads() override { return 1; }
  void setCancelObject(Progress* progress) override { m_progress = progress; }
  bool cancelled() override {
    if (!m_progress || !m_cancellable) return false;
    // Latched: a later false from the progress object doesn't let work start again.
    return m_cancelled = m_cancelled || m_progress->cancelled();
  }

 private:
  void run(ThreadedTask& task) {
    runAll([&](int i) { return task.preExecute(i); });
    if (!task.getNoExecute() && !cancelled()) task.execute(0);
    runAll([&](int i) { return task.postExecute(i); });
  }
  template <class Next>
  void runAll(Next next) {
    for (int i = 0; !cancelled(); ++i) {
      const std::unique_ptr<ThreadedTask> task(next(i));
      if (!task) return;
      run(*task);
    }
  }

  Progress* m_progress = nullptr;
  bool m_cancellable = true;
  bool m_cancelled = false;
};

}  // namespace

void ThreadedTaskQueue::install(ThreadedTaskQueue* queue) { sInstalled = queue; }

ThreadedTaskQueue* ThreadedTaskQueue::get() {
  // Read once, so that an install in between can't turn the tested pointer into null.
  ThreadedTaskQueue* queue = sInstalled;
  return queue ? queue : getSingleThreaded();
}

ThreadedTaskQueue* ThreadedTaskQueue::getSingleThreaded() {
  thread_local SingleThreadedQueue queue;
  return &queue;
}

}  // namespace krUtil
