#pragma once

#include <condition_variable>

#include "krWindow/Window.h"

namespace krWindow {

// A window where there is no display. Its input comes by `post`, which also sets what `down` and
// `focused` answer. Of all such windows of the process one has the keyboard, or none.
class ScreenlessWindow final : public Window {
 public:
  ScreenlessWindow(int x, int y, int width, int height);
  ~ScreenlessWindow() override;

  void post(std::uint32_t message, std::uint64_t wParam, std::int64_t lParam) override;
  void show(bool visible) override;
  void title(const char16_t*) override {}
  bool area(int& x, int& y, int& width, int& height) const override;
  bool focused() const override;
  bool familyFocused() const override { return focused(); }
  void takeFocus() override;
  void movePointer(int x, int y) override;

 private:
  bool wait() override;
  void wake() const override;
  void resize(int width, int height) override;
  void moveAndResize(int x, int y, int width, int height) override;

  mutable std::mutex m_mutex;
  mutable std::condition_variable m_wakeUp;
  mutable bool m_woken = false;
  int m_x, m_y, m_width, m_height;
  std::atomic<bool> m_visible = false;
};

}  // namespace krWindow
