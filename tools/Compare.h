#pragma once

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <ctime>

namespace bench {

// Keeps the compiler from dropping a computation whose result nobody reads.
template <class T>
inline void keep(const T& value) {
  asm volatile("" : : "g"(&value) : "memory");
}

// For work on one thread that is too long to slip in between other programs: compare<CpuClock>.
struct CpuClock {
  static std::chrono::duration<double> now() {
    return std::chrono::duration<double>(double(std::clock()) / CLOCKS_PER_SEC);
  }
};

// Runs both in turn, `rounds` times each after one warm-up, and prints the best times, their
// ratio and the aim. Taking turns spreads whatever else the machine does over both.
template <class Clock = std::chrono::steady_clock, class Ours, class Peer>
double compare(const char* name, double atMost, Ours ours, Peer peer, int rounds = 7) {
  auto time = [](auto& work) {
    const auto start = Clock::now();
    work();
    return std::chrono::duration<double, std::milli>(Clock::now() - start).count();
  };
  time(ours);
  time(peer);
  double best = 1e300, bestPeer = 1e300;
  for (int i = 0; i < rounds; ++i) {
    best = std::min(best, time(ours));
    bestPeer = std::min(bestPeer, time(peer));
  }
  const double ratio = best / bestPeer;
  std::printf("%-44s %10.3f ms  peer %10.3f ms  ratio %5.2f  at most %4.2f  %s\n", name, best,
              bestPeer, ratio, atMost, ratio <= atMost ? "ok" : "MISSED");
  std::fflush(stdout);
  return ratio;
}

}  // namespace bench
