#pragma once

#include "viewing/orbitor/timing/Clock.h"

namespace Orbitor {

// A stopwatch; all in seconds.
class Timer {
 public:
  double accumulated = 0;  // the sum of all intervals
  double interval = 0;     // the last one
  double startTime = 0;    // 0: never started
  double endTime = 0;

  void Reset() { *this = Timer(); }
  void Start() { startTime = GetTime(); }
  // Measures from the last start, which stays; without one the interval is 0.
  void End() {
    endTime = startTime != 0 ? GetTime() : 0;
    interval = endTime - startTime;
    accumulated += interval;
  }
  // Ends one interval and starts the next at the same instant, so that no time is lost.
  double Lap() {
    End();
    startTime = endTime != 0 ? endTime : GetTime();
    return interval;
  }

  static double GetTime() { return Clock::Current().Now(); }
};

}  // namespace Orbitor
