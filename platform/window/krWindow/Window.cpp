#include "krWindow/Window.h"

#include <algorithm>
#include <chrono>
#include <map>
#include <string>
#include <vector>

#include "krWindow/ScreenlessWindow.h"
#include "krWindow/X11Window.h"

namespace krWindow {
namespace {

std::atomic<bool> sUseDisplay = true;

}  // namespace

Window* Window::create(const char16_t* title, int x, int y, int width, int height,
                       unsigned long parent) {
  width = std::clamp(width, 1, kLargestSide);
  height = std::clamp(height, 1, kLargestSide);
  auto onDisplay = sUseDisplay ? X11Window::connect() : nullptr;
  if (!onDisplay) return new ScreenlessWindow(x, y, width, height);
  if (!onDisplay->open(x, y, width, height, parent)) return nullptr;
  onDisplay->title(title);
  return onDisplay.release();
}

bool Window::next(Message& message) {
  while (!takeWaiting(message))
    if (!wait()) return false;
  follow(message);
  return true;
}

bool Window::takeWaiting(Message& message) {
  std::lock_guard lock(m_messagesMutex);
  if (m_messages.empty()) return false;
  message = m_messages.front();
  m_messages.pop_front();
  return true;
}

// Keeps up which keys and buttons are down.
void Window::follow(const Message& message) {
  const std::uint32_t number = message.message;
  if (number == kKeyDown || number == kSystemKeyDown) m_down[message.wParam & 255] = true;
  if (number == kKeyUp || number == kSystemKeyUp) m_down[message.wParam & 255] = false;
  if (number >= kLeftDown && number <= kMiddleDouble) {
    constexpr int kButtons[] = {kLeftButton, kRightButton, kMiddleButton};
    const int index = int(number - kLeftDown);
    m_down[kButtons[index / 3]] = index % 3 != 1;  // down, up, double
  }
  if (number == kFocusLost)  // their release goes to another window
    for (auto& key : m_down) key = false;
}

void Window::post(std::uint32_t message, std::uint64_t wParam, std::int64_t lParam) {
  append(message, wParam, lParam);
}

// Wakes under the lock: the window's thread may delete the window as soon as it has the message.
void Window::append(std::uint32_t message, std::uint64_t wParam, std::int64_t lParam) {
  std::lock_guard lock(m_messagesMutex);
  m_messages.push_back({this, message, wParam, lParam});
  wake();
}

bool Window::place(int x, int y, int width, int height) {
  if (width > kLargestSide || height > kLargestSide) return false;
  width = std::max(width, 1), height = std::max(height, 1);
  int oldX, oldY, oldWidth, oldHeight;
  if (!area(oldX, oldY, oldWidth, oldHeight)) return false;
  if (x != oldX || y != oldY)
    moveAndResize(x, y, width, height);
  else if (width != oldWidth || height != oldHeight)
    resize(width, height);
  return true;
}

void Window::redraw() {
  std::lock_guard lock(m_messagesMutex);
  const auto isPaint = [](const Message& message) { return message.message == kPaint; };
  if (std::ranges::any_of(m_messages, isPaint)) return;
  m_messages.push_back({this, kPaint, 0, 0});
  wake();
}

bool displayOf(void* window, const char*& display, unsigned long& id) {
  const auto* onDisplay = dynamic_cast<const X11Window*>(static_cast<Window*>(window));
  if (!onDisplay) return false;
  display = onDisplay->displayName();
  id = onDisplay->id();
  return true;
}

void useDisplay(bool use) { sUseDisplay = use; }

std::uint32_t messageNumber(const char16_t* name) {
  static std::mutex sMutex;
  static auto& sNumbers = *new std::map<std::u16string, std::uint32_t>;
  std::lock_guard lock(sMutex);
  return sNumbers.emplace(name, 0xC000 + std::uint32_t(sNumbers.size())).first->second;
}

namespace {

using Clock = std::chrono::steady_clock;

struct Timer {
  std::uintptr_t id;
  Clock::duration period;
  void (*function)(std::uintptr_t);
  Clock::time_point due;
  bool runs = false;
};
thread_local std::vector<Timer> sTimers;
std::atomic<std::uintptr_t> sLastTimer = 0;

auto nextTimer() { return std::ranges::min_element(sTimers, {}, &Timer::due); }

void call(Timer& timer) {
  struct Return {
    ~Return() {
      for (Timer& one : sTimers)
        if (one.id == id) one.runs = false;
    }
    std::uintptr_t id;
  } const atReturn{timer.id};
  timer.runs = true;
  timer.function(timer.id);  // may start and stop timers
}

}  // namespace

std::uintptr_t startTimer(unsigned milliseconds, void (*function)(std::uintptr_t)) {
  if (!function) return 0;
  const auto period = std::chrono::milliseconds(std::max(milliseconds, 10u));
  sTimers.push_back({++sLastTimer, period, function, Clock::now() + period});
  return sTimers.back().id;
}

bool stopTimer(std::uintptr_t id) {
  return std::erase_if(sTimers, [&](const Timer& timer) { return timer.id == id; }) > 0;
}

bool runTimer() {
  const auto start = Clock::now();
  bool any = false;
  for (auto timer = nextTimer(); timer != sTimers.end() && timer->due <= start;
       timer = nextTimer()) {
    timer->due = Clock::now() + timer->period;
    // One that steps a viewer, or has a dialog open, would call itself without end. It still wakes
    // that viewer.
    if (timer->runs) continue;
    call(*timer);
    any = true;
  }
  return any;
}

double untilTimer() {
  const auto timer = nextTimer();
  if (timer == sTimers.end()) return -1;
  return std::max(0.0, std::chrono::duration<double>(timer->due - Clock::now()).count());
}

}  // namespace krWindow
