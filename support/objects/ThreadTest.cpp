#include <gtest/gtest.h>

#include <atomic>
#include <latch>

#include "support/objects/Thread.h"

namespace krSupport {
namespace {

TEST(Thread, JoinWaitsForEveryStart) {
  struct Counter : Thread {
    Counter() : Thread("counter") {}
    void run() override {
      mayGoOn.wait();
      ++runs;
    }
    std::latch mayGoOn{1};
    std::atomic<int> runs = 0;
  } counter;

  counter.join();
  testing::internal::CaptureStderr();
  counter.start();
  counter.start();
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "Warning: krSupport::Thread restarted.\n");
  counter.mayGoOn.count_down();
  counter.join();
  EXPECT_EQ(counter.runs, 2);
}

}  // namespace
}  // namespace krSupport
