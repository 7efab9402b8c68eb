#pragma once

#include "krOS/AppOutput.h"
#include "krOS/StopWatch.h"

namespace krTess {

// Prints how long the phases of a computation take. It costs nothing while the application output
// is closed or below the level.
class PhaseTimer {
 public:
  explicit PhaseTimer(int level) : m_prints(output().isOpen() && output().getLevel() >= level) {
    if (m_prints) m_watch.start();
  }

  // Ends a phase and begins the next. The format's last "%s" takes the time.
  template <class... Arguments>
  void report(const char* format, const Arguments&... arguments) {
    if (!m_prints) return;
    output()(format, arguments..., output().elapsed(m_watch.clear()));
    m_watch.start();
  }

 private:
  static const krOS::AppOutput& output() { return krOS::AppOutput::getInstance(); }

  const bool m_prints;
  krOS::StopWatch m_watch;
};

}  // namespace krTess
