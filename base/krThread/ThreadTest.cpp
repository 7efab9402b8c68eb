/*
 * Checks starting, waiting, signals and thread-specific values. Threads with an object are joined
 * before their results are read; the detached one reports through a semaphore.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <string>

#include "krThread/Mutex.h"
#include "krThread/Thread.h"

namespace krThread {
namespace {

void increment(void* number) { ++*static_cast<std::atomic<int>*>(number); }

struct Recorder {
  std::string text;
  void a() { text += 'a'; }
  void b() { text += 'b'; }
};

TEST(Thread, RunsItsFunctionOnceForEachStart) {
  std::atomic<int> first = 0, second = 0;
  Thread thread(increment, &first);
  EXPECT_EQ(thread.wait().num(), 2);
  EXPECT_EQ(thread.start().num(), 0);
  EXPECT_STREQ(thread.start().message(), "thread already started");
  EXPECT_EQ(thread.wait().num(), 0);
  EXPECT_STREQ(thread.wait().message(), "cannot wait for a stopped thread");
  // Each start copies the argument, so the second run counts in second and first stays at 1.
  thread.setArg(&second);
  thread.start();
  thread.wait();
  EXPECT_EQ(first, 1);
  EXPECT_EQ(second, 1);
}

TEST(Thread, SendsItsSignalOnce) {
  Recorder recorder;
  Thread thread;
  thread.getSignal().addCallback(new krRTB::FunctionVoidMember<Recorder>(&recorder, &Recorder::a));
  thread.getSignal().addCallback(new krRTB::FunctionVoidMember<Recorder>(&recorder, &Recorder::b));
  thread.start();
  thread.wait();
  EXPECT_EQ(recorder.text, "ba");
  EXPECT_EQ(thread.start().num(), 1);
}

TEST(Thread, GoesOnWithoutItsObject) {
  // Static, because a lambda without captures must reach it and the detached thread may still be
  // inside post() when the test returns.
  static Semaphore done;
  EXPECT_EQ(krThread_CreateThread([](void*) { done.post(); }, nullptr), 1);
  done.wait();
}

TEST(ThreadKey, HoldsAValueForEachThread) {
  static unsigned key;
  key = createThreadKey();
  int value;
  setThreadSpecificValue(key, &value);
  // Starts as non-null, so the null expected below must have been written by the thread.
  void* seen = &value;
  Thread thread([](void* out) { *static_cast<void**>(out) = getThreadSpecificValue(key); }, &seen);
  thread.start();
  thread.wait();
  EXPECT_EQ(seen, nullptr);
  EXPECT_EQ(getThreadSpecificValue(key), &value);
  freeThreadKey(key);
}

}  // namespace
}  // namespace krThread
