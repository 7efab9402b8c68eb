#include "krUtil/IdleTask.h"

#include <algorithm>
#include <atomic>
#include <exception>
#include <mutex>

#include "kr/vector.h"

namespace krUtil {
namespace {

class LockedList : public IdleTaskList {
 public:
  void add(kr::Reference<IdleTask> task) override {
    if (!task) return;
    {
      const std::lock_guard lock(m_mutex);
      if (std::find(m_tasks.begin(), m_tasks.end(), task) != m_tasks.end()) return;
      m_tasks.append(std::move(task));
      if (m_tasks.size() > 1) return;
    }
    sendActivated();
  }

  void remove(IdleTask* task) override {
    kr::Reference<IdleTask> kept(task);  // its end, outside the lock, may use the list
    const std::lock_guard lock(m_mutex);
    const auto found = std::find(m_tasks.begin(), m_tasks.end(), task);
    if (found == m_tasks.end()) return;
    if (found - m_tasks.begin() < m_next) --m_next;
    m_tasks.erase(found);
  }

  void poll() override {
    kr::Reference<IdleTask> task;
    {
      const std::lock_guard lock(m_mutex);
      if (m_tasks.isEmpty()) return;
      if (m_next >= m_tasks.size()) m_next = 0;
      task = m_tasks[m_next++];
    }
    task->poll();
    if (task->isFinished()) remove(task.get());
  }

  bool hasTasks() override {
    const std::lock_guard lock(m_mutex);
    return !m_tasks.isEmpty();
  }

 private:
  // A signal belongs to one thread at a time: whoever comes while another sends leaves it to that.
  // So what a listener throws is thrown on only when all is sent.
  void sendActivated() {
    if (m_unsent++ > 0) return;
    std::exception_ptr thrown;
    do {
      try {
        activated().send();
      } catch (...) {
        thrown = std::current_exception();
      }
    } while (--m_unsent > 0);
    if (thrown) std::rethrow_exception(thrown);
  }

  std::atomic<int> m_unsent = 0;
  std::mutex m_mutex;
  kr::vector<kr::Reference<IdleTask>> m_tasks;
  int m_next = 0;
};

}  // namespace

IdleTaskList& getIdleTasks() {
  static IdleTaskList* const list = new LockedList;
  return *list;
}

}  // namespace krUtil
