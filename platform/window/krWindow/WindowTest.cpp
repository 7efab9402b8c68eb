#include <gtest/gtest.h>

#include <memory>
#include <thread>
#include <vector>

#include "krWindow/Window.h"

namespace krWindow {
namespace {

std::unique_ptr<Window> makeWindow() {
  useDisplay(false);
  return std::unique_ptr<Window>(Window::create(u"Test", 10, 20, 300, 200, 0));
}
Message take(Window& window) {
  Message message;
  window.next(message);
  return message;
}

TEST(Window, SaysWhatAWindowSystemWould) {
  const auto window = makeWindow();
  window->place(10, 20, 300, 200);  // nothing
  window->place(15, 20, 0, 200);
  EXPECT_EQ(take(*window).message, 0x03u);
  const Message resized = take(*window);
  EXPECT_EQ(resized.message, 0x05u);
  EXPECT_EQ(resized.lParam, 200 << 16 | 1);
  window->show(true);
  window->redraw();
  EXPECT_EQ(take(*window).message, 0x0Fu);
  window->movePointer(-1, 5);
  const Message moved = take(*window);  // and no second paint message
  EXPECT_EQ(moved.message, 0x200u);
  EXPECT_EQ(moved.lParam, 0x5FFFF);
  EXPECT_EQ(moved.window, window.get());
}

TEST(Window, KeysAreDownOnceTheirMessageIsTaken) {
  const auto window = makeWindow();
  const struct {
    std::uint32_t message;
    std::uint64_t wParam;
    int key;
    bool down;
  } cases[] = {{0x100, 0x41, 0x41, true}, {0x101, 0x41, 0x41, false}, {0x201, 0, 1, true},
               {0x202, 0, 1, false},      {0x206, 0, 2, true},        {0x205, 0, 2, false},
               {0x207, 0, 4, true},       {0x208, 0, 4, false}};
  for (const auto& c : cases) {
    window->post(c.message, c.wParam, 0);
    EXPECT_EQ(window->down(c.key), !c.down);
    take(*window);
    EXPECT_EQ(window->down(c.key), c.down);
  }
}

TEST(Window, OneWindowHasTheKeyboard) {
  auto first = makeWindow();
  const auto second = makeWindow();
  first->takeFocus();
  second->takeFocus();
  EXPECT_TRUE(second->focused());
  EXPECT_FALSE(first->focused());
  EXPECT_EQ(take(*first).message, 0x07u);
  EXPECT_EQ(take(*first).message, 0x08u);
  second->post(0x08, 0, 0);
  EXPECT_FALSE(second->focused());
}

TEST(Window, FocusMessagesComeInPairs) {
  const std::unique_ptr<Window> windows[] = {makeWindow(), makeWindow(), makeWindow()};
  {
    std::vector<std::jthread> threads;
    for (const auto& window : windows)
      threads.emplace_back([&] {
        for (int i = 0; i < 100000; ++i) window->takeFocus();
      });
  }
  for (const auto& window : windows) {
    window->post(0x12, 0, 0);
    int gained = 0;
    for (Message message = take(*window); message.message != 0x12; message = take(*window))
      gained += message.message == 0x07 ? 1 : -1;
    EXPECT_EQ(gained, window->focused());
  }
}

TEST(Window, OtherThreadsWakeTheLoop) {
  const auto window = makeWindow();
  std::jthread poster([&] { window->post(0x12, 1, 2); });
  EXPECT_EQ(take(*window).message, 0x12u);
}

TEST(Window, MessageNumbers) {
  const std::uint32_t number = messageNumber(u"SomeMessage");
  EXPECT_GE(number, 0xC000u);
  EXPECT_EQ(messageNumber(u"SomeMessage"), number);
  EXPECT_NE(messageNumber(u"Another"), number);
}

int sRuns = 0;

TEST(Timer, RunsLateOneAtATime) {
  sRuns = 0;
  EXPECT_LT(untilTimer(), 0);
  EXPECT_FALSE(runTimer());
  const std::uintptr_t id = startTimer(300, [](std::uintptr_t) { ++sRuns; });
  EXPECT_FALSE(runTimer());
  EXPECT_GT(untilTimer(), 0);
  std::this_thread::sleep_for(std::chrono::milliseconds(650));
  EXPECT_EQ(untilTimer(), 0);
  EXPECT_TRUE(runTimer());
  EXPECT_FALSE(runTimer());
  EXPECT_EQ(sRuns, 1);
  std::jthread([&] { EXPECT_FALSE(stopTimer(id)); }).join();
  EXPECT_TRUE(stopTimer(id));
  const std::uintptr_t once = startTimer(10, [](std::uintptr_t self) { stopTimer(self); });
  std::this_thread::sleep_for(std::chrono::milliseconds(12));
  EXPECT_TRUE(runTimer());
  EXPECT_FALSE(stopTimer(once));
}

// Both take longer than their period and run timers, as one does that has a dialog open.
TEST(Timer, SlowOnesRunWithinEachOtherButNotThemselves) {
  const auto slow = [](std::uintptr_t) {
    std::this_thread::sleep_for(std::chrono::milliseconds(12));
    if (++sRuns < 9) runTimer();
    EXPECT_GE(untilTimer(), 0);  // a viewer that it steps doesn't sleep for ever
  };
  const std::uintptr_t ids[] = {startTimer(10, slow), startTimer(10, slow)};
  std::this_thread::sleep_for(std::chrono::milliseconds(12));
  sRuns = 0;
  EXPECT_TRUE(runTimer());
  EXPECT_EQ(sRuns, 2);
  for (const std::uintptr_t id : ids) EXPECT_TRUE(stopTimer(id));
}

}  // namespace
}  // namespace krWindow
