#include "qvr/raytracing/Refinement.h"

#include <algorithm>
#include <cmath>

namespace krQVR {

std::optional<int> Refinement::targetLevel() const {
  if (method == kByLevels && levels >= 1) return levels;
  if ((method == kByMinutes && minutes >= 1) || method == kUnlimited) return -1;
  return std::nullopt;
}

bool Refinement::isBelowLimit(float level) const {
  if (method == kByLevels) return int(level) < levels;
  return method != kByMinutes || seconds() / 60 < minutes;
}

float Refinement::progress(float level) const {
  const auto passes = [](double l) { return std::exp2(l / 2) - 1; };
  if (method == kByLevels && levels >= 1)
    return level >= float(levels) ? 1 : float(passes(level) / passes(levels));
  if (method == kByMinutes && minutes >= 1)
    return float(std::min(seconds() / (60.0 * minutes), 1.0));
  return -1;
}

void Refinement::noteLevel(float level) {
  constexpr float kJustBegun = 0.1f;
  if (level < kJustBegun || level < m_lastLevel) {
    m_time = {};
    stopClock();
  }
  m_lastLevel = level;
}

void Refinement::runClock(std::chrono::seconds now) {
  m_time += now - m_lastSample.value_or(now);
  m_lastSample = now;
}

}  // namespace krQVR
