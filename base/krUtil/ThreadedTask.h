#pragma once

namespace krUtil {

class Progress;

// A task with tasks of its own: those of preExecute run before it, those of postExecute after
// it. Both are asked for number 0, 1, 2 ... until they return null, on the thread that submits.
class ThreadedTask {
 public:
  virtual ~ThreadedTask() = default;
  virtual ThreadedTask* preExecute(int /*i*/) { return nullptr; }
  virtual void execute(int /*thread*/) {}
  virtual ThreadedTask* postExecute(int /*i*/) { return nullptr; }

  void setNoExecute() { m_noExecute = true; }  // only the tasks before and after it run
  bool getNoExecute() const { return m_noExecute; }
  void setNoCancel() { m_noCancel = true; }
  bool isCancellable() const { return !m_noCancel; }

 private:
  bool m_noExecute = false;
  bool m_noCancel = false;
};

// Runs and deletes tasks, between acquire and release. After a cancellation no task starts, but
// a queue that was given a task that can't be cancelled finishes everything.
class ThreadedTaskQueue {
 public:
  virtual ~ThreadedTaskQueue() = default;
  virtual void acquire() = 0;
  virtual void submit(ThreadedTask* task) = 0;
  virtual void wait() = 0;
  virtual void release() = 0;
  virtual int getNumThreads() = 0;
  virtual void setCancelObject(Progress* progress) = 0;  // until release
  virtual bool cancelled() = 0;

  static void install(ThreadedTaskQueue* queue);  // null: the single-threaded one; not owned
  static ThreadedTaskQueue* get();
  static ThreadedTaskQueue* getSingleThreaded();  // one for each thread
};

}  // namespace krUtil
