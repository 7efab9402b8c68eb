/*
 * Maps the bare ids that clock timers report back to the objects waiting for them. Start gets a
 * timer from the current clock and registers its id; Expire receives just that id, looks up the
 * object and runs its OnTimer. Stop cancels the timer and removes the entry.
 */
#include "viewing/orbitor/timing/IntervalTimer.h"

#include <limits>
#include <map>
#include <mutex>
#include <utility>

#include "viewing/orbitor/values/Math.h"

namespace Orbitor {
namespace {

// The running timers of all viewers, each of which may have a thread of its own.
class Registry {
 public:
  static Registry& instance() {
    static Registry& registry = *new Registry;  // outlives static objects that stop their timers
    return registry;
  }
  void add(Clock::TimerId id, IntervalTimer* timer) {
    const std::lock_guard lock(m_mutex);
    m_timers[id] = timer;
  }
  void remove(Clock::TimerId id) {
    const std::lock_guard lock(m_mutex);
    m_timers.erase(id);
  }
  IntervalTimer* find(Clock::TimerId id) {
    const std::lock_guard lock(m_mutex);
    const auto found = m_timers.find(id);
    return found == m_timers.end() ? nullptr : found->second;
  }

 private:
  std::mutex m_mutex;
  std::map<Clock::TimerId, IntervalTimer*> m_timers;
};

}  // namespace

bool IntervalTimer::Start(double seconds, bool repeating) {
  Stop();
  m_repeating = repeating;
  // Clamped before the cast, since converting a negative or too large double to unsigned is
  // undefined: 0.25 s gives 250, -1 gives 0.
  const double milliseconds =
      Math::Min(Math::Max(seconds * 1000, 0), std::numeric_limits<int>::max());
  m_timerId = Clock::Current().StartTimer(static_cast<unsigned>(milliseconds), Expire);
  if (IsRunning()) Registry::instance().add(m_timerId, this);
  return IsRunning();
}

void IntervalTimer::Stop() {
  if (!IsRunning()) return;
  Clock::Current().StopTimer(m_timerId);
  Registry::instance().remove(std::exchange(m_timerId, 0));
}

void IntervalTimer::Expire(Clock::TimerId id) {
  IntervalTimer* timer = Registry::instance().find(id);
  if (!timer) return Clock::Current().StopTimer(id);  // another thread has stopped it
  // Stopped before the callback, so that a timer started anew inside OnTimer isn't stopped
  // afterwards.
  if (!timer->m_repeating) timer->Stop();
  timer->OnTimer();
}

}  // namespace Orbitor
