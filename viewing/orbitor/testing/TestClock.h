#pragma once

#include <algorithm>
#include <map>

#include "viewing/orbitor/timing/Clock.h"

namespace Orbitor {

// For tests: the time of all navigation code while it lives. It stands still until it is advanced.
// Declare it before everything that holds a timer.
class TestClock : public Clock {
 public:
  TestClock() { Install(this); }
  ~TestClock() override { Install(nullptr); }

  // Lets time pass; every timer that is due by then expires once.
  void Advance(double seconds) {
    m_now += seconds;
    for (auto timer = m_timers.begin(); timer != m_timers.end();) {
      const TimerId id = timer->first;
      if (Entry& entry = timer->second; entry.due <= m_now) {
        entry.due = m_now + entry.period;
        entry.expired(id);
      }
      timer = m_timers.upper_bound(id);
    }
  }
  int RunningTimers() const { return static_cast<int>(m_timers.size()); }

  double Now() override { return m_now; }
  TimerId StartTimer(unsigned milliseconds, void (*expired)(TimerId)) override {
    const double period = std::max(milliseconds, 1u) / 1000.0;
    m_timers[++m_lastId] = {period, m_now + period, expired};
    return m_lastId;
  }
  void StopTimer(TimerId id) override { m_timers.erase(id); }

 private:
  struct Entry {
    double period, due;
    void (*expired)(TimerId);
  };
  double m_now = 1;
  TimerId m_lastId = 0;
  std::map<TimerId, Entry> m_timers;
};

}  // namespace Orbitor
