/*
 * Plays several animated values in turn, moving on only when it is read.
 */
#include "viewing/orbitor/timing/ChangingInTimeValueChain.h"

namespace Orbitor {

void ChangingInTimeValueChain::Add(ChangingInTimeValue segment) {
  Stop();
  if (m_count == 0)
    m_first = segment;
  else
    m_others.push_back(segment);
  ++m_count;
}

void ChangingInTimeValueChain::Clear() {
  Stop();
  m_others.clear();
  m_count = 0;
}

void ChangingInTimeValueChain::Start() {
  if (m_count == 0) return;
  Stop();
  // The first read starts the segment again, so time before it doesn't count.
  m_startPending = true;
  m_first.Start();
}

void ChangingInTimeValueChain::Stop() {
  for (int i = 0; i < m_count; ++i) Segment(i).Stop();
  m_running = m_startPending = false;
  m_current = 0;
}

void ChangingInTimeValueChain::SetValue(double constant) {
  if (m_count == 0) return Add(constant);
  Stop();
  for (int i = 0; i < m_count; ++i) Segment(i).SetValue(constant);
}

double ChangingInTimeValueChain::GetValue() {
  if (m_count == 0) return 0;
  if (m_startPending) {
    m_startPending = false;
    Segment(m_current).Start();
  } else if (!Segment(m_current).IsChangingInTime() && m_current + 1 < m_count) {
    // The read that ends a segment returns its final value; the next read starts the following
    // one.
    Segment(++m_current).Start();
  }
  // Noted before GetValue, which may end the segment, so IsChangingInTime stays true in the gap
  // between two segments.
  m_running = Segment(m_current).IsChangingInTime();
  return Segment(m_current).GetValue();
}

bool ChangingInTimeValueChain::IsChangingInTime() {
  if (m_count == 0) return false;
  if (Segment(m_current).IsChangingInTime()) return m_running = true;
  return m_running && m_current + 1 < m_count;
}

}  // namespace Orbitor
