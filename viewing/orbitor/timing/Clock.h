#pragma once

#include <cstdint>

namespace Orbitor {

// Where navigation takes its time from: the system's monotonic clock and the timers of the calling
// thread, unless a derived clock is installed, as tests do.
class Clock {
 public:
  using TimerId = std::uintptr_t;

  virtual ~Clock() = default;

  // Seconds, always above 0.
  virtual double Now();
  // A timer that repeats until it is stopped; 0 when there is none to be had.
  virtual TimerId StartTimer(unsigned milliseconds, void (*expired)(TimerId));
  virtual void StopTimer(TimerId id);

  static Clock& Current();
  // One for the process, borrowed; null brings back the system's. No timer may be running.
  static void Install(Clock* clock);
};

}  // namespace Orbitor
