// The widgets as a user meets them: in a real window, with the pictures of the build.
#include "krTestScreen/TestScreen.h"
#include "viewing/adapter/OrbitorNavBarObserver.h"
#include "viewing/adapter/TestNavigation.h"
#include "viewing/orbitor/cube/Gyrobox.h"
#include "viewing/orbitor/storyboard/Storyboard.h"
#include "viewing/orbitor/wheel/wheelShapes.h"

namespace krViewing::stage {
namespace {

using krWindow::eventually;
using krWindow::TestScreen;
using Orbitor::CameraParameters;
using Orbitor::Helmdial;
using Orbitor::IsNear;
using Orbitor::Vector2;
using Orbitor::Vector3;

constexpr int kHeight = NavigatingHost::kHeight;

// A base listed ahead of NavigatedViewer, so the screen exists before that one's constructor
// realizes the viewer.
struct Desk : Settings {
  TestScreen screen{NavigatingHost::kWidth, kHeight};
};

// Places are the widgets' pixels, with y up.
struct WidgetsOnScreen : Desk, NavigatedViewer {
  WidgetsOnScreen() {
    screen.shownWindow();
    Display::setBackgroundColor(0.45, 0.45, 0.45, 1);
    host.getGyroboxParameters()->size = Orbitor::GyroboxParameters::Normal;
    host.enableCube(true);
    host.enableNavBar(true, false);
    step();
  }

  Orbitor::ViewManager& manager() { return *host.getViewManager(); }
  // What the manager has last been told, which trails the real pointer until the viewer has
  // stepped.
  Vector2 pointer() { return Vector2(manager().GetMouseX(), manager().GetMouseY()); }

  // The loop's thread is this one, so it waits for the window's thread before it steps.
  void stepUntil(const std::function<bool()>& done) {
    // Steps only while the condition is unmet and an event is queued, then checks again. The
    // assertion returns from this function alone, so after a timeout the calling test goes on.
    ASSERT_TRUE(eventually([&] {
      if (!done() && viewer.getEventQueue().getLastType() != krInput::kNoEvent) step();
      return done();
    }));
  }
  void moveTo(const Vector2& place) {
    const int x = std::lround(place.x), y = std::lround(place.y);
    // The screen counts y downwards from 0: a y of 240 becomes 480 - 1 - 240 = 239.
    screen.moveTo(x, kHeight - 1 - y);
    stepUntil([&] { return pointer() == Vector2(x, y); });
  }
  void press() {
    screen.press(TestScreen::kLeft);
    stepUntil([&] { return manager().IsLeftMouseDown(); });
  }
  void release() {
    screen.release(TestScreen::kLeft);
    stepUntil([&] { return !manager().IsLeftMouseDown(); });
  }
  void click(const Vector2& place) {
    moveTo(place);
    press();
    release();
  }
  void drag(const Vector2& by) {
    const Vector2 from = pointer();
    press();
    // Both places are reckoned from the start and not from the current pointer: a drag by (20, 40)
    // goes to (10, 20) and then to (20, 40) beyond it.
    for (const double share : {0.5, 1.0}) moveTo(from + by * share);
    // Draws the last movement before the picture is taken with the button still down.
    step();
    look("drag");
    release();
    settle();
  }
  // By the pale blue of what is lit.
  bool isLit(const Vector2& place) {
    const Rgb color = pictureOf(viewer).at(std::lround(place.x), std::lround(place.y));
    // A colour such as (170, 190, 220) passes. Greys never do, as their channels are equal, and
    // that includes the background of about 115.
    return color.blue > 200 && color.blue > color.green + 12 && color.green > color.red + 12;
  }
  // KR_SCREENSHOTS names a folder for pictures to look at.
  void look(const std::string& what) {
    const char* const folder = std::getenv("KR_SCREENSHOTS");
    // Without the variable the comparison with the screen below is skipped as well.
    if (!folder) return;
    const Picture drawn = pictureOf(viewer);
    TestScreen::Picture shown;
    // The window may show the frame a little later than it was drawn, so pictures are fetched
    // until red, green and blue agree in each pixel. The fourth byte is not compared.
    EXPECT_TRUE(eventually([&] {
      shown = screen.picture();
      for (std::size_t i = 0; i < shown.pixels.size(); ++i)
        if (std::memcmp(&shown.pixels[i], &drawn.bytes[4 * i], 3) != 0) return false;
      return true;
    }));
    const std::string test = testing::UnitTest::GetInstance()->current_test_info()->name();
    // Starting at 100 keeps the numbers at three digits, so that the pictures of a test sort in
    // the order they were taken.
    shown.write(folder + ("/" + test) + std::to_string(100 + screenshots++) + what + ".ppm");
  }

  void lookFrom(const Vector3& eye) {
    // Sets the camera directly, without navigation; the step then lets the widgets follow it. The
    // eye must not be straight above or below the origin, where the line of sight would be
    // parallel to up.
    viewer.getCamera(0)->setView(toPoint(eye), {0, 0, 0}, {0, 0, 1});
    viewer.setPointOfInterest({0, 0, 0});
    step();
  }

  // Where the cube shows a point, given in its own frame.
  Vector2 onCube(const Vector3& point) {
    const Orbitor::Gyrobox& cube = *host.getGyrobox();
    const Orbitor::ViewFrame view(host.camera());
    Orbitor::Box2 area;
    CameraParameters camera;
    // The cube is drawn by a camera of its own, which needs the view's directions in the cube's
    // frame.
    cube.GetPerspectiveCamera(area, camera, cube.ChangeBasisWorldToStandard(view.forward),
                              cube.ChangeBasisWorldToStandard(view.up));
    const Vector3 local = Orbitor::ViewFrame(camera).ToLocal(point - camera.position);
    // Pixels per unit at the point's depth; topFov is a half angle. With a half size of 50, a
    // depth of 5 and 45 degrees this is 10, so a local x of 0.1 lies one pixel right of the
    // centre. One scale for both axes takes the area to be square.
    const double scale =
        area.halfSize.x / local.z / std::tan(camera.topFov * Orbitor::kRadiansPerDegree);
    return area.center + Vector2(local.x, local.y) * scale;
  }

  // A place of a wedge, beside its word.
  Vector2 onWheel(const Orbitor::WedgeShape& wedge) {
    const Orbitor::Icon2D& map = *host.getHelmdial()->GetActiveTrackMenu()->GetRegionMap();
    // Small wheels are aimed at in the middle of a wedge's angle, large ones near its edge, clear
    // of the word. Wedges that begin beyond 0.9 of the radius are thin, so their middle is taken.
    const bool isSmall = map.GetWidth() <= 64, isButton = wedge.innerRadius > 0.9;
    const double radius = std::lerp(wedge.innerRadius, wedge.outerRadius, isButton ? 0.5 : 0.75);
    const double degrees = std::lerp(wedge.fromDegrees, wedge.toDegrees, isSmall ? 0.5 : 0.15);
    const double angle = degrees * Orbitor::kRadiansPerDegree;
    // Radii are fractions of half the map's width. On a map 200 wide, a wedge from 0.4 to 0.8 is
    // met at 0.7, which is 70 pixels out; if it spans 0 to 90 degrees, at 13.5 degrees.
    return map.GetPosition() +
           Vector2(std::cos(angle), std::sin(angle)) * (radius * map.GetWidth() / 2);
  }
  void pointAt(Helmdial::WheelType type, std::string_view word) {
    // The middle of the window, where the wheel is placed next. The wheel has to be made active
    // first, since the track menu asked for is that of the active one. The word must be among the
    // wheel's wedges, as the result of the search is used unchecked.
    moveTo({280, 240});
    host.getHelmdial()->SetActiveWheel(type);
    host.getHelmdial()->GetActiveTrackMenu()->SetLocation(280, 240);
    moveTo(onWheel(
        *std::ranges::find(Orbitor::kWheelShapes[type].wedges, word, &Orbitor::WedgeShape::word)));
    step();
  }

  Vector2 onBar(int tag) {
    for (const Orbitor::ToolbarItem& item : host.getNavigationBar()->GetToolbar()->GetItems())
      if (item.GetTag() == tag)
        return (item.HasFlyoutItems() ? item.GetNonFlyoutIconBounds() : item.GetBounds()).center;
    return {};
  }

  int screenshots = 0;
};

TEST_F(WidgetsOnScreen, EachPartOfTheCubeLightsUpAndTurnsTheViewThere) {
  // A cube has 6 faces, 12 edges and 8 corners, 26 parts in all.
  for (int part = 0; part < 26; ++part) {
    const Vector3 own = host.getGyrobox()->GetGeometryPartDirection(part);
    const Vector3 direction = host.getGyrobox()->ChangeBasisStandardToWorld(own).Normalized();
    SCOPED_TRACE(testing::PrintToString(direction));
    // The offset keeps the eye off the z axis for the top and bottom, and ensures that the click
    // has some turning left to do.
    lookFrom((direction + Vector3(0.13, 0.1, 0.16)) * 9);
    // On the surface, beside the words.
    Vector3 point;
    // One axis with a part to it is put on the surface at 0.095, further ones near the border at
    // 0.078, and the rest slightly off the middle. The face (1, 0, 0) gives (0.095, 0.045, 0.045),
    // the corner (1, 1, 1) gives (0.095, 0.078, 0.078).
    for (const int axis : {0, 1, 2}) point[axis] = own[axis] == 0 ? 0.045 : own[axis] * 0.078;
    const int across = own.x != 0 ? 0 : own.y != 0 ? 1 : 2;
    point[across] = own[across] * 0.095;
    moveTo(onCube(point));
    EXPECT_TRUE(isLit(pointer()));
    look("lit");
    click(pointer());
    settle();
    EXPECT_THAT(host.camera().ToTarget().Normalized(), IsNear(-direction, 1e-6));
    if (part < 6) look("face");
  }
}

TEST_F(WidgetsOnScreen, DraggingTheCubeOrbitsAndThePointerComesBack) {
  const CameraParameters start = host.camera();
  const Vector2 grip = onCube({0, 0, 0});
  moveTo(grip);
  const std::pair<int, int> pressedAt = screen.pointer();
  drag({-150, -20});
  EXPECT_GT((host.camera().position - start.position).Length(), 1);
  // The view looks at the origin, so an unchanged distance of about 9.49 from there shows that the
  // camera went round it instead of sliding off.
  EXPECT_NEAR(host.camera().position.Length(), start.position.Length(), 1e-6);
  EXPECT_TRUE(eventually([&] { return std::abs(screen.pointer().first - pressedAt.first) <= 1; }));
}

TEST_F(WidgetsOnScreen, EachWedgeLightsUpUnderThePointerAndMovesTheCamera) {
  for (unsigned type = 0; type < Helmdial::kWheelCount; ++type)
    for (const Orbitor::WedgeShape& wedge : Orbitor::kWheelShapes[type].wedges) {
      const std::string word = wedge.word;
      SCOPED_TRACE(word + " on wheel " + std::to_string(type));
      // Starts each wedge from the same view, whatever the drag before it did.
      lookFrom({-5, 7, 0.5});
      pointAt(Helmdial::WheelType(type), word);
      EXPECT_TRUE(isLit(pointer()));
      look("lit");
      // For these three only the lighting is checked, not a drag.
      if (word == "Rewind" || word == "Close" || word == "Menu") continue;
      const CameraParameters start = host.camera();
      drag({20, 40});
      // A tool may move just the target or just the position, so the two distances are added.
      EXPECT_GT((host.camera().target - start.target).Length() +
                    (host.camera().position - start.position).Length(),
                1e-3);
    }
}

TEST_F(WidgetsOnScreen, TheRewindStripLeadsBackToTheFirstView) {
  const CameraParameters start = host.camera();
  for (const char* word : {"Orbit", "Pan", "Zoom"}) {
    pointAt(Helmdial::FULL_NAVIGATION, word);
    drag({50, 25});
  }
  pointAt(Helmdial::FULL_NAVIGATION, "Rewind");
  drag({-210, 0});
  EXPECT_THAT(host.camera().position, IsNear(start.position, 1e-6));
  // Index 3 is the fourth element: the first view and one for each of the three drags.
  EXPECT_TRUE(manager().GetRewindHistory()->GetElementThumbnail(3));
  pointAt(Helmdial::FULL_NAVIGATION, "Close");
  click(pointer());
  EXPECT_EQ(host.getHelmdial()->GetActiveWheel(), Helmdial::NO_WHEEL);
  look("closed");
}

TEST_F(WidgetsOnScreen, TheBarSwitchesTools) {
  settle();
  for (const int tag : {kPanTag, kZoomTag, kOrbitTag, kLookTag, kZoomWindowButtonTag}) {
    SCOPED_TRACE(tag);
    click(onBar(tag));
    EXPECT_TRUE(host.isActiveTool(tag));
    // Near the upper left corner of the 24-pixel icon, where the lit ground is looked for instead
    // of the picture in the middle.
    EXPECT_TRUE(isLit(pointer() + Vector2(-11, 11)));
    look("chosen");
    const CameraParameters start = host.camera();
    // Off the bar and into the scene, so that the drag goes to the chosen tool.
    moveTo({260, 260});
    drag({60, -50});
    EXPECT_NE(host.camera(), start);
  }
}

TEST_F(WidgetsOnScreen, TheRestingBarShowsOverDarkScenes) {
  Display::setBackgroundColor(0, 0, 0, 1);
  moveTo({20, 20});
  settle();
  look("rest");
  const Picture picture = pictureOf(viewer);
  for (const int tag : {kPanTag, kZoomTag, kOrbitTag, kLookTag, kPreviousViewTag}) {
    const Vector2 middle = onBar(tag);
    int darkest = 255, lightest = 0;
    // Walks a square of 20 by 20 pixels around the middle, row by row: i = 25 is column 5 of row
    // 1, at (-5, -9). A button lost in the black scene would have no spread in green and fail.
    for (int i = 0; i < 20 * 20; ++i) {
      const int green = picture.at(int(middle.x) - 10 + i % 20, int(middle.y) - 10 + i / 20).green;
      darkest = std::min(darkest, green), lightest = std::max(lightest, green);
    }
    EXPECT_GT(lightest, darkest + 40) << tag;
  }
}

TEST_F(WidgetsOnScreen, TheStoryboardPlays) {
  Orbitor::Storyboard board;
  // Orbitor and renderer are set before Create, and the story only after it.
  board.SetOrbitor(manager().GetOrbitor());
  board.SetRenderer(manager().GetRenderer());
  board.Create();
  manager().SetStoryboard(&board);
  auto* sequence = new Orbitor::Sequence;
  sequence->SetName(u"Round the box");
  for (const Vector3& eye : {Vector3(6, 0, 3), Vector3(0, -7, 1)}) {
    lookFrom(eye);
    // Keeps the view that lookFrom has just set, so the shots end at these two eyes.
    auto* shot = new Orbitor::ShotSpecification(host.camera());
    shot->SetName(eye.x > 0 ? u"Side" : u"From the back");
    sequence->AddShot(shot);
  }
  auto* story = new Orbitor::Story;
  story->AddSequence(sequence);
  board.SetStory(story);
  board.SetVisible(true);
  // Away from both shots, so that the final position can only come from playing.
  lookFrom({-5, 7, 4});

  click({70, 90});  // opens the sequence
  moveTo({83, 217});
  look("open");
  click({115, 258});  // plays the story
  EXPECT_TRUE(board.IsPlayingBack() && host.getGyroboxParameters()->displayOnly);
  // At most 20 steps of 0.7 seconds, so a story that never ends fails the check below instead of
  // hanging the test.
  for (int i = 0; i < 20 && board.IsPlayingBack(); ++i) {
    step(0.7);
    if (i == 3) look("playing");
  }
  EXPECT_FALSE(board.IsPlayingBack() || host.getGyroboxParameters()->displayOnly);
  EXPECT_THAT(host.camera().position, IsNear({0, -7, 1}, 1e-6));
  board.Destroy();
  // The board is a local variable, so the manager has to let go of it before the test returns.
  manager().SetStoryboard(nullptr);
}

}  // namespace
}  // namespace krViewing::stage
