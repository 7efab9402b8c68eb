#include "krWindow/Window.h"

#include <algorithm>
#include <chrono>
#include <map>
#include <string>
#include <vector>

namespace krWindow {
namespace {

enum : std::uint32_t {
  kMoved = 0x03,
  kResized = 0x05,
  kFocusGained = 0x07,
  kFocusLost = 0x08,
  kPaint = 0x0F,
  kKeyDown = 0x100,
  kKeyUp = 0x101,
  kMouseMoved = 0x200
};

std::int64_t packed(int x, int y) {
  return std::int64_t(std::uint32_t(y & 0xFFFF) << 16 | std::uint32_t(x & 0xFFFF));
}

std::mutex sFocusMutex;
Window* sFocused = nullptr;

}  // namespace

Window* Window::create(const char16_t*, int x, int y, int width, int height, unsigned long) {
  return new Window(x, y, std::max(width, 1), std::max(height, 1));
}

Window::Window(int x, int y, int width, int height)
    : m_x(x), m_y(y), m_width(width), m_height(height) {}

Window::~Window() {
  std::lock_guard lock(sFocusMutex);
  if (sFocused == this) sFocused = nullptr;
}

bool Window::next(Message& message) {
  std::unique_lock lock(m_mutex);
  m_posted.wait(lock, [&] { return !m_messages.empty(); });
  message = m_messages.front();
  m_messages.pop_front();
  follow(message);
  return true;
}

// Keeps up which keys and buttons are down.
void Window::follow(const Message& message) {
  if (message.message == kKeyDown || message.message == kKeyUp)
    m_down[message.wParam & 255] = message.message == kKeyDown;
  constexpr int kButtons[] = {0x01, 0x02, 0x04};  // left, right, middle
  if (message.message > kMouseMoved && message.message <= kMouseMoved + 9) {
    const int index = int(message.message - kMouseMoved - 1);
    m_down[kButtons[index / 3]] = index % 3 != 1;  // down, up, double
  }
}

void Window::post(std::uint32_t message, std::uint64_t wParam, std::int64_t lParam) {
  if (message == kFocusGained || message == kFocusLost) {
    std::lock_guard lock(sFocusMutex);
    if (message == kFocusGained)
      sFocused = this;
    else if (sFocused == this)
      sFocused = nullptr;
  }
  append(message, wParam, lParam);
}

void Window::append(std::uint32_t message, std::uint64_t wParam, std::int64_t lParam) {
  std::lock_guard lock(m_mutex);
  m_messages.push_back({this, message, wParam, lParam});
  m_posted.notify_one();
}

void Window::show(bool visible) {
  {
    std::lock_guard lock(m_mutex);
    if (m_visible == visible) return;
    m_visible = visible;
  }
  if (visible) redraw();
}

void Window::title(const char16_t*) {}

bool Window::place(int x, int y, int width, int height) {
  width = std::max(width, 1), height = std::max(height, 1);
  bool moved, resized;
  {
    std::lock_guard lock(m_mutex);
    moved = x != m_x || y != m_y;
    resized = width != m_width || height != m_height;
    m_x = x, m_y = y, m_width = width, m_height = height;
  }
  if (moved) post(kMoved, 0, packed(x, y));
  if (resized) post(kResized, 0, packed(width, height));
  return true;
}

bool Window::area(int& x, int& y, int& width, int& height) const {
  std::lock_guard lock(m_mutex);
  x = m_x, y = m_y, width = m_width, height = m_height;
  return true;
}

bool Window::focused() const {
  std::lock_guard lock(sFocusMutex);
  return sFocused == this;
}

// Both windows are told under the lock: so the other can't be deleted meanwhile, and of several
// threads that take the keyboard one after the other each gets its pair of messages.
void Window::takeFocus() {
  std::lock_guard lock(sFocusMutex);
  if (sFocused == this) return;
  if (sFocused) sFocused->append(kFocusLost, 0, 0);
  sFocused = this;
  append(kFocusGained, 0, 0);
}

bool Window::down(int virtualKey) const { return m_down[virtualKey & 255]; }

void Window::movePointer(int x, int y) { post(kMouseMoved, 0, packed(x, y)); }

void Window::redraw() {
  std::lock_guard lock(m_mutex);
  const auto isPaint = [](const Message& message) { return message.message == kPaint; };
  if (std::ranges::any_of(m_messages, isPaint)) return;
  m_messages.push_back({this, kPaint, 0, 0});
  m_posted.notify_one();
}

bool displayOf(void*, const char*&, unsigned long&) { return false; }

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
};
thread_local std::vector<Timer> sTimers;
std::atomic<std::uintptr_t> sLastTimer = 0;

auto nextTimer() { return std::ranges::min_element(sTimers, {}, &Timer::due); }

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
  const auto timer = nextTimer();
  const auto now = Clock::now();
  if (timer == sTimers.end() || timer->due > now) return false;
  timer->due = now + timer->period;
  const auto [id, function] = std::pair(timer->id, timer->function);
  function(id);  // may start and stop timers
  return true;
}

double untilTimer() {
  const auto timer = nextTimer();
  if (timer == sTimers.end()) return -1;
  return std::max(0.0, std::chrono::duration<double>(timer->due - Clock::now()).count());
}

}  // namespace krWindow
