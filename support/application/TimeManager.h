#pragma once

#include <mutex>

#include "krOS/StopWatch.h"
#include "support/objects/Singleton.h"

namespace krSupport {

// The application's time in seconds, and that of the current frame. It follows a clock that starts
// at its first reading, or, while a movie is recorded, goes on by one fixed step for each frame:
// the host then calls setFrameTime before each. Any number of threads may ask for the current time,
// but not while mode or steps are set.
class TimeManager : public Singleton<TimeManager> {
 public:
  enum TimeMode : int { kRealTime, kFixedStep };

  TimeMode getTimeMode() const { return m_mode; }
  void setTimeMode(TimeMode mode);  // fixed steps begin at 0 and stand still until `start`

  double getCurrentTime() const;
  double getFrameTime() const { return m_frameTime; }
  double getFrameStep() const { return m_frameStep; }  // since the frame before
  void setFrameTime(double time);  // with fixed steps the next step counts, not the argument

  void start(double startTime, double step);  // only with fixed steps
  // What is added to the clock; only in real time.
  void setAdjustment(double seconds) const;
  double getAdjustment() const;

 private:
  friend Singleton;

  struct FixedStepTimer {
    double startTime = 0, step = 0;
    int count = 0;

    double now() const { return startTime + count * step; }
  };

  TimeManager() = default;
  ~TimeManager() = default;

  double readClock() const;

  TimeMode m_mode = kRealTime;
  double m_frameTime = 0;
  double m_frameStep = 0;
  FixedStepTimer m_steps;
  mutable std::once_flag m_clockStarted;
  mutable krOS::StopWatch m_clock;
  mutable double m_adjustment = 0;
};

}  // namespace krSupport
