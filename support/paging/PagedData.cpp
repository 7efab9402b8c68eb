#include "support/paging/PagedData.h"

namespace krSupport {

bool PagedData::addGuard(Guard* guard) {
  const std::lock_guard lock(m_stateMutex);
  return GuardedObject::addGuard(guard);
}

bool PagedData::removeGuard(Guard* guard) {
  const std::lock_guard lock(m_stateMutex);
  return GuardedObject::removeGuard(guard);
}

bool PagedData::hasGuard(Guard* guard) {
  const std::lock_guard lock(m_stateMutex);
  return GuardedObject::hasGuard(guard);
}

int PagedData::getGuardCount() const {
  const std::lock_guard lock(m_stateMutex);
  return GuardedObject::getGuardCount();
}

Guard* PagedData::getGuard(int index) {
  const std::lock_guard lock(m_stateMutex);
  return GuardedObject::getGuard(index);
}

}  // namespace krSupport
