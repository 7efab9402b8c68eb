#pragma once

#include "viewing/render/Types.h"

namespace krViewing {

// A target from the device's cache, which gets it back at the end. It is as large as another, and
// has as many samples if that can be had. It reads as null when there is no memory for it.
class TempTarget {
 public:
  TempTarget() = default;
  TempTarget(const TempTarget&) = delete;
  TempTarget& operator=(const TempTarget&) = delete;
  ~TempTarget() {
    if (m_target) m_target->EndUse();
  }

  // Only once.
  ATarget* acquire(const ATarget& like, EFormat format, bool matchSamples = true) {
    if (matchSamples) m_target = take(like, format, like.MultiSampleType());
    if (!m_target) m_target = take(like, format, kMultiSampleNone);
    return m_target;
  }
  operator ATarget*() const { return m_target; }

 private:
  static ATarget* take(const ATarget& like, EFormat format, EMultiSampleType samples) {
    if (!like.Device()) return nullptr;
    const int quality = samples == kMultiSampleNone ? 0 : like.MultiSampleQuality();
    return like.Device()->Caches()->Targets()->AcquireTarget(
        like.Width(), like.Height(), format, samples, quality, 1, false, 0, false, false, false);
  }

  AutoPtr<ATarget> m_target;
};

}  // namespace krViewing
