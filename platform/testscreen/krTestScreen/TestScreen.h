#pragma once

#include <sys/types.h>

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

struct xcb_connection_t;

namespace krWindow {

// For tests: a display of their own (Xvfb, no window manager), and a user who sits at it. While it
// lives, new windows lie on it. Make it before any thread, since it sets DISPLAY, and use it from
// one thread. Each action returns when the display has carried it out; places are screen pixels,
// y down. What can't be done throws.
//
//   TestScreen screen;
//   ... start a viewer ...
//   screen.drag(TestScreen::kLeft, 100, 100, 200, 100);
//   EXPECT_TRUE(eventually([&] { return screen.picture().at(150, 100) == 0xFF0000; }));
class TestScreen {
 public:
  using WindowId = unsigned long;
  enum Button { kLeft = 1, kMiddle, kRight, kWheelForward, kWheelBackward };

  struct Picture {
    int width = 0, height = 0;
    std::vector<std::uint32_t> pixels;  // 0xRRGGBB, top row first
    std::uint32_t at(int x, int y) const { return pixels.at(y * width + x); }
    void write(const std::string& ppmFile) const;
  };

  explicit TestScreen(int width = 1280, int height = 1024);
  ~TestScreen();
  TestScreen(const TestScreen&) = delete;
  void operator=(const TestScreen&) = delete;

  void moveTo(int x, int y);
  void press(Button button);
  void release(Button button);
  void click(Button button);  // also turns the wheel by a step
  void drag(Button button, int fromX, int fromY, int toX, int toY, int steps = 4);
  std::pair<int, int> pointer() const;

  // By what the key gives without Shift: 'a', '2', or a name of <X11/keysym.h> such as XK_Shift_L.
  void pressKey(std::uint32_t symbol);
  void releaseKey(std::uint32_t symbol);
  void type(std::uint32_t symbol);
  // An open menu has the keyboard, whichever window has the focus.
  void openMenu();
  void closeMenu();
  void useLayout(const std::string& layout);  // of the keyboard, such as "fr"

  // Waits until a top-level window is shown and gives the uppermost.
  WindowId shownWindow() const;
  // What a window manager does for the user.
  void resize(WindowId window, int width, int height);
  void focus(WindowId window);
  void requestClose(WindowId window);
  // A black window, as of a host's toolkit or of another program.
  WindowId makeWindow(int x, int y, int width, int height, WindowId parent = 0);
  void destroy(WindowId window);

  Picture picture() const;  // of the whole screen
  void switchOff();         // the display goes away at once

 private:
  void startServer();
  void fake(int type, int detail, int x = 0, int y = 0);
  int keyCode(std::uint32_t symbol) const;
  void finishRequests() const;

  int m_width, m_height;
  pid_t m_server = 0;
  std::string m_name;
  std::optional<std::string> m_formerDisplay;
  xcb_connection_t* m_connection = nullptr;
  std::uint32_t m_root = 0;
};

// Asks again and again until the answer is yes; false if it isn't after half a minute.
bool eventually(const std::function<bool()>& holds);

}  // namespace krWindow
