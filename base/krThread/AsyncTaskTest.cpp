/*
 * Runs tasks on the background thread and polls the idle tasks on the test's own thread, where
 * sigFinished must arrive. Waiting for isFinished() comes before reading what run() wrote, as only
 * that makes the other thread's results visible.
 */
#include <gtest/gtest.h>

#include <thread>

#include "krThread/AsyncTask.h"
#include "krUtil/IdleTask.h"

namespace krThread {
namespace {

struct Work : AsyncTask {
  Work(int& order, int& ended) : order(order), ended(ended) {}
  ~Work() override { ++ended; }
  void run() override {
    place = ++order;
    runner = std::this_thread::get_id();
  }
  int& order;
  int& ended;
  int place = 0;
  std::thread::id runner;
};

struct Listener {
  int calls = 0;
  void finished(AsyncTask* task) {
    ++calls;
    EXPECT_TRUE(task->isFinished());
  }
};

TEST(AsyncTask, RunsInOrderAndReportsToThePollingThread) {
  int order = 0, ended = 0;
  Listener listener;
  {
    kr::Reference<Work> tasks[3];
    for (auto& task : tasks) {
      task = new Work(order, ended);
      task->sigFinished.addCallback(
          new krRTB::FunctionArgMember<AsyncTask*, Listener>(&listener, &Listener::finished));
      task->submit();
      task->submit();  // does nothing
    }
    while (!tasks[2]->isFinished()) std::this_thread::yield();
    // The tasks have ended, but nobody has polled yet, so no signal is sent.
    EXPECT_EQ(listener.calls, 0);
    for (int i = 0; i < 3; ++i) {
      EXPECT_EQ(tasks[i]->place, i + 1);
      EXPECT_NE(tasks[i]->runner, std::this_thread::get_id());
    }
  }
  // The test's references are gone; the waiting idle tasks keep the objects alive until they have
  // reported.
  EXPECT_EQ(ended, 0);
  while (krUtil::getIdleTasks().hasTasks()) krUtil::getIdleTasks().poll();
  EXPECT_EQ(listener.calls, 3);
  EXPECT_EQ(ended, 3);
}

TEST(AsyncTask, ReportsOnceAlsoToAListenerThatThrows) {
  int order = 0, ended = 0;
  kr::Reference<Work> task = new Work(order, ended);
  task->sigFinished.addCallback(
      new krRTB::FunctionArgGlobal<AsyncTask*>([](AsyncTask*) { throw 1; }));
  task->submit();
  while (!task->isFinished()) std::this_thread::yield();
  EXPECT_THROW(krUtil::getIdleTasks().poll(), int);
  // The exception must not leave the idle task behind, or the next poll would report again.
  EXPECT_FALSE(krUtil::getIdleTasks().hasTasks());
}

}  // namespace
}  // namespace krThread
