#include <X11/keysym.h>
#include <gmock/gmock.h>

#include <memory>

#include "krTestScreen/TestScreen.h"
#include "krWindow/Window.h"

namespace krWindow {
namespace {

using testing::ElementsAre;
using Heard = std::tuple<std::uint32_t, std::uint64_t, std::int64_t>;

class OnAScreen : public testing::Test {
 protected:
  void open(TestScreen::WindowId parent = 0) {
    window.reset(Window::create(u"Größe", 100, 50, 300, 200, parent));
    const char* display;
    ASSERT_TRUE(displayOf(window.get(), display, id));
    window->show(true);
    while (take().message != kPaint) continue;
  }
  Message take() {
    Message message;
    window->next(message);
    return message;
  }
  // All that has happened, without painting. A close request marks the end.
  std::vector<Heard> heard() {
    screen.requestClose(id);
    std::vector<Heard> all;
    for (Message m = take(); m.message != kCloseRequested; m = take())
      if (m.message != kPaint) all.emplace_back(m.message, m.wParam, m.lParam);
    return all;
  }
  std::array<int, 4> area() {
    std::array<int, 4> a{};
    window->area(a[0], a[1], a[2], a[3]);
    return a;
  }

  TestScreen screen{640, 480};
  std::unique_ptr<Window> window;
  TestScreen::WindowId id = 0;
};

TEST_F(OnAScreen, TheMouseGivesMessages) {
  open();
  const std::int64_t at = packed(10, 20);
  screen.moveTo(110, 70);
  for (int i = 0; i < 3; ++i) screen.click(TestScreen::kRight);
  screen.click(TestScreen::kWheelBackward);
  screen.moveTo(0, 0);  // not tracked
  EXPECT_THAT(heard(), ElementsAre(Heard{0x200, 0, at}, Heard{0x204, 0, at}, Heard{0x205, 0, at},
                                   Heard{0x206, 0, at}, Heard{0x205, 0, at}, Heard{0x204, 0, at},
                                   Heard{0x205, 0, at}, Heard{0x20A, 0xFF880000, at}));

  window->trackLeave();
  screen.drag(TestScreen::kMiddle, 110, 70, 90, 40, 1);
  const std::int64_t outside = packed(-10, -10);
  EXPECT_THAT(heard(), ElementsAre(Heard{0x200, 0, at}, Heard{0x207, 0, at}, Heard{0x2A3, 0, 0},
                                   Heard{0x200, 0, outside}, Heard{0x208, 0, outside}));
}

TEST_F(OnAScreen, KeysGiveVirtualKeys) {
  open();
  screen.focus(id);
  EXPECT_THAT(heard(), ElementsAre(Heard{0x07, 0, 0}));
  const struct {
    std::uint32_t symbol;
    std::uint64_t key;
    std::int64_t lParam = -1;
  } cases[] = {{'z', 0x5A},
               {'7', 0x37},
               {'/', 0xBF},
               {XK_F12, 0x7B},
               {XK_End, 0x23},
               {XK_Down, 0x28},
               {XK_KP_Home, 0x24},
               {XK_Num_Lock, 0x90},
               {XK_KP_Home, 0x67},
               {XK_Super_R, 0x5C},
               {XK_Cancel, 0},
               {XK_Shift_R, 0x10, 0x360000},
               {XK_Control_R, 0x11, 0x1610000}};
  for (const auto& c : cases) {
    screen.type(c.symbol);
    const Message down = take();
    EXPECT_EQ(down.wParam, c.key) << c.symbol;
    EXPECT_TRUE(c.lParam < 0 || down.lParam == c.lParam) << down.lParam;
    EXPECT_TRUE(window->down(c.key));
    EXPECT_EQ(take().message, kKeyUp);
  }

  // Held down until it repeats.
  screen.pressKey('a');
  EXPECT_EQ(take().message, kKeyDown);
  EXPECT_EQ(take().message, kKeyDown);
}

TEST_F(OnAScreen, EachLayoutHasLettersAndDigits) {
  open();
  screen.focus(id);
  const struct {
    const char* layout;
    std::uint32_t symbol;
    std::uint64_t key;
  } cases[] = {{"fr", XK_ampersand, '1'},
               {"fr", XK_apostrophe, '4'},
               {"fr", 'q', 'Q'},
               {"lt", XK_aogonek, '1'},
               {"de", 'z', 'Z'},
               {"de", '+', 0xBB},
               {"ru", XK_Cyrillic_tse, 'W'},
               {"ru", XK_Cyrillic_yu, 0xBE},
               {"gr", ';', 'Q'},
               {"hu", '0', '0'},
               {"hu", XK_odiaeresis, 0},
               {"us", ';', 0xBA},
               {"de,ru", XK_udiaeresis, 0xDB}};
  for (const auto& c : cases) {
    screen.useLayout(c.layout);
    heard();
    screen.type(c.symbol);
    EXPECT_EQ(take().wParam, c.key) << c.layout << ' ' << c.symbol;
  }

  // The second layout, and a key that is held while the layout changes.
  screen.useLayout("fr,ru -option grp:menu_toggle");
  heard();
  screen.pressKey('a');
  screen.type(XK_ISO_Next_Group);
  screen.releaseKey('a');
  screen.type('a');
  std::vector<std::uint64_t> keys;
  for (const auto& [message, key, details] : heard()) keys.push_back(key);
  EXPECT_THAT(keys, ElementsAre('A', 0, 0, 'A', 'Q', 'Q'));
}

TEST_F(OnAScreen, HearsWhatWasLetGoInAMenu) {
  open();
  screen.focus(id);
  screen.pressKey('f');
  screen.pressKey('g');
  screen.openMenu();
  screen.releaseKey('f');
  screen.closeMenu();
  EXPECT_THAT(heard(), ElementsAre(Heard{0x07, 0, 0}, Heard{0x100, 'F', 0x210000},
                                   Heard{0x100, 'G', 0x220000}, Heard{0x101, 'F', 0x210000}));
}

TEST_F(OnAScreen, KnowsWhatWasPressedElsewhere) {
  open();
  screen.focus(screen.makeWindow(500, 0, 10, 10));
  screen.pressKey(XK_Shift_L);
  screen.moveTo(110, 70);
  EXPECT_EQ(take().message, kMouseMoved);
  EXPECT_TRUE(window->down(kShiftKey));
  EXPECT_FALSE(window->familyFocused());
}

TEST_F(OnAScreen, AWarpDropsOlderMoves) {
  open();
  screen.moveTo(110, 70);
  screen.click(TestScreen::kLeft);
  window->movePointer(200, 100);
  area();  // waits for the display
  const std::int64_t target = packed(200, 100);
  EXPECT_THAT(heard(), ElementsAre(Heard{0x201, 0, target}, Heard{0x202, 0, target},
                                   Heard{0x200, 0, target}));
  EXPECT_EQ(screen.pointer(), std::pair(300, 150));
}

TEST_F(OnAScreen, IsPlacedByHostAndUser) {
  open();
  EXPECT_THAT(area(), ElementsAre(100, 50, 300, 200));
  EXPECT_FALSE(window->place(0, 0, 70000, 10));
  EXPECT_TRUE(window->place(-5, 7, 0, 40));
  EXPECT_THAT(area(), ElementsAre(-5, 7, 1, 40));
  EXPECT_THAT(heard(), ElementsAre(Heard{0x03, 0, packed(-5, 7)}, Heard{0x05, 0, packed(1, 40)}));
  screen.resize(id, 33, 44);
  EXPECT_THAT(heard(), ElementsAre(Heard{0x05, 0, packed(33, 44)}));

  window->show(false);
  window->takeFocus();
  EXPECT_FALSE(window->focused());
  EXPECT_THAT(heard(), ElementsAre());
}

TEST_F(OnAScreen, LivesAndEndsInItsParent) {
  const auto host = screen.makeWindow(20, 30, 400, 300);
  const auto field = screen.makeWindow(0, 0, 400, 20, host);
  const auto panel = screen.makeWindow(0, 20, 400, 280, host);
  open(panel);
  EXPECT_THAT(area(), ElementsAre(20, 50, 400, 280));
  window->place(20, 50, 100, 100);
  EXPECT_THAT(area(), ElementsAre(20, 50, 100, 100));
  screen.focus(field);
  EXPECT_FALSE(window->focused());
  EXPECT_TRUE(window->familyFocused());
  window->takeFocus();
  EXPECT_TRUE(window->focused());

  screen.destroy(host);
  while (take().message != kDestroyed) continue;
  EXPECT_FALSE(window->place(0, 0, 10, 10));
  EXPECT_EQ(Window::create(u"", 0, 0, 10, 10, panel), nullptr);
}

TEST_F(OnAScreen, OutlivesItsDisplay) {
  open();
  std::jthread user([&] { screen.switchOff(); });
  EXPECT_EQ(take().message, kDestroyed);
  Message message;
  EXPECT_FALSE(window->next(message));
  window->show(false);
  window->title(u"Gone");
  window->takeFocus();
  window->movePointer(1, 1);
  EXPECT_FALSE(window->familyFocused());
  EXPECT_FALSE(window->place(0, 0, 10, 10));
}

}  // namespace
}  // namespace krWindow
