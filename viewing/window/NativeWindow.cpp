/*
 * Keeps a window's title, place, size and parent, and passes them on once there is a system
 * window. getHandle makes that window from the kept values at the first call, and again after
 * destroy. The calls that touch the window hold one lock throughout, so another thread finds
 * either a complete window or none.
 */
#include "viewing/window/NativeWindow.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>

#include "krWindow/Window.h"

namespace krViewing {

NativeWindow::NativeWindow(const krString::IString& title) : m_title(title) {}

NativeWindow::~NativeWindow() = default;

krWindow::Window* NativeWindow::getHandle() {
  std::lock_guard lock(m_mutex);
  if (m_window) return m_window.get();
  m_window.reset(
      krWindow::Window::create(m_title.asWChar(), m_x, m_y, m_width, m_height, m_parent));
  // The window may have got another place or size than it was asked for, so the kept values are
  // read back.
  if (m_window)
    m_window->area(m_x, m_y, m_width, m_height);
  else
    std::fprintf(stderr, "Window Creation failed, error=%d\n", errno);
  return m_window.get();
}

bool NativeWindow::isRealized() const {
  std::lock_guard lock(m_mutex);
  return m_window != nullptr;
}

bool NativeWindow::destroy() {
  std::lock_guard lock(m_mutex);
  m_window.reset();
  return true;
}

void NativeWindow::post(std::uint32_t message) {
  std::lock_guard lock(m_mutex);
  if (m_window) m_window->post(message, 0, 0);
}

void NativeWindow::setParentWindow(unsigned long parent) {
  std::lock_guard lock(m_mutex);
  m_parent = parent;
}

bool NativeWindow::show(bool visible) {
  std::lock_guard lock(m_mutex);
  // getHandle takes the lock a second time, which is why the mutex is recursive.
  if (visible) getHandle();
  if (m_window) m_window->show(visible);
  return m_window != nullptr;
}

bool NativeWindow::setTitle(const krString::IString& title) {
  std::lock_guard lock(m_mutex);
  m_title = title;
  if (m_window) m_window->title(m_title.asWChar());
  return true;
}

bool NativeWindow::setArea(int x, int y, int width, int height) {
  std::lock_guard lock(m_mutex);
  // Both refusals come before the kept values change. A side is kept as at least 1: 0 x 50 becomes
  // 1 x 50.
  if (std::max(width, height) > krWindow::Window::kLargestSide) return false;
  if (m_window && !m_window->place(x, y, width, height)) return false;
  m_x = x, m_y = y, m_width = std::max(width, 1), m_height = std::max(height, 1);
  if (m_window) m_window->show(true);
  return true;
}

bool NativeWindow::getArea(int& x, int& y, int& width, int& height) {
  std::lock_guard lock(m_mutex);
  // With a window the kept values are refreshed first; without one they count as known.
  const bool known = !m_window || m_window->area(m_x, m_y, m_width, m_height);
  x = m_x, y = m_y, width = m_width, height = m_height;
  return known;
}

int NativeWindow::getWidth() const {
  std::lock_guard lock(m_mutex);
  return m_width;
}

int NativeWindow::getHeight() const {
  std::lock_guard lock(m_mutex);
  return m_height;
}

int NativeWindow::getRefreshRate() const {
  std::lock_guard lock(m_mutex);
  return m_window ? m_window->refreshRate() : 0;
}

}  // namespace krViewing
