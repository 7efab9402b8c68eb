#include "krWindow/ScreenlessWindow.h"

namespace krWindow {
namespace {

std::mutex sFocusMutex;
ScreenlessWindow* sFocused = nullptr;

}  // namespace

ScreenlessWindow::ScreenlessWindow(int x, int y, int width, int height)
    : m_x(x), m_y(y), m_width(width), m_height(height) {}

ScreenlessWindow::~ScreenlessWindow() {
  std::lock_guard lock(sFocusMutex);
  if (sFocused == this) sFocused = nullptr;
}

void ScreenlessWindow::post(std::uint32_t message, std::uint64_t wParam, std::int64_t lParam) {
  if (message == kFocusGained || message == kFocusLost) {
    std::lock_guard lock(sFocusMutex);
    if (message == kFocusGained)
      sFocused = this;
    else if (sFocused == this)
      sFocused = nullptr;
  }
  append(message, wParam, lParam);
}

bool ScreenlessWindow::wait() {
  std::unique_lock lock(m_mutex);
  m_wakeUp.wait(lock, [&] { return m_woken; });
  m_woken = false;
  return true;
}

void ScreenlessWindow::wake() const {
  std::lock_guard lock(m_mutex);
  m_woken = true;
  m_wakeUp.notify_one();
}

void ScreenlessWindow::show(bool visible) {
  if (!m_visible.exchange(visible) && visible) redraw();
}

void ScreenlessWindow::resize(int width, int height) {
  {
    std::lock_guard lock(m_mutex);
    if (width == m_width && height == m_height) return;
    m_width = width, m_height = height;
  }
  append(kResized, 0, packed(width, height));
}

void ScreenlessWindow::moveAndResize(int x, int y, int width, int height) {
  {
    std::lock_guard lock(m_mutex);
    m_x = x, m_y = y;
  }
  append(kMoved, 0, packed(x, y));
  resize(width, height);
}

bool ScreenlessWindow::area(int& x, int& y, int& width, int& height) const {
  std::lock_guard lock(m_mutex);
  x = m_x, y = m_y, width = m_width, height = m_height;
  return true;
}

bool ScreenlessWindow::focused() const {
  std::lock_guard lock(sFocusMutex);
  return sFocused == this;
}

// Both windows are told under the lock: so the other can't be deleted meanwhile, and of several
// threads that take the keyboard one after the other each gets its pair of messages.
void ScreenlessWindow::takeFocus() {
  std::lock_guard lock(sFocusMutex);
  if (sFocused == this) return;
  if (sFocused) sFocused->append(kFocusLost);
  sFocused = this;
  append(kFocusGained);
}

void ScreenlessWindow::movePointer(int x, int y) { append(kMouseMoved, 0, packed(x, y)); }

}  // namespace krWindow
