#pragma once

#include <chrono>
#include <optional>

namespace krQVR {

// How far a ray-traced picture is to be refined, and how long it has been. A render level of L
// stands for 2^(L/2) - 1 passes.
class Refinement {
 public:
  enum Method { kByLevels, kByMinutes, kUnlimited };  // any other number is unlimited too
  int method = -1, levels = -1, minutes = -1;

  // The level at which the ray tracer is to stop, -1 for none; nothing while the limit is no use.
  std::optional<int> targetLevel() const;
  bool isBelowLimit(float level) const;
  float progress(float level) const;  // 0 to 1, or -1 without a limit

  int seconds() const { return int(m_time.count()); }
  // The time starts anew when the level shows that the picture has.
  void noteLevel(float level);
  // Counts the time since the last call. The first call after `stopClock` counts nothing.
  void runClock(std::chrono::seconds now);
  void stopClock() { m_lastSample.reset(); }

 private:
  std::chrono::seconds m_time{0};
  std::optional<std::chrono::seconds> m_lastSample;
  float m_lastLevel = 0;
};

}  // namespace krQVR
