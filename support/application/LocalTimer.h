#pragma once

#include "kr/vector.h"

namespace krSupport {

// The profiling timer that hosts leave in their code. It is always off and costs nothing.
class LocalTimer {
 public:
  explicit LocalTimer(bool /*enabled*/, const char* /*name*/ = nullptr) {}

  void enable(bool) {}
  bool isEnabled() const { return false; }
  void zero() {}
  double tick(const char*, const char* = nullptr) { return 0; }
  const char* name() const { return ""; }

  static void getTimerList(kr::vector<LocalTimer*>&) {}
  static LocalTimer* getTimerByName(const char*) { return nullptr; }
};

}  // namespace krSupport
