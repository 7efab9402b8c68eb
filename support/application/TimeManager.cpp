/*
 * Gives the time from a clock or from counted steps, and derives each frame's length from the time
 * of the frame before.
 */
#include "support/application/TimeManager.h"

namespace krSupport {

double TimeManager::readClock() const {
  std::call_once(m_clockStarted, [this] { m_clock.start(); });
  return m_clock.check() + m_adjustment;
}

void TimeManager::setTimeMode(TimeMode mode) {
  m_mode = mode;
  // Needs the mode set already, as start does nothing in any other.
  if (mode == kFixedStep) start(0, 0);
  if (mode == kRealTime) {
    m_frameTime = readClock();
    m_frameStep = 0;
  }
}

double TimeManager::getCurrentTime() const {
  return m_mode == kFixedStep ? m_steps.now() : readClock();
}

void TimeManager::setFrameTime(double time) {
  if (m_mode == kFixedStep) {
    ++m_steps.count;
    // Computed from the count, so rounding doesn't add up: from 10, three steps of 0.5 give 10 + 3
    // * 0.5 = 11.5.
    time = m_steps.now();
  } else if (m_mode != kRealTime) {
    return;
  }
  m_frameStep = time - m_frameTime;
  m_frameTime = time;
}

void TimeManager::start(double startTime, double step) {
  if (m_mode != kFixedStep) return;
  m_steps = {startTime, step, 0};
  m_frameTime = startTime;
  m_frameStep = 0;
}

void TimeManager::setAdjustment(double seconds) const {
  if (m_mode == kRealTime) m_adjustment = seconds;
}

double TimeManager::getAdjustment() const { return m_mode == kRealTime ? m_adjustment : 0; }

}  // namespace krSupport
