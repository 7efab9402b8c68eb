#pragma once

#include <array>

namespace krSupport {

// All that is kept of a crash: no memory and no registers, which might hold the user's work.
struct CrashInfo {
  int signal = 0;
  int depth = 0;
  std::array<void*, 64> callStack{};  // the innermost call first
};

// From now on the first of SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT (where unhandled exceptions
// end) and SIGINT has `report` called on a thread that waits for just that. When it returns, or
// after five seconds, the process ends by that signal, or after SIGINT with status 2. An overflow
// of the stack is caught only on threads that have called this.
void reportCrashesTo(void (*report)(const CrashInfo&));

}  // namespace krSupport
