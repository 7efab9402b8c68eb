/*
 * Keeps the flag that tells whether usage reporting is initialized, and hands out process-wide
 * locks by name.
 */
#include "support/services/ZRLInitialized.h"

#include <atomic>
#include <map>

using krString::IString;

namespace {

std::atomic<bool> sInitialized = false;

std::recursive_mutex& mutexNamed(const IString& name) {
  static std::mutex registryMutex;
  // Entries of a map never move, so the reference stays valid after `registryMutex` is released.
  // That mutex guards only the lookup.
  static auto& registry = *new std::map<IString, std::recursive_mutex>;  // outlives every lock
  const std::lock_guard lock(registryMutex);
  return registry[name.isEmpty() ? IString(u"ZP4_GLOBAL_FILE_LOCK") : name];
}

}  // namespace

void ZRLSetInitialized(bool initialized) { sInitialized = initialized; }
bool ZRLIsInitialized() { return sInitialized; }

ZRLNamedLock::ZRLNamedLock(const IString& name) : m_lock(mutexNamed(name)) {}
