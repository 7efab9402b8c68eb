#pragma once

#include <atomic>

#include "krOS/AppOutput.h"

namespace krOS {

// A switch for debugging messages, off at first. They appear on output channel 0 as they are.
class DebugChannel {
 public:
  void enable(bool on) { m_on = on; }
  static void enableEveryChannel(bool on) { sAllOn = on; }
  bool enabled() const { return m_on || sAllOn; }

  template <class... Arguments>
  void print(const char* format, const Arguments&... arguments) const {
    if (!enabled()) return;
    krString::CString text;
    text.format(format, arguments...);
    AppOutput::getInstance().print(text, false);
  }

 private:
  std::atomic<bool> m_on = false;
  static std::atomic<bool> sAllOn;
};

}  // namespace krOS
