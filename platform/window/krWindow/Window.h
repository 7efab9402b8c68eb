#pragma once

#include <array>
#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <mutex>

// Windows, their messages, and the timers of a thread. The window lies on no screen: it keeps what
// it is told, and posts what a window system would say to it.
namespace krWindow {

struct Message {
  void* window = nullptr;
  std::uint32_t message = 0;
  std::uint64_t wParam = 0;
  std::int64_t lParam = 0;
};

// The thread that creates a window takes its messages and deletes it; all else may be called from
// any thread.
class Window {
 public:
  // A hidden window; its area is the client area, y down, and at least 1 x 1.
  static Window* create(const char16_t* title, int x, int y, int width, int height,
                        unsigned long parent);
  ~Window();
  Window(const Window&) = delete;
  void operator=(const Window&) = delete;

  // Waits for the next message.
  bool next(Message& message);
  void post(std::uint32_t message, std::uint64_t wParam, std::int64_t lParam);

  void show(bool visible);
  void title(const char16_t* text);
  // Placing it where it is does nothing, so a host may answer a size message by placing it.
  bool place(int x, int y, int width, int height);
  bool area(int& x, int& y, int& width, int& height) const;
  int refreshRate() const { return 60; }

  // Of all windows of the process one has the keyboard, or none.
  bool focused() const;
  bool familyFocused() const { return focused(); }
  void takeFocus();

  // A key or mouse button, as of the message taken last.
  bool down(int virtualKey) const;
  void movePointer(int x, int y);
  // The next leaving of the pointer is to give a message.
  void trackLeave() {}
  // Posts a paint message unless one waits.
  void redraw();

 private:
  Window(int x, int y, int width, int height);
  void follow(const Message& message);
  void append(std::uint32_t message, std::uint64_t wParam, std::int64_t lParam);

  mutable std::mutex m_mutex;
  std::condition_variable m_posted;
  std::deque<Message> m_messages;
  int m_x, m_y, m_width, m_height;
  bool m_visible = false;
  std::array<std::atomic<bool>, 256> m_down{};
};

// The display that a window lies on, for whoever draws into it; false for a window without one.
bool displayOf(void* window, const char*& display, unsigned long& id);

// A message number of its own for each name, 0xC000 and up.
std::uint32_t messageNumber(const char16_t* name);

// Repeating timers of the calling thread, at least 10 ms apart. `startTimer` gives 0 when it fails.
std::uintptr_t startTimer(unsigned milliseconds, void (*function)(std::uintptr_t id));
bool stopTimer(std::uintptr_t id);
// Runs one timer that is due and answers whether there was one. It is due again a full period
// later, so that slow timers leave the thread time for other work.
bool runTimer();
// Seconds until the next one is due, negative without timers.
double untilTimer();

}  // namespace krWindow
