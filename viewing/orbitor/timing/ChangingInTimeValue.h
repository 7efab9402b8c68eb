#pragma once

#include "viewing/orbitor/timing/AnimatedArithmetic.h"
#include "viewing/orbitor/timing/Timer.h"

namespace Orbitor {

// A number that runs from an initial to a final value. It needs no tick: each read, comparisons
// included, advances it by the clock. A copy goes on with the same animation.
class ChangingInTimeValue : public AnimatedArithmetic<ChangingInTimeValue> {
 public:
  enum InterpolationMethod { Linear = 0, Ease = 1 };

  ChangingInTimeValue() = default;
  ChangingInTimeValue(double constant) : m_finalValue(constant) {}
  // Reads as `final` until it is started.
  ChangingInTimeValue(double initial, double final, double seconds, InterpolationMethod method);

  void Start();
  void Start(double initial, double final, double seconds, InterpolationMethod method);
  // Jumps to the final value.
  void Stop();

  // Both stop it.
  void SetValue(double constant);
  void SetValue(double initial, double final, double seconds, InterpolationMethod method);
  ChangingInTimeValue& operator=(double constant) {
    SetValue(constant);
    return *this;
  }

  double GetValue();
  operator double() { return GetValue(); }
  // Turns false only with the first read after the time has run out.
  bool IsChangingInTime() const { return m_changingInTime; }

  void ForEachEnd(auto function) {
    function(m_initialValue);
    function(m_finalValue);
  }

 private:
  double m_finalValue = 0, m_initialValue = 0;
  double m_totalTime = 0, m_elapsedTime = 0;
  bool m_changingInTime = false;
  Timer m_timer;
  InterpolationMethod m_interpolationMethod = Linear;
};

}  // namespace Orbitor
