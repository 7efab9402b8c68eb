#pragma once

#include <cmath>

namespace krUtil {

// A time span. Every wait takes a zero interval as "no limit".
class Interval {
 public:
  Interval() = default;
  Interval(int seconds, int microseconds) : m_seconds(seconds), m_microseconds(microseconds) {}
  Interval(double seconds) {  // its absolute value; at most 2^31 - 1 seconds, 0 for NaN
    if (std::isnan(seconds)) return;
    seconds = std::fmin(std::fabs(seconds), 2147483647.0);
    m_seconds = static_cast<int>(seconds);
    m_microseconds = static_cast<int>((seconds - m_seconds) * 1e6);
    if (seconds > 0 && isZero()) m_microseconds = 1;  // a short wait must not become an endless one
  }

  bool isZero() const { return m_seconds == 0 && m_microseconds == 0; }
  double dseconds() const { return m_seconds + m_microseconds / 1e6; }
  int seconds() const { return m_seconds; }
  int microseconds() const { return m_microseconds; }

 private:
  int m_seconds = 0;
  int m_microseconds = 0;
};

}  // namespace krUtil
