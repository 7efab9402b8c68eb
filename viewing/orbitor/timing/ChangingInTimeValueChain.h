#pragma once

#include <vector>

#include "viewing/orbitor/timing/ChangingInTimeValue.h"

namespace Orbitor {

// Animations played one after another. Each one's clock starts with the read that reaches it.
// A chain of at most one segment is copied without allocating.
class ChangingInTimeValueChain : public AnimatedArithmetic<ChangingInTimeValueChain> {
 public:
  ChangingInTimeValueChain() = default;
  ChangingInTimeValueChain(double constant) { SetValue(constant); }

  // Stops the chain.
  void Add(ChangingInTimeValue segment);
  void Clear();
  int GetCount() const { return m_count; }

  void Start();
  // Every segment jumps to its end. Reading a stopped chain plays it from its second segment.
  void Stop();
  // Every segment now ends at `constant`; an empty chain gets one.
  void SetValue(double constant);
  ChangingInTimeValueChain& operator=(double constant) {
    SetValue(constant);
    return *this;
  }

  // 0 for an empty chain.
  double GetValue();
  operator double() { return GetValue(); }
  bool IsChangingInTime();

  void ForEachEnd(auto function) {
    for (int i = 0; i < m_count; ++i) Segment(i).ForEachEnd(function);
  }

 private:
  ChangingInTimeValue& Segment(int index) { return index == 0 ? m_first : m_others[index - 1]; }

  bool m_running = false;
  bool m_startPending = false;  // started, but not yet read
  int m_current = 0, m_count = 0;
  ChangingInTimeValue m_first;
  std::vector<ChangingInTimeValue> m_others;
};

}  // namespace Orbitor
