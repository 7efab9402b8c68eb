/*
 * Checks the order, number and cancellation of tasks. The parameterized tests run without a pool
 * and with pools of 1 and 4 threads, and expect the same results from all. Tasks note or count
 * their execution and destruction; they are made with new and not deleted here, because the queue
 * destroys them. What they write to is declared before the queue and so outlives it.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "krThread/Pool.h"
#include "krThread/TaskQueue.h"
#include "krUtil/Progress.h"

namespace krThread {
namespace {

// Notes what happens to the tasks, in order.
struct Journal {
  // Workers note executions while the submitting thread may be noting destructions.
  std::mutex mutex;
  std::string text;
  void write(const std::string& entry) {
    const std::lock_guard lock(mutex);
    text += entry;
  }
};

// Hands out its sub-tasks by index until a null ends them. The vectors hold plain pointers, since
// the queue deletes each sub-task as well.
struct Task : krUtil::ThreadedTask {
  Task(Journal& journal, const char* name) : journal(journal), name(name) {}
  ~Task() override { journal.write("~" + name + " "); }

  ThreadedTask* preExecute(int i) override {
    return i < static_cast<int>(before.size()) ? before[i] : nullptr;
  }
  void execute(int) override { journal.write(name + " "); }
  ThreadedTask* postExecute(int i) override {
    return i < static_cast<int>(after.size()) ? after[i] : nullptr;
  }

  Journal& journal;
  std::string name;
  std::vector<ThreadedTask*> before, after;
};

// With the threads of a pool, and without a pool.
class TaskQueueTest : public testing::TestWithParam<int> {
 protected:
  // The pool must be installed before a test makes its queue, which looks for one only in its
  // constructor. As a member it also outlives that queue.
  TaskQueueTest() {
    if (GetParam() == 0) return;
    pool = std::make_unique<Pool>(GetParam());
    krUtil::ThreadPool::install(pool.get());
  }
  std::unique_ptr<Pool> pool;
};
INSTANTIATE_TEST_SUITE_P(Threads, TaskQueueTest, testing::Values(0, 1, 4),
                         testing::PrintToStringParamName());

// Each step depends on the one before, so the text is the same for any number of threads. group
// leaves no entry for an execution because of setNoExecute(), and top has to wait until second and
// group are destroyed.
TEST_P(TaskQueueTest, RunsSubTasksInTheirPlace) {
  Journal journal;
  auto* top = new Task(journal, "top");
  auto* group = new Task(journal, "group");
  group->setNoExecute();
  group->before = {new Task(journal, "first")};
  group->after = {new Task(journal, "second")};
  top->before = {group};
  top->after = {new Task(journal, "last")};
  TaskQueue queue;
  EXPECT_EQ(queue.getNumThreads(), std::max(GetParam(), 1));
  queue.acquire();
  queue.submit(top);
  queue.wait();
  queue.release();
  EXPECT_EQ(journal.text, "first ~first second ~second ~group top last ~last ~top ");
}

// A task with n children gives each of them n - 1, which makes t(n) = 1 + n * t(n - 1) tasks: 1,
// 2, 5 and 16 for n from 0 to 3.
struct Counter : krUtil::ThreadedTask {
  Counter(std::atomic<int>& executed, std::atomic<int>& destroyed, int children)
      : executed(executed), destroyed(destroyed), children(children) {}
  ~Counter() override { ++destroyed; }
  ThreadedTask* preExecute(int i) override {
    return i < children ? new Counter(executed, destroyed, children - 1) : nullptr;
  }
  void execute(int) override { ++executed; }
  std::atomic<int>&executed, &destroyed;
  int children;
};

TEST_P(TaskQueueTest, RunsEveryTaskOnce) {
  std::atomic<int> executed = 0, destroyed = 0;
  TaskQueue queue;
  for (int round = 0; round < 20; ++round) {
    queue.acquire();
    for (int i = 0; i < 20; ++i) queue.submit(new Counter(executed, destroyed, 3));
    queue.release();
  }
  EXPECT_EQ(executed, 20 * 20 * 16);  // 1 + 3 (1 + 2 (1 + 1))
  EXPECT_EQ(destroyed, executed);
}

// One thread at a time can own the queue, and acquire() leaves the others with the single-threaded
// one. Whoever does the work, 3 threads with 50 rounds of 5 trees of t(2) = 5 tasks make 3750.
TEST_P(TaskQueueTest, ServesSeveralThreadsAtOnce) {
  std::atomic<int> executed = 0, destroyed = 0;
  TaskQueue queue;
  std::vector<std::thread> threads;
  for (int i = 0; i < 3; ++i)
    threads.emplace_back([&] {
      for (int round = 0; round < 50; ++round) {
        queue.acquire();
        for (int k = 0; k < 5; ++k) queue.submit(new Counter(executed, destroyed, 2));
        queue.release();
      }
    });
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(executed, 3 * 50 * 5 * 5);
  EXPECT_EQ(destroyed, executed);
}

TEST_P(TaskQueueTest, DropsTasksAfterACancellation) {
  std::atomic<int> executed = 0, destroyed = 0;
  krUtil::Progress progress;
  progress.cancel();
  TaskQueue queue;
  queue.acquire();
  queue.setCancelObject(&progress);
  // Deleted within submit(), so both numbers are settled before the release.
  queue.submit(new Counter(executed, destroyed, 0));
  EXPECT_EQ(executed, 0);
  EXPECT_EQ(destroyed, 1);
  queue.release();

  queue.acquire();
  queue.setCancelObject(&progress);
  for (int i = 0; i < 2; ++i) {
    auto* task = new Counter(executed, destroyed, 0);
    task->setNoCancel();
    // The cancellation is there before the first submit(), which looks at it before it looks at
    // the task's own setting. Both tasks are therefore dropped.
    if (i == 0) progress.cancel();
    queue.submit(task);
  }
  queue.release();
  EXPECT_EQ(destroyed, 3);
}

TEST_P(TaskQueueTest, TasksSeeTheCancellation) {
  struct Canceller : krUtil::ThreadedTask {
    Canceller(TaskQueue& queue, krUtil::Progress& progress) : queue(queue), progress(progress) {}
    void execute(int) override {
      EXPECT_FALSE(queue.cancelled());
      progress.cancel();
      EXPECT_TRUE(queue.cancelled());
    }
    TaskQueue& queue;
    krUtil::Progress& progress;
  };
  krUtil::Progress progress;
  TaskQueue queue;
  // Set before acquire(), which must pass it on to the queue.
  queue.setCancelObject(&progress);
  queue.acquire();
  queue.submit(new Canceller(queue, progress));
  queue.release();
  // The release has dropped the progress, so its cancellation no longer counts.
  EXPECT_FALSE(queue.cancelled());
}

TEST(InstalledTaskQueue, IsReplacedAtItsEnd) {
  using krUtil::ThreadedTaskQueue;
  {
    TaskQueue queue;
    ThreadedTaskQueue::install(&queue);
  }
  EXPECT_EQ(ThreadedTaskQueue::get(), ThreadedTaskQueue::getSingleThreaded());
}

}  // namespace
}  // namespace krThread
