#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

#include "krProcess/ProcessManager.h"

namespace krProcess {
namespace {

struct Listener {
  std::atomic<int> calls = 0, exitCode = -1;
  void ended(Process* process) {
    exitCode = process->isRunning() ? -2 : process->getExitCode();
    ++calls;
  }
};

TEST(ProcessManager, FollowsAProcessToItsEnd) {
  ProcessManager& manager = ProcessManager::getInstance();
  for (const bool kills : {false, true}) {
    Listener listener;
    Process* const process =
        manager.allocate({u"sh", u"-c", kills ? u"exec sleep 100" : u"exit 7"});
    process->getExitSignal().addCallback(
        new krRTB::FunctionArgMember<Process*, Listener>(&listener, &Listener::ended));
    EXPECT_EQ(process->wait(), 0);  // never started
    EXPECT_EQ(manager.start(process, krOS::Filename()).num(), 0);
    EXPECT_NE(manager.start(process, krOS::Filename()).num(), 0);
    if (kills) process->kill();
    EXPECT_EQ(process->wait(), kills ? 255 : 7);
    EXPECT_EQ(listener.calls, 1);
    EXPECT_EQ(listener.exitCode, kills ? 255 : 7);
    process->kill();  // too late, and harmless
    manager.deallocate(process);
  }
}

TEST(ProcessManager, ServesManyThreads) {
  std::vector<std::thread> threads;
  std::atomic<int> sum = 0;
  for (int t = 0; t < 4; ++t)
    threads.emplace_back([&] {
      for (int i = 0; i < 5; ++i)
        sum += ProcessManager::getInstance()
                   .startSync({u"sh", u"-c", u"exit 2"}, krOS::Filename())
                   .first;
    });
  for (auto& thread : threads) thread.join();
  EXPECT_EQ(sum, 40);
  EXPECT_EQ(ProcessManager::getInstance().startAsync({u"true"}, krOS::Filename()).num(), 0);
  EXPECT_EQ(ProcessManager::getInstance().startAsync({u"kr-none"}, krOS::Filename()).num(), 3);
}

}  // namespace
}  // namespace krProcess
