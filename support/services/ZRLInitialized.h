#pragma once

#include <mutex>

#include "krString/IString.h"

// Whether the ZRLFacade has been initialised: one flag for all modules and threads of the process.
void ZRLSetInitialized(bool initialized);
bool ZRLIsInitialized();

// Holds the process's mutex of that name for a scope. Its holder may take it again.
class ZRLNamedLock {
 public:
  explicit ZRLNamedLock(const krString::IString& name);  // empty: "ZP4_GLOBAL_FILE_LOCK"

 private:
  const std::lock_guard<std::recursive_mutex> m_lock;
};
