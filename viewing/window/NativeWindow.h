#pragma once

#include <atomic>
#include <memory>
#include <mutex>

#include "krString/IString.h"

namespace krWindow {
class Window;
}

namespace krViewing {

// The viewer's window. Until there is a handle it only keeps what it is told. The thread that
// first asks for the handle takes the window's messages and destroys it; any thread may do the
// rest.
class NativeWindow {
 public:
  explicit NativeWindow(const krString::IString& title);
  ~NativeWindow();

  // Makes the window if there is none; null when that fails. The handle is what a device is given.
  krWindow::Window* getHandle();
  bool isRealized() const;
  bool destroy();
  void post(std::uint32_t message);  // nothing without a handle

  // An X11 window of the host, or 0. A window made in a parent covers it.
  void setParentWindow(unsigned long parent);
  void setHWFSAA(int samples) { m_samples = samples; }
  int getHWFSAA() const { return m_samples; }

  bool show(bool visible);  // showing makes the window
  bool setTitle(const krString::IString& title);
  const krString::IString& getTitle() const { return m_title; }

  // The client area on the screen, y down, at least 1 x 1. Setting it also shows an existing
  // window; a size that is too large changes nothing.
  bool setArea(int x, int y, int width, int height);
  bool getArea(int& x, int& y, int& width, int& height);
  // The size as last set or asked for.
  int getWidth() const;
  int getHeight() const;
  int getRefreshRate() const;  // 0 without a handle

 private:
  mutable std::recursive_mutex m_mutex;
  krString::IString m_title;
  std::unique_ptr<krWindow::Window> m_window;
  unsigned long m_parent = 0;
  std::atomic<int> m_samples = 16;
  int m_x = 0, m_y = 0, m_width = 1024, m_height = 768;
};

}  // namespace krViewing
