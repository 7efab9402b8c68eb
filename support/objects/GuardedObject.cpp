/*
 * Keeps a list of distinct guard pointers in the order of adding, searched linearly.
 */
#include "support/objects/GuardedObject.h"

#include <algorithm>

namespace krSupport {

bool GuardedObject::addGuard(Guard* guard) {
  // The qualified call bypasses overrides, so an override that holds a lock can call this function
  // without entering its own hasGuard.
  if (GuardedObject::hasGuard(guard)) return false;
  m_guards.append(guard);
  return true;
}

bool GuardedObject::removeGuard(Guard* guard) {
  const auto place = std::ranges::find(m_guards, guard);
  if (place == m_guards.end()) return false;
  m_guards.erase(place);
  return true;
}

bool GuardedObject::hasGuard(Guard* guard) {
  return std::ranges::find(m_guards, guard) != m_guards.end();
}

int GuardedObject::getGuardCount() const { return m_guards.size(); }

Guard* GuardedObject::getGuard(int index) {
  return index >= 0 && index < m_guards.size() ? m_guards[index] : nullptr;
}

}  // namespace krSupport
