#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <deque>
#include <mutex>

#include "krWindow/Messages.h"

// Windows, their messages, and the timers of a thread. A window lies on the X11 display that
// DISPLAY names. Without one it keeps what it is told, and posts what a window system would say.
namespace krWindow {

// The thread that creates a window takes its messages and deletes it; all else may be called from
// any thread.
class Window {
 public:
  static constexpr int kLargestSide = 16384;  // no device draws more

  // A hidden window, or null with the reason in errno. Its area is the client area, y down, and at
  // least 1 x 1. With a `parent`, an X11 window of the host, it covers that one instead.
  static Window* create(const char16_t* title, int x, int y, int width, int height,
                        unsigned long parent);
  virtual ~Window() = default;
  Window(const Window&) = delete;
  void operator=(const Window&) = delete;

  // Waits for the next message; posted ones come first. When the display goes away there is one
  // kDestroyed, and false from then on.
  bool next(Message& message);
  virtual void post(std::uint32_t message, std::uint64_t wParam, std::int64_t lParam);

  virtual void show(bool visible) = 0;
  virtual void title(const char16_t* text) = 0;
  // Placing it where it is does nothing, so a host may answer a size message by placing it. Any
  // other place of a window with a parent counts from the parent's corner. False when too large.
  bool place(int x, int y, int width, int height);
  // On the screen. False, and nothing is written, once the window is gone.
  virtual bool area(int& x, int& y, int& width, int& height) const = 0;
  int refreshRate() const { return 60; }

  // Whether this window has the keyboard, or any window of the same top-level window.
  virtual bool focused() const = 0;
  virtual bool familyFocused() const = 0;
  virtual void takeFocus() = 0;

  // A key or mouse button, as of the message taken last.
  bool down(int virtualKey) const { return m_down[virtualKey & 255]; }
  // In the client area. Moves of the pointer that are still on their way are dropped.
  virtual void movePointer(int x, int y) = 0;
  // The next leaving of the pointer is to give a message.
  void trackLeave() { m_tracksLeave = true; }
  // Posts a paint message unless one waits.
  void redraw();

 protected:
  Window() = default;

  void append(std::uint32_t message, std::uint64_t wParam = 0, std::int64_t lParam = 0);
  // Waits until something has happened that may have given a message. False if nothing ever will.
  virtual bool wait() = 0;
  virtual void wake() const = 0;  // ends that wait, or the next
  virtual void resize(int width, int height) = 0;
  virtual void moveAndResize(int x, int y, int width, int height) = 0;

  std::array<std::atomic<bool>, 256> m_down{};
  std::atomic<bool> m_tracksLeave = false;

 private:
  bool takeWaiting(Message& message);
  void follow(const Message& message);

  std::mutex m_messagesMutex;
  std::deque<Message> m_messages;
};

// For whoever draws into a window: the name of its display, which lives as long as the window, and
// its id there. False for null and for a window without display.
bool displayOf(void* window, const char*& display, unsigned long& id);

// With false, the windows made from now on lie on no display even if there is one.
void useDisplay(bool use);

// A message number of its own for each name, 0xC000 and up.
std::uint32_t messageNumber(const char16_t* name);

// Repeating timers of the calling thread, at least 10 ms apart. `startTimer` gives 0 when it fails.
std::uintptr_t startTimer(unsigned milliseconds, void (*function)(std::uintptr_t id));
bool stopTimer(std::uintptr_t id);
// Runs each timer that is due once and answers whether there was one. So the thread has time for
// other work however slow they are. A timer's function may call it, too: it runs the others.
bool runTimer();
// Seconds until the next one is due, negative without timers.
double untilTimer();

}  // namespace krWindow
