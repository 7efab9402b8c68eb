/*
 * Tests the pool used when none is installed, the queue of threaded tasks and the list of idle
 * tasks. The test classes append to a string whenever they are called, so the order of calls is
 * compared as text. Queue and list belong to the whole process, so each test empties them and
 * disconnects its listeners at the end.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <string>
#include <thread>
#include <vector>

#include "krUtil/IdleTask.h"
#include "krUtil/Progress.h"
#include "krUtil/ThreadPool.h"
#include "krUtil/ThreadedTask.h"

namespace krUtil {
namespace {

struct ChunkLog : ThreadedChunkAlg {
  void initialize(int numThreads) override { log += "i" + std::to_string(numThreads); }
  void executeChunk(int chunk, int thread, int numThreads) override {
    EXPECT_EQ(thread, 0);
    EXPECT_EQ(numThreads, 1);
    log += std::to_string(chunk);
    updateProgress(0, 0.5);
  }
  void finalize() override { log += "f"; }
  std::string log;
};

TEST(ThreadPool, WithoutACrewTheCallerDoesAll) {
  ChunkLog chunks;
  Progress progress;
  chunks.setProgress(&progress);
  chunks.setNumChunks(3);
  ThreadPool::get()->execute(chunks);
  // Initialized for 1 thread, then chunks 0, 1 and 2, then finalized.
  EXPECT_EQ(chunks.log, "i1012f");
  EXPECT_EQ(progress.get(), 0.5);
  progress.cancel();
  // Thread 1 reads only the flag, which stays unset until thread 0 has asked the progress.
  EXPECT_FALSE(chunks.cancelled(1));
  EXPECT_TRUE(chunks.cancelled(0));
  // A copy takes the flag along.
  EXPECT_TRUE(ChunkLog(chunks).cancelled(1));
}

TEST(ThreadPool, SlicesDifferByOneItem) {
  const ChunkLog algorithm;
  // Includes more threads than items, no items at all, and a count that would overflow if
  // multiplied before it is divided.
  const int cases[][2] = {{10, 3}, {7, 3}, {6, 3}, {2, 4}, {0, 5}, {2147483647, 7}};
  for (const auto& [count, threads] : cases) {
    int next = 0;
    for (int t = 0; t < threads; ++t) {
      EXPECT_EQ(algorithm.getBeginIndex(t, threads, count), next);
      next = algorithm.getEndIndex(t, threads, count);
      const int size = next - algorithm.getBeginIndex(t, threads, count);
      EXPECT_EQ(size, count / threads + (t < count % threads));
    }
    EXPECT_EQ(next, count);
  }
}

struct Task : ThreadedTask {
  Task(std::string name, std::string& log) : name(name), log(log) {}
  ~Task() override { log += "~"; }
  // Gives one subtask per call until null ends the series. Names grow by a digit, from 0 for those
  // before the task and from 5 for those after it.
  ThreadedTask* preExecute(int i) override {
    return i < before ? new Task(name + char('0' + i), log) : nullptr;
  }
  void execute(int) override { log += name + " "; }
  ThreadedTask* postExecute(int i) override {
    return i < after ? new Task(name + char('5' + i), log) : nullptr;
  }
  std::string name, &log;
  int before = 0, after = 0;
};

TEST(ThreadedTaskQueue, RunsTreesOfTasksInOrder) {
  std::string log;
  ThreadedTaskQueue& queue = *ThreadedTaskQueue::get();
  auto submit = [&](bool execute) {
    auto* task = new Task("t", log);
    task->before = 2, task->after = 1;
    if (!execute) task->setNoExecute();
    queue.submit(task);
  };
  Progress progress;
  queue.acquire();
  queue.setCancelObject(&progress);
  submit(true);
  // Both subtasks run and are deleted before the task itself runs; the later one follows, and the
  // task is deleted last.
  EXPECT_EQ(log, "t0 ~t1 ~t t5 ~~");
  log.clear();
  submit(false);
  // Only the task's own step is left out; its subtasks still run.
  EXPECT_EQ(log, "t0 ~t1 ~t5 ~~");
  log.clear();
  progress.cancel();
  submit(true);
  // Once cancelled, a submitted task is deleted without running, and no subtasks are made.
  EXPECT_EQ(log, "~");
  queue.release();
  EXPECT_FALSE(queue.cancelled());
}

struct Steps : IdleTask {
  Steps(int steps, std::string& log, char name) : steps(steps), log(log), name(name) {}
  void poll() override {
    log += name;
    if (--steps == 0) setFinished();
  }
  int steps;
  std::string& log;
  char name;
};

int sActivations = 0;

TEST(IdleTaskList, PollsItsTasksInTurn) {
  std::string log;
  IdleTaskList& list = getIdleTasks();
  list.activated().addCallback(new krRTB::FunctionVoidGlobal([] { ++sActivations; }));
  const kr::Reference<IdleTask> a(new Steps(2, log, 'a')), b(new Steps(9, log, 'b'));
  list.add(a), list.add(b), list.add(a);
  list.add(new Steps(1, log, 'c'));
  // Only the first add found the list empty, and the second add of a is ignored.
  EXPECT_EQ(sActivations, 1);
  for (int i = 0; i < 7; ++i) list.poll();
  // c ends with its first step and a with its second, which leaves b alone; removing them neither
  // skips nor repeats a turn.
  EXPECT_EQ(log, "abcabbb");
  // The list has given up its reference to the finished task.
  EXPECT_EQ(a->refs(), 1);
  list.remove(b.get());
  EXPECT_FALSE(list.hasTasks());
  list.poll();
  list.activated().disconnectAll();
}

TEST(IdleTaskList, StillTellsAfterAListenerThrew) {
  IdleTaskList& list = getIdleTasks();
  std::string log;
  sActivations = 0;
  list.activated().addCallback(new krRTB::FunctionVoidGlobal([] {
    if (++sActivations == 1) throw 1;
  }));
  // The task is listed before the listeners run, so it stays although add throws, and the next
  // poll runs it.
  EXPECT_THROW(list.add(new Steps(1, log, 'a')), int);
  list.poll();
  list.add(new Steps(1, log, 'b'));
  // The first task has finished, so b comes to an empty list and signals again, which a sender
  // stuck after the exception would prevent.
  EXPECT_EQ(sActivations, 2);
  list.poll();
  EXPECT_EQ(log, "ab");
  list.activated().disconnectAll();
}

std::atomic<int> sSenders, sMostSenders;

TEST(IdleTaskList, CallsItsListenersFromOneThreadAtATime) {
  IdleTaskList& list = getIdleTasks();
  list.activated().addCallback(new krRTB::FunctionVoidGlobal([] {
    sMostSenders = std::max<int>(sMostSenders, ++sSenders);
    // Gives other threads a chance to come in while this listener runs.
    std::this_thread::yield();
    --sSenders;
  }));
  std::atomic<int> added = 0;
  std::string log;
  std::vector<std::thread> threads;
  for (int t = 0; t < 4; ++t)
    threads.emplace_back([&] {
      // Each task ends with one poll, so the main thread keeps emptying the list and many adds
      // signal. Only that thread polls, so the log needs no lock.
      for (int i = 0; i < 500; ++i, ++added) list.add(new Steps(1, log, 'a'));
    });
  while (added < 2000 || list.hasTasks()) list.poll();
  for (auto& thread : threads) thread.join();
  EXPECT_EQ(sMostSenders, 1);
  list.activated().disconnectAll();
}

}  // namespace
}  // namespace krUtil
