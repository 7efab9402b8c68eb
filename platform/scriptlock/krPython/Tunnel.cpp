/*
 * Puts every Tunnel on one recursive mutex at file scope, so the objects themselves hold no state.
 */
#include "krPython/Tunnel.h"

#include <mutex>

namespace krPython {
namespace {

std::recursive_mutex sInterpreter;

}  // namespace

void Tunnel::lock() { sInterpreter.lock(); }
void Tunnel::unlock() { sInterpreter.unlock(); }

Tunnel::Lock::Lock(const Tunnel* tunnel) : m_locked(tunnel != nullptr) {
  if (m_locked) sInterpreter.lock();
}

// Touches no tunnel, which may be gone by now.
Tunnel::Lock::~Lock() {
  if (m_locked) sInterpreter.unlock();
}

}  // namespace krPython
