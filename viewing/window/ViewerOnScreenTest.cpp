/*
 * Drives a viewer as a desktop user would, on a test screen, and checks the pixels shown and the
 * events its host heard. The fixture starts the viewer on its own thread and waits for the first
 * picture. That thread draws in its own time, so pixels are polled for with eventually instead of
 * being read once.
 */
#include <X11/keysym.h>
#include <gmock/gmock.h>

#include "krTestScreen/TestScreen.h"
#include "viewing/viewer/TestViewer.h"

namespace krViewing {
namespace {

using krWindow::eventually;
using krWindow::TestScreen;

constexpr std::uint32_t kRed = 0xFF0000, kGreen = 0x00FF00, kBlue = 0x0000FF;

// A viewer on a thread of its own, 160 x 120 pixels at (40, 30), whose host ends it when the
// window is to close. On blue, a red square in the lower left and a green one in the upper right.
class ViewerOnScreen : public stage::Settings {
 protected:
  void SetUp() override {
    host.onEvent = [this](krInput::Event& event) {
      if (event.type == krInput::kShutdown) viewer.setExitRequest(true);
    };
    stage::setUp(viewer, host, scene.get());
    Display::setBackgroundColor(0, 0, 1, 1);
    viewer.setPositionAndSize(40, 30, 160, 120);
    ASSERT_TRUE(viewer.runAsynchronous());
    ASSERT_TRUE(shows(160, 120));
  }

  // Samples both squares, the middle and two opposite corners as fractions of the size. At 160 x
  // 120 the red point is screen pixel (80, 110) and the last one (199, 149), the window's farthest
  // pixel, so the picture must reach that far.
  bool shows(int width, int height) {
    return eventually([&] {
      const TestScreen::Picture picture = screen.picture();
      const auto at = [&](double x, double y) {
        return picture.at(40 + int(x * width), 30 + int(y * height));
      };
      return at(0.25, 0.67) == kRed && at(0.75, 0.25) == kGreen && at(0, 0) == kBlue &&
             at(0.5, 0.5) == kBlue && at(0.999, 0.999) == kBlue;
    });
  }

  // Members are destroyed in reverse order: the viewer goes first, while the host it reports to
  // and the screen it is on still exist.
  TestScreen screen{480, 360};
  const stage::Ref<krScene::Group> scene =
      krScene::test::groupOf({stage::square(u"1 0 0", 2, 2, 4), stage::square(u"0 1 0", 10, 7, 4)});
  stage::Host host;
  Viewer viewer;
};

TEST_F(ViewerOnScreen, FollowsItsUser) {
  const auto window = screen.shownWindow();
  screen.resize(window, 400, 300);
  EXPECT_TRUE(shows(400, 300));
  // This hides the whole screen, so the picture has to come back once the cover is gone.
  const auto cover = screen.makeWindow(0, 0, 480, 360);
  screen.destroy(cover);
  EXPECT_TRUE(shows(400, 300));

  screen.focus(window);
  screen.drag(TestScreen::kRight, 240, 180, 340, 105);
  screen.type(XK_Escape);
  screen.requestClose(window);
  EXPECT_TRUE(viewer.waitAsynchronous());

  std::vector<std::tuple<int, unsigned, float, float>> heard;
  for (const auto& event : host.events)
    if (event->type == krInput::kPress || event->type == krInput::kRelease)
      heard.emplace_back(event->type, event->button, event->positionX, event->positionY);
  // Positions run from -1 to 1 with y up. The drag starts in the middle of the 400 x 300 window
  // and ends at (300, 75) inside it: 2 * 300 / 400 - 1 = 0.5 and 1 - 2 * 75 / 300 = 0.5. The key
  // events carry the pointer's last position.
  EXPECT_EQ(heard,
            (decltype(heard){
                {1, 100, 0, 0}, {2, 100, 0.5f, 0.5f}, {1, 112, 0.5f, 0.5f}, {2, 112, 0.5f, 0.5f}}));
  EXPECT_EQ(host.count(krInput::kMotion), 5);
  EXPECT_TRUE(eventually([&] { return screen.picture().at(41, 31) != kBlue; }));
}

TEST_F(ViewerOnScreen, TellsTheHostWhenTheDisplayGoesAway) {
  screen.switchOff();
  EXPECT_TRUE(viewer.waitAsynchronous());
  EXPECT_EQ(host.count(krInput::kShutdown), 1);
}

}  // namespace
}  // namespace krViewing
