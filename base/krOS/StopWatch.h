#pragma once

#include <chrono>

namespace krOS {

// Adds up the seconds between start() and stop(). Every operation but clear() returns them as they
// are afterwards.
class StopWatch {
 public:
  double start() {  // forgets the interval that is running, if one is
    m_running = true;
    m_start = Clock::now();
    return m_seconds;
  }
  double stop() {
    m_seconds = check();
    m_running = false;
    return m_seconds;
  }
  double check() const {
    if (!m_running) return m_seconds;
    return m_seconds + std::chrono::duration<double>(Clock::now() - m_start).count();
  }
  double clear() {  // stops; returns the seconds until now
    const double seconds = stop();
    m_seconds = 0;
    return seconds;
  }

 private:
  using Clock = std::chrono::steady_clock;

  double m_seconds = 0;
  bool m_running = false;
  Clock::time_point m_start;
};

}  // namespace krOS
