#pragma once

#include "viewing/orbitor/timing/Clock.h"

namespace Orbitor {

// Calls OnTimer after a delay, once or again and again, on the thread that started it and only
// while that thread runs its timers (krWindow::runTimer). Once destroyed it is never called.
class IntervalTimer {
 public:
  IntervalTimer() = default;
  IntervalTimer(const IntervalTimer&) = delete;
  void operator=(const IntervalTimer&) = delete;
  virtual ~IntervalTimer() { Stop(); }

  // A one-shot timer has stopped by now and may be started again.
  virtual void OnTimer() = 0;

  // A running timer starts anew. False when the system has no timer to give.
  bool Start(double seconds, bool repeating);
  void Stop();
  bool IsRunning() const { return m_timerId != 0; }

 private:
  static void Expire(Clock::TimerId id);

  bool m_repeating = false;
  Clock::TimerId m_timerId = 0;
};

}  // namespace Orbitor
