#pragma once

#include <cerrno>
#include <csignal>
#include <ctime>

namespace krOS {

// While it lives, writing to what nobody reads any more is only an error for this thread. The
// signal that comes with it would end the program.
class BrokenPipeIgnored {
 public:
  BrokenPipeIgnored() {
    sigemptyset(&m_signal);
    sigaddset(&m_signal, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &m_signal, &m_before);
  }
  ~BrokenPipeIgnored() {
    if (sigismember(&m_before, SIGPIPE)) return;
    const int reason = errno;  // of what failed meanwhile
    const timespec now = {};
    sigtimedwait(&m_signal, nullptr, &now);
    pthread_sigmask(SIG_SETMASK, &m_before, nullptr);
    errno = reason;
  }
  BrokenPipeIgnored(const BrokenPipeIgnored&) = delete;

 private:
  sigset_t m_signal, m_before;
};

}  // namespace krOS
