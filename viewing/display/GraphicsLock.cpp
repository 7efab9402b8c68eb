// A ticket lock.
#include "viewing/display/GraphicsLock.h"

#include <condition_variable>
#include <mutex>
#include <utility>

namespace krViewing {
namespace {

class Tickets {
 public:
  static Tickets& instance() {
    static Tickets& tickets = *new Tickets;  // a host's static viewer may end after all else
    return tickets;
  }

  void acquire() {
    std::unique_lock lock(m_mutex);
    const unsigned ticket = m_next++;
    m_changed.wait(lock, [&] { return m_served == ticket; });
  }

  void release() {
    const std::lock_guard lock(m_mutex);
    ++m_served;
    m_changed.notify_all();
  }

 private:
  std::mutex m_mutex;
  std::condition_variable m_changed;
  unsigned m_next = 0, m_served = 0;
};

thread_local int sDepth = 0;

}  // namespace

GraphicsLock::GraphicsLock() {
  if (sDepth++ == 0) Tickets::instance().acquire();
}

GraphicsLock::~GraphicsLock() {
  if (--sDepth == 0) Tickets::instance().release();
}

GraphicsLock::Pause::Pause() : m_depth(std::exchange(sDepth, 0)) {
  if (m_depth > 0) Tickets::instance().release();
}

GraphicsLock::Pause::~Pause() {
  if (m_depth > 0) Tickets::instance().acquire();
  sDepth = m_depth;
}

}  // namespace krViewing
