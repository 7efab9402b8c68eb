/*
 * Computes an animated number on demand: Start resets the elapsed time, and each GetValue adds the
 * time since the last lap and interpolates until the duration is exceeded.
 */
#include "viewing/orbitor/timing/ChangingInTimeValue.h"

#include "viewing/orbitor/values/Math.h"

namespace Orbitor {

ChangingInTimeValue::ChangingInTimeValue(double initial, double final, double seconds,
                                         InterpolationMethod method)
    : m_finalValue(final),
      m_initialValue(initial),
      m_totalTime(seconds),
      m_interpolationMethod(method) {}

void ChangingInTimeValue::Start() {
  m_elapsedTime = 0;
  m_changingInTime = true;
  m_timer.Start();
}

void ChangingInTimeValue::Start(double initial, double final, double seconds,
                                InterpolationMethod method) {
  SetValue(initial, final, seconds, method);
  Start();
}

// The final value stays, so it is what the next read returns.
void ChangingInTimeValue::Stop() {
  m_elapsedTime = 0;
  m_changingInTime = false;
}

void ChangingInTimeValue::SetValue(double constant) {
  Stop();
  m_finalValue = constant;
}

void ChangingInTimeValue::SetValue(double initial, double final, double seconds,
                                   InterpolationMethod method) {
  *this = ChangingInTimeValue(initial, final, seconds, method);
}

// From 10 to 20 in 2 seconds, linear, a read after 0.5 seconds has the fraction 0.25 and gives
// 12.5. The read that finds the time exceeded stops the animation and returns exactly the final
// value.
double ChangingInTimeValue::GetValue() {
  if (!m_changingInTime) return m_finalValue;
  m_elapsedTime += m_timer.Lap();
  if (m_elapsedTime > m_totalTime) {
    Stop();
    return m_finalValue;
  }
  const double fraction = m_interpolationMethod == Ease
                              ? Math::EaseClamp(m_elapsedTime, 0, m_totalTime)
                              : Math::LinearClamp(m_elapsedTime, 0, m_totalTime);
  return (m_finalValue - m_initialValue) * fraction + m_initialValue;
}

}  // namespace Orbitor
