#include "krThread/AsyncTask.h"

#include "krThread/Queue.h"
#include "krThread/Thread.h"
#include "krUtil/IdleTask.h"

namespace krThread {

namespace {

// Never destroyed: its thread waits for tasks until the process ends.
class Background {
 public:
  static Background& get() {
    static Background& background = *new Background;
    return background;
  }

  bool isRunning() const { return m_running; }
  void push(AsyncTask* task) { m_tasks.push(task); }

  void work() {
    while (AsyncTask* const task = m_tasks.pop()) {
      task->run();
      task->setFinished();
    }
  }

 private:
  Background()
      : m_thread([](void* self) { static_cast<Background*>(self)->work(); }, this),
        m_running(m_thread.start().num() == 0) {}

  Queue<AsyncTask*> m_tasks;
  Thread m_thread;
  const bool m_running;
};

}  // namespace

// Keeps the task alive and tells of its end on the polling thread.
class AsyncTask::PollingWait : public krUtil::IdleTask {
 public:
  explicit PollingWait(AsyncTask* task) : m_task(task) {}

  void poll() override {
    if (!m_task->isFinished()) {
      if (Background::get().isRunning()) return;
      m_task->run();
      m_task->setFinished();
    }
    m_task->m_submitted = false;
    try {
      m_task->sigFinished.send(m_task.get());
    } catch (...) {  // told all the same: the next poll must not tell again
      krUtil::getIdleTasks().remove(this);
      throw;
    }
    setFinished();
  }

 private:
  kr::Reference<AsyncTask> m_task;
};

void AsyncTask::submitTask(AsyncTask* task) {
  if (!task || task->m_submitted.exchange(true)) return;
  task->m_finished = false;
  krUtil::getIdleTasks().add(new PollingWait(task));
  Background& background = Background::get();
  if (background.isRunning()) background.push(task);
}

}  // namespace krThread
