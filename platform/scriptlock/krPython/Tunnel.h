#pragma once

#include "krString/IString.h"

namespace krPython {

// A handle on the one lock of the process under which callbacks may run the host's scripts. Its
// holder may take it again, through any tunnel, and gives it back on the same thread.
class Tunnel {
 public:
  // Holds the lock for a scope; without a tunnel it does nothing. The tunnel may end first, as it
  // does when a callback deletes its own listener.
  class Lock {
   public:
    explicit Lock(const Tunnel* tunnel);
    explicit Lock(const Tunnel& tunnel) : Lock(&tunnel) {}
    ~Lock();
    Lock(const Lock&) = delete;
    Lock& operator=(const Lock&) = delete;

   private:
    const bool m_locked;
  };

  // The interpreter is the host's, so its folder is of no concern to the lock.
  explicit Tunnel(const krString::IString& /*pythonHome*/) {}
  virtual ~Tunnel() = default;

  void lock();
  void unlock();
};

}  // namespace krPython
