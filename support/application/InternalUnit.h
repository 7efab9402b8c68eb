#pragma once

#include <atomic>

#include "support/objects/Singleton.h"

namespace krSupport {

// The unit of all lengths in a scene: centimetres, unless the host sets another at its start,
// before anybody has read it. Any thread may read it.
class InternalUnit : public Singleton<InternalUnit> {
 public:
  enum Units : int { kMillimetre, kCentimetre, kMetre, kInch, kFoot };

  void setUnit(Units unit);  // other numbers are ignored; it complains when it comes too late
  Units getUnit() const;
  double getUnitMultiplier() const;  // metres in one unit
  double cm(double centimetres) const { return centimetres * 0.01 / getUnitMultiplier(); }

 private:
  friend Singleton;

  InternalUnit() = default;
  ~InternalUnit() = default;

  Units m_unit = kCentimetre;
  bool m_wasSet = false;
  mutable std::atomic<bool> m_wasRead = false;
};

}  // namespace krSupport
