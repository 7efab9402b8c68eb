/*
 * Checks from several threads that separate tunnels exclude each other and that the lock nests.
 */
#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "krPython/Tunnel.h"

namespace krPython {
namespace {

TEST(Tunnel, AllTunnelsShareOneLockThatItsHolderMayTakeAgain) {
  int count = 0;
  std::vector<std::thread> threads;
  for (int t = 0; t < 4; ++t) {
    threads.emplace_back([&] {
      Tunnel own(u"");
      for (int i = 0; i < 50; ++i) {
        const Tunnel::Lock lock(own);
        own.lock();
        const int before = count;
        own.unlock();
        // Invites other threads in between read and write; an update would get lost if the inner
        // unlock() had released the lock.
        std::this_thread::yield();
        count = before + 1;
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(count, 200);
}

}  // namespace
}  // namespace krPython
