#pragma once

#include "krThread/Mutex.h"

namespace krThread {

// Base of objects with one mutex, which its holder may lock again. A copy gets its own.
class Synchronizable {
 public:
  Synchronizable() = default;
  Synchronizable(const Synchronizable&) {}
  Synchronizable& operator=(const Synchronizable&) { return *this; }
  virtual ~Synchronizable() = default;

 protected:
  Mutex& getMutex() const { return m_mutex; }

 private:
  mutable Mutex m_mutex{true};
};

}  // namespace krThread
