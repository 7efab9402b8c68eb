/*
 * Hands events from producing threads to one consumer. Producers append under the queue's mutex
 * and notify; the consumer waits, swaps out the whole list and dispatches it without holding that
 * lock. Messages first pass a process-wide list of bindings, whose last entry names the queue that
 * gets them. Where both locks are needed, the bindings' mutex is taken before the queue's.
 */
#include "krInput/Input.h"

#include <algorithm>
#include <chrono>
#include <vector>

namespace krInput {
namespace {

struct Bindings {
  std::mutex mutex;
  std::vector<MessageEvent*> oldestFirst;
};

// Never destroyed: a viewer may be ended by an exit handler.
Bindings& bindings() {
  static auto& sBindings = *new Bindings;
  return sBindings;
}

}  // namespace

void EventQueue::queueEvent(Event* event) {
  if (!event) return;
  std::lock_guard lock(m_mutex);
  m_events.append(event);
  if (m_client) m_client->userActivity(*this);
  m_changed.notify_all();
}

// The two lists change places, so that neither takes memory again.
double EventQueue::swap(EventList& events) {
  // Done before locking, so that producers don't wait while the caller's old list is emptied.
  events.clear();
  std::lock_guard lock(m_mutex);
  m_events.swap(events);
  return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

EventType EventQueue::getLastType() const {
  std::lock_guard lock(m_mutex);
  return m_events.isEmpty() ? kNoEvent : m_events.back()->type;
}

void EventQueue::wait(double seconds) {
  constexpr double kLongestWait = 1e9;  // more would overflow the clock's nanoseconds
  std::unique_lock lock(m_mutex);
  // The flag outlasts the notification, so a wake that comes before the wait still ends it, and a
  // spurious wakeup doesn't.
  const auto ready = [&] { return m_woken || !m_events.isEmpty(); };
  if (seconds == 0 || seconds > kLongestWait)
    m_changed.wait(lock, ready);
  else if (seconds > 0)
    m_changed.wait_for(lock, std::chrono::duration<double>(seconds), ready);
  // Cleared whatever ended the wait. A negative time doesn't block, but it uses up a pending wake
  // too.
  m_woken = false;
}

void EventQueue::wake() {
  std::lock_guard lock(m_mutex);
  m_woken = true;
  m_changed.notify_all();
}

void EventQueue::setClient(EventQueueClient* client) {
  std::lock_guard lock(m_mutex);
  m_client = client;
}

void EventDispatcher::dispatchAll(EventList& events, bool) {
  m_messageDispatched = false;
  for (const auto& event : events) {
    // Set before the call, so that the handler already sees it.
    if (event->type == kMessage) m_messageDispatched = true;
    dispatch(*event);
  }
}

KeyboardState* KeyboardState::instance() {
  static auto* sState = new KeyboardState;
  return sState;
}

MessageEvent::MessageEvent(EventQueue& queue) : m_queue(queue) {
  std::lock_guard lock(bindings().mutex);
  bindings().oldestFirst.push_back(this);
}

MessageEvent::~MessageEvent() {
  std::lock_guard lock(bindings().mutex);
  // Bindings may end in any order. When the newest goes, the one before it takes over.
  std::erase(bindings().oldestFirst, this);
}

void MessageEvent::send(const krString::IString& name, const krString::IString& arguments,
                        bool flag) {
  const kr::Reference<Event> event = new Event(kMessage, 0);
  event->name = name;
  event->arguments = arguments;
  event->flag = flag;
  // Held until the event is queued: the destructor needs this mutex, so the chosen binding can't
  // go away in between. The queue's client is called under it too and must not send messages or
  // make or end a binding, as the mutex isn't recursive.
  std::lock_guard lock(bindings().mutex);
  if (!bindings().oldestFirst.empty())
    bindings().oldestFirst.back()->m_queue.queueEvent(event.get());
}

void MessageEvent::send(const char* name, const char* arguments, bool flag) {
  send(krString::IString(name, krString::kUTF8), krString::IString(arguments, krString::kUTF8),
       flag);
}

}  // namespace krInput
