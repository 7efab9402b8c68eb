#include <X11/keysym.h>
#include <gmock/gmock.h>

#include "krTestScreen/TestScreen.h"
#include "viewing/window/KREventTranslator.h"

namespace krViewing {
namespace {

using namespace krWindow;
using krInput::EventList;
using testing::ElementsAre;
using Kinds = std::vector<std::pair<int, unsigned>>;  // type and code

Kinds kindsOf(const EventList& events) {
  Kinds kinds;
  for (const auto& event : events) kinds.emplace_back(event->type, event->button);
  return kinds;
}

// A running window thread with a window of 1000 x 500 at (20, 10).
struct Running {
  Running() {
    translator.getWindow()->setArea(20, 10, 1000, 500);
    translator.runMessageLoop(true);
    window = translator.getWindow()->getHandle();
    translator.ready();
    until(krInput::kRedraw);
  }

  // The events before the next one of a type.
  EventList until(krInput::EventType last) {
    EventList before;
    for (;;) {
      while (waiting.isEmpty()) {
        queue.wait(0);
        queue.swap(waiting);
      }
      const kr::Reference<krInput::Event> event = waiting.front();
      waiting.erase(waiting.begin());
      if (event->type == last) return before;
      before.append(event);
    }
  }

  krInput::EventQueue queue;
  KREventTranslator translator{queue};
  Window* window;
  EventList waiting;
};

class PostedMessages : public testing::Test {
 protected:
  PostedMessages() {
    useDisplay(false);
    running.emplace();
    send({{kFocusGained}});
  }

  struct Posted {
    std::uint32_t message;
    std::uint64_t wParam = 0;
    std::int64_t lParam = 0;
  };
  // Two marks, so that what the messages make the translator post is in too.
  EventList send(const std::vector<Posted>& messages) {
    for (const Posted& m : messages) running->window->post(m.message, m.wParam, m.lParam);
    EventList events;
    for (int i = 0; i < 2; ++i) {
      running->window->post(kCloseRequested, 0, 0);
      events.append(running->until(krInput::kShutdown));
    }
    return events;
  }
  EventList moveTo(int x, int y) { return send({{kMouseMoved, 0, packed(x, y)}}); }

  std::optional<Running> running;
};

TEST_F(PostedMessages, BecomeEvents) {
  const Posted shift{kKeyDown, kShiftKey, 0x2A0000}, unshift{kKeyUp, kShiftKey, 0x2A0000};
  const struct {
    const char* name;
    std::vector<Posted> messages;
    Kinds events;
  } cases[] = {
      {"double click",
       {{kLeftDown}, {kLeftUp}, {kLeftDouble}, {kLeftUp}},
       {{1, 98}, {2, 98}, {4, 98}, {2, 98}}},
      {"other buttons",
       {{kMiddleDown}, {kRightDown}, {kRightUp}, {kMiddleUp}},
       {{1, 99}, {1, 100}, {2, 100}, {2, 99}}},
      {"wheel", {{kWheel, 240 << 16}, {kWheel, 0xFF880000}, {kWheel, 0}}, {{3, 101}, {3, 102}}},
      {"a held key", {{kKeyDown, 'Z'}, {kKeyDown, 'Z'}, {kKeyUp, 'Z'}}, {{1, 27}, {2, 27}}},
      {"an unknown key", {{kKeyDown, 0xFF}, {kKeyUp, 0xFF}, {kKeyDown, kShiftKey}}, {}},
      {"Shift let go first",
       {shift, {kKeyDown, '2'}, unshift, {kKeyUp, '2'}, {kKeyDown, '2'}, {kKeyUp, '2'}},
       {{1, 211}, {1, 97}, {2, 211}, {2, 97}, {1, 56}, {2, 56}}},
      {"the window", {{kResized}, {kMouseLeft}, {0x1234}}, {{6, 0}, {17, 0}}},
      {"losing the keyboard",
       {{kLeftDown}, {kKeyDown, 'A'}, {kFocusLost}},
       {{1, 98}, {1, 2}, {2, 2}, {2, 98}, {12, 0}}},
      {"without it", {{kKeyDown, 'A'}, {kMouseMoved}, {kLeftUp}}, {}},
      {"a press takes it", {{kRightDown}}, {{1, 100}, {11, 0}}},
  };
  for (const auto& c : cases) {
    EventList events;
    for (const Posted& message : c.messages) events.append(send({message}));
    EXPECT_EQ(kindsOf(events), c.events) << c.name;
  }
}

TEST_F(PostedMessages, DeltasPointBackAndSkipAResize) {
  EXPECT_EQ(moveTo(500, 250)[0]->deltaX, 0);
  const auto moved = moveTo(1000, 125)[0];
  EXPECT_THAT((std::array{moved->positionX, moved->positionY, moved->deltaX, moved->deltaY}),
              ElementsAre(1, 0.5f, -0.5f, -0.25f));
  running->translator.getWindow()->setArea(20, 10, 500, 500);
  const auto resized = moveTo(-250, 125).back();
  EXPECT_EQ(resized->positionX, -2);
  EXPECT_EQ(resized->deltaX, 0);
}

// While another program has the keyboard, moves go unheard.
TEST_F(PostedMessages, TheWheelAndKeysActWhereThePointerIs) {
  moveTo(100, 100);
  const auto turned = send({{kFocusLost}, {kWheel, 120 << 16, packed(750, 375)}}).back();
  EXPECT_THAT((std::array{turned->positionX, turned->positionY, turned->deltaX, turned->deltaY}),
              ElementsAre(0.5f, -0.5f, 0, 0));
  EXPECT_TRUE(moveTo(250, 125).isEmpty());
  const auto pressed = send({{kFocusGained}, {kKeyDown, 'A'}}).back();
  EXPECT_THAT((std::array{pressed->positionX, pressed->positionY}), ElementsAre(-0.5f, 0.5f));
}

TEST_F(PostedMessages, ThePointerIsHeldInside) {
  using T = KREventTranslator;
  const struct {
    T::MouseMode mode;
    int x, y;
    bool leaves;
    float toX, toY;
  } cases[] = {{T::kMouseWrap, 3, 125, false, 0.98f, 0.5f},
               {T::kMouseWrap, 30, 125, true, 0.98f, 0.5f},
               {T::kMouseWrap, 250, 0, false, -0.5f, -0.98f},
               {T::kMouseRecentre, 999, 125, false, 0, 0}};
  for (const auto& c : cases) {
    moveTo(750, 375);
    running->translator.setMouseMode(c.mode);
    EventList events = moveTo(c.x, c.y);
    if (c.leaves) events = send({{kMouseLeft}});
    ASSERT_EQ(events.size(), 3) << c.x;
    EXPECT_EQ(events[1]->type, krInput::kPointerWarp);
    EXPECT_NEAR(events[2]->positionX, c.toX, 1e-6);
    EXPECT_NEAR(events[2]->positionY, c.toY, 1e-6);
    EXPECT_NEAR(events[2]->deltaX, 0, 1e-6);

    running->translator.setMouseMode(T::kMouseNormal);
    EXPECT_EQ(send({}).back()->positionX, 0.5f);
  }
}

// A tablet's pointer can't be moved away from the pen.
TEST_F(PostedMessages, AnIgnoredWarpIsNoMoveAcrossTheWindow) {
  moveTo(10, 125);
  running->translator.setMouseMode(KREventTranslator::kMouseWrap);
  moveTo(0, 125);
  EXPECT_NEAR(moveTo(20, 125).back()->deltaX, -0.02, 1e-6);
  EXPECT_NEAR(moveTo(30, 125).back()->deltaX, -0.01, 1e-6);
  moveTo(0, 0);
  send({});  // the second warp
  EXPECT_NEAR(moveTo(20, 10).back()->deltaX, -0.02, 1e-6);
}

TEST(KREventTranslator, HandsOnWhatAUserDoes) {
  TestScreen screen;
  Running running;
  const auto id = screen.shownWindow();
  screen.focus(id);
  running.until(krInput::kFocusGained);
  screen.pressKey(XK_Shift_L);
  screen.drag(TestScreen::kLeft, 270, 260, 770, 135, 1);
  screen.type('/');
  screen.releaseKey(XK_Shift_L);
  screen.requestClose(id);
  const EventList events = running.until(krInput::kShutdown);
  ASSERT_EQ(kindsOf(events),
            (Kinds{{1, 211}, {5, 0}, {1, 98}, {5, 0}, {2, 98}, {1, 96}, {2, 96}, {2, 211}}));
  const krInput::Event& drag = *events[3];
  EXPECT_THAT((std::array{drag.positionX, drag.positionY, drag.deltaX, drag.deltaY}),
              ElementsAre(0.5f, 0.5f, -0.5f, -0.25f));
  EXPECT_TRUE(drag.getButtonState()[98] && drag.getModifierState()[211]);

  running.translator.setMouseMode(KREventTranslator::kMouseWrap);
  screen.moveTo(21, 135);
  running.until(krInput::kPointerWarp);
  EXPECT_TRUE(krWindow::eventually([&] { return screen.pointer() == std::pair(1010, 135); }));

  screen.resize(id, 640, 480);
  running.until(krInput::kWindowConfig);
  EXPECT_EQ(running.translator.getWindow()->getWidth(), 640);

  screen.switchOff();
  running.until(krInput::kShutdown);
  EXPECT_FALSE(running.translator.getWindow()->setArea(0, 0, 10, 10));
}

// The destructor does whatever steps are left.
TEST(NativeEventTranslator, EndsAfterAnyStep) {
  useDisplay(false);
  krInput::EventQueue queue;
  for (int steps = 0; steps <= 5; ++steps) {
    KREventTranslator translator(queue);
    if (steps >= 1) translator.runMessageLoop(true);
    if (steps >= 2) translator.ready();
    if (steps >= 3) translator.requestStop();
    EXPECT_EQ(translator.isRunning(), steps == 1 || steps == 2);
    if (steps >= 4) translator.ready();
    if (steps < 5) continue;
    translator.ready();
    translator.join();
    EXPECT_FALSE(translator.isRealized());
  }
}

TEST(NativeEventTranslator, MeetsItsClientWithoutAWindowToo) {
  const TestScreen screen(100, 100);
  DefaultEventTranslator translator;
  translator.setParentWindow(12345);
  translator.runMessageLoop(true);
  EXPECT_FALSE(translator.isRealized());
  translator.ready();
}

TEST(NativeEventTranslator, RunsOnTheCallingThread) {
  struct : NativeEventTranslator {
    long event(const krInput::NativeEvent& message) override {
      first = message.message;
      requestStop();
      return 0;
    }
    std::uint32_t first = 0;
  } translator;
  useDisplay(false);
  translator.runMessageLoop(false);
  EXPECT_EQ(translator.first, kPaint);
  EXPECT_TRUE(translator.isRealized());
}

}  // namespace
}  // namespace krViewing
