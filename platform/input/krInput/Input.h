#pragma once

#include <condition_variable>
#include <mutex>

#include "kr/ReferenceCount.h"
#include "kr/vector.h"
#include "krString/IString.h"
#include "krUtil/BitField.h"
#include "krWindow/Window.h"

// Carries input from the threads that make it to the host: producers fill an EventQueue, the frame
// loop swaps it out and hands the list to the host's EventDispatcher.
namespace krInput {

using NativeEvent = krWindow::Message;

enum EventType {
  kNoEvent = 0,
  kPress = 1,
  kRelease = 2,
  kWheel = 3,
  kDoublePress = 4,
  kMotion = 5,
  kWindowConfig = 6,
  kTime = 7,
  kPointerWarp = 8,
  kShutdown = 9,
  kMessage = 10,
  kFocusGained = 11,
  kFocusLost = 12,
  kIdle = 13,
  kNotIdle = 14,
  kRedraw = 15,
  kActivity = 16,
  kPointerLeft = 17,
  kNative = 18
};

// Input codes that have a meaning of their own. viewing/window/KeyCodes.cpp has those of all keys.
enum Code : unsigned {
  kFirstKey = 2,
  kLeftButton = 98,
  kMiddleButton = 99,
  kRightButton = 100,
  kWheelForward = 101,
  kWheelBackward = 102,
  kShift = 211,
  kControl = 212,
  kAlt = 216,
  kFirstModifier = 211,
  kLastModifier = 218
};

// Nobody changes an event once it is queued.
class Event : public kr::ReferenceCount {
 public:
  using Button = unsigned;  // an input code

  Event(EventType type, Button button) : type(type), button(button) {}

  // Bit n stands for input code n. The buttons are all keys and mouse buttons that are down.
  void setButtonState(const krUtil::BitField256& buttons) { m_buttons = buttons; }
  const krUtil::BitField256& getButtonState() const { return m_buttons; }
  void setModifierState(const krUtil::BitField256& modifiers) { m_modifiers = modifiers; }
  const krUtil::BitField256& getModifierState() const { return m_modifiers; }
  void setNativeEvent(const NativeEvent& native) { m_native = native; }
  const NativeEvent& getNativeEvent() const { return m_native; }

  EventType type;
  Button button;
  double time = 0;  // seconds
  // The pointer's last place minus this one; the window is 1 wide and high, y up.
  float deltaX = 0, deltaY = 0;
  // From -1 at the left and bottom edge to 1.
  float positionX = 0, positionY = 0;

  // Of messages.
  krString::IString name, arguments;
  bool flag = false;

 private:
  krUtil::BitField256 m_buttons, m_modifiers;
  NativeEvent m_native;
};

using EventList = kr::vector<kr::Reference<Event>>;

class EventQueue;

class EventQueueClient {
 public:
  virtual ~EventQueueClient() = default;
  // Runs on the thread that queues an event, under the queue's lock: it must not call the queue.
  virtual void userActivity(EventQueue& queue) = 0;
};

// Any thread may call it.
class EventQueue {
 public:
  void queueEvent(Event* event);  // keeps a reference
  // Replaces what `events` holds by all that waits. Returns the seconds of a steady clock.
  double swap(EventList& events);
  EventType getLastType() const;  // of the newest that waits, or kNoEvent

  // Returns as soon as an event waits, after a `wake`, or when the time is over. 0 is no limit.
  void wait(double seconds);
  // Ends the wait that goes on, or else the next one.
  void wake();

  // When this returns, no call to the former client runs.
  void setClient(EventQueueClient* client);

 private:
  mutable std::mutex m_mutex;
  std::condition_variable m_changed;
  EventList m_events;
  EventQueueClient* m_client = nullptr;
  bool m_woken = false;
};

// Base of what makes events. The queue outlives it.
class EventGenerator {
 public:
  explicit EventGenerator(EventQueue& queue) : m_queue(queue) {}
  virtual ~EventGenerator() = default;

  void queueEvent(Event* event) { m_queue.queueEvent(event); }

 protected:
  EventQueue& m_queue;
};

// The host derives from it. It is called on the frame loop's thread.
class EventDispatcher {
 public:
  virtual ~EventDispatcher() = default;
  virtual void aboutToSleep(bool) {}
  virtual void dispatch(Event& event) = 0;

  void dispatchAll(EventList& events, bool);
  // Whether the last `dispatchAll` delivered a message.
  bool isMessageDispatched() const { return m_messageDispatched; }

 private:
  bool m_messageDispatched = false;
};

// What is held down, for the whole process; bit n stands for input code n.
struct KeyboardState {
  static KeyboardState* instance();

  krUtil::BitField256 modifiers, buttons;
  std::recursive_mutex mutex;  // guards both
};

// While it lives, `send` queues its messages to `queue`. Of several the newest counts; without one
// messages are dropped. Any thread may send.
class MessageEvent {
 public:
  explicit MessageEvent(EventQueue& queue);
  ~MessageEvent();
  MessageEvent(const MessageEvent&) = delete;
  void operator=(const MessageEvent&) = delete;

  static void send(const krString::IString& name, const krString::IString& arguments, bool flag);
  static void send(const krString::IString& text, bool flag) { send(text, {}, flag); }
  // In UTF-8.
  static void send(const char* name, const char* arguments, bool flag);
  static void send(const char* text, bool flag) { send(text, "", flag); }

 private:
  EventQueue& m_queue;
};

}  // namespace krInput
