/*
 * Keeps the scene's unit and its size in metres, remembering reads so that a late change is
 * reported.
 */
#include "support/application/InternalUnit.h"

#include <cstdio>

namespace krSupport {

void InternalUnit::setUnit(Units unit) {
  if (unit != m_unit && m_wasRead && !m_wasSet)
    std::fputs("*** ERROR: internal unit corrupted (61)\n", stderr);
  if (unit < kMillimetre || unit > kFoot) return;
  m_unit = unit;
  m_wasSet = true;
}

InternalUnit::Units InternalUnit::getUnit() const {
  m_wasRead.store(true, std::memory_order_relaxed);
  return m_unit;
}

double InternalUnit::getUnitMultiplier() const {
  // Indexed by Units, so the order must match; setUnit's range check keeps the index inside.
  constexpr double kMetres[] = {0.001, 0.01, 1, 0.0254, 0.3048};
  return kMetres[getUnit()];
}

}  // namespace krSupport
