/*
 * Plays pointer, key and clock input against a whole Helmdial with a test host and a test
 * renderer, and checks the camera, the icons drawn and the reports to the observers. Most tests
 * share the Wheels fixture: PointAt shows a wheel with the pointer on a named wedge, Press,
 * MoveBy, Release, Click and Drag act at the pointer (x, y), and Frame and Settle let time pass.
 * The last two tests build their own Helmdial, since they need other renderers. Expected positions
 * rest on a camera that starts 10 from the origin on the z axis and a model surface 4 from it.
 */
#include "viewing/orbitor/testing/TestWheel.h"
#include "viewing/orbitor/testing/matchers.h"

namespace Orbitor {
namespace {

using enum Helmdial::WheelType;
using testing::ElementsAre;

// Adds itself on construction and removes itself on destruction, so it has to be declared after
// the wheel and go before it. Keys are left out of the lines, which thus hold just the events of
// wheels, wedges and the welcome menu.
struct Log : HelmdialObserver {
  explicit Log(Helmdial& wheel) : HelmdialObserver(&wheel) { wheel.AddObserver(this); }
  ~Log() override { GetHelmdial()->RemoveObserver(this); }
  void Note(const std::string& what, int number) { lines.push_back(what + std::to_string(number)); }

  void OnWheelActivated(Helmdial::WheelType type) override { Note("wheel ", type); }
  void OnWheelClosed() override { lines.push_back("closed"); }
  void OnRegionClicked(int id) override { Note("click ", id); }
  void OnRegionDragBegin(int id) override { Note("drag ", id); }
  void OnRegionDragEnd() override { lines.push_back("drop"); }
  void OnKeyDown(KeyID) override {}
  void OnKeyUp(KeyID) override {}
  void OnWelcomeClicked(int choice) override { Note("choice ", choice); }
  void OnWelcomeDismissed() override { lines.push_back("dismissed"); }
  void OnWelcomeEnter() override { lines.push_back("enter"); }
  void OnWelcomeLeave() override { lines.push_back("leave"); }

  std::vector<std::string> lines;
};

struct Wheels : TestWheel {
  // Needs a wheel to be shown; the menu is used untested.
  int ActiveId() { return wheel.GetActiveTrackMenu()->GetActiveRegion()->id; }
  bool Operates(OperationType type) { return host.IsOperationActive(type); }
};

// What a drag to the right and up has made of the host's first camera.
bool didItsWork(std::string_view word, const CameraParameters& start, const CameraParameters& c) {
  // The camera still looks straight down the z axis, as it did at the start.
  const bool sameView = (c.ToTarget().Normalized() - Vector3(0, 0, -1)).Length() < 1e-9;
  const Vector3 move = c.position - start.position;
  // The camera swings to the left but keeps its distance of 10 from the origin.
  if (word == "Orbit") return move.x < -1 && std::abs(c.position.Length() - 10) < 1e-9;
  // The camera moves against the drag, so the scene follows the pointer.
  if (word == "Pan") return sameView && move.x < -0.1 && move.y < -0.1 && move.z == 0;
  // The camera stays where it is and turns to the right and up.
  if (word == "Look") return move.Length() < 1e-9 && c.target.x > 1 && c.target.y > 1;
  if (word == "Walk") return move.z < 0 && std::abs(move.y) < 1e-9 && c.ToTarget().x > 0;
  if (word == "Up/down") return sameView && move.y > 0 && move.x == 0 && move.z == 0;
  // The pivot lands on the surface, 4 from the origin, and the camera looks at it without turning.
  if (word == "Center")
    return sameView && move.x > 1 && c.target == c.pivot && std::abs(c.pivot.Length() - 4) < 1e-9;
  // What is left gets here, so the caller has to skip the words that move no camera.
  return sameView && move.z < -1 && c.orthoWidth < start.orthoWidth / 2;  // Zoom and Forward
}

TEST_F(Wheels, EachWedgeDoesItsWorkAndRewindBringsBackTheVeryCamera) {
  for (int projection : {CameraParameters::Perspective, CameraParameters::Orthographic}) {
    host.camera.projection = projection;
    // Taken after the projection is set, because the rewound camera must equal it in full.
    const CameraParameters start = host.camera;
    for (unsigned i = 0; i < Helmdial::kWheelCount; ++i)
      for (const WedgeShape& wedge : kWheelShapes[i].wedges) {
        const std::string_view word = wedge.word;
        if (word == "Rewind" || word == "Close" || word == "Menu") continue;
        SCOPED_TRACE(testing::Message() << word << " on wheel " << i << ", view " << projection);
        x = 540, y = 420;
        PointAt(Helmdial::WheelType(i), word);
        // The first icon drawn is the wheel itself, in the picture that highlights the wedge.
        EXPECT_EQ(renderer.drawn.resourceIcons.at(0).GetTextureResourceID(), wedge.picture);
        Drag(60, 60);
        EXPECT_TRUE(didItsWork(word, start, host.camera)) << testing::PrintToString(host.camera);
        EXPECT_TRUE(wheel.GetActiveTrackMenu()->GetVisible());
        // The view before the move and the one after it. It stays at two in each round, as the
        // move after a rewind takes the place of the one undone.
        EXPECT_EQ(wheel.GetHistory()->GetElementCount(), 2);

        PointAt(Helmdial::WheelType(i), "Rewind");
        Click();
        Settle();
        // Compares exactly and stops the test on failure, since the later wedges start from this
        // camera.
        ASSERT_EQ(host.camera, start);
        EXPECT_TRUE(wheel.GetActiveTrackMenu()->GetVisible());
      }
  }
}

TEST_F(Wheels, TheButtonsActAtTheReleaseWhereverThePointerIs) {
  for (auto type : {VIEW_OBJECT, TOUR_BUILDING, FULL_NAVIGATION, TWO_D}) {
    PointAt(type, "Menu");
    // The press is on Menu and the release 200 pixels away, yet the menu opens, as the list below
    // shows.
    Drag(200, 0);
    PointAt(type, "Close");
    Release();  // of a press that went elsewhere
    EXPECT_EQ(wheel.GetActiveWheel(), type);
    // Now the press is on Close, so the release closes the wheel although the pointer has left it.
    Drag(-200, 0);
    EXPECT_EQ(wheel.GetActiveWheel(), NO_WHEEL);
    // A closed wheel holds no textures.
    EXPECT_TRUE(renderer.loaded.empty());
  }
  // The hostMenu numbers from kLayouts, in the order of the loop.
  EXPECT_THAT(renderer.menus, ElementsAre(MenuID{1}, MenuID{0}, MenuID{2}, MenuID{3}));
  EXPECT_EQ(renderer.drawn.dynamicIcons.size(), 1u) << "the message that it has closed";
  // The message lasts three seconds.
  Frame(3);
  EXPECT_TRUE(renderer.drawn.dynamicIcons.empty());
}

TEST_F(Wheels, APressOnTheHubGoesToTheWedgeThatItIsDraggedOnto) {
  // Tells the wheel where the pointer is, so that it opens there.
  MoveBy(0, 0);
  wheel.SetActiveWheel(MINI_VIEW_OBJECT);
  Frame();
  Press();
  MoveBy(12, 0);
  MoveBy(100, 0);
  EXPECT_TRUE(Operates(OperationType::Orbit));
  Release();
  Frame();
  // The wheel has come along: its centre is 12 pixels behind the pointer, as it was after the
  // first move.
  EXPECT_EQ(renderer.drawn.resourceIcons.at(0).GetPosition(), Vector2(x - 12, y));
}

TEST_F(Wheels, ModifiersHandAPressToTheAlternateAndBack) {
  using enum OperationType;
  // With the scene kept upright, SwapAlternates would skip the roll and Shift would leave Orbit in
  // use.
  wheel.GetParameters().keepSceneUpright = false;
  for (auto type : {FULL_NAVIGATION, MINI_VIEW_OBJECT, MINI_FULL_NAVIGATION}) {
    PointAt(type, "Orbit");
    Press();
    wheel.OnKeyDown(KeyID::Shift);
    Frame();
    EXPECT_TRUE(Operates(Roll) && !Operates(Orbit));
    EXPECT_EQ(renderer.drawn.resourceIcons.at(0).GetPosition(), Vector2(500, 400)) << "the dial";
    wheel.OnKeyUp(KeyID::Shift);
    wheel.OnKeyDown(KeyID::Ctrl);
    // Ctrl hands the press to the pivot region, which puts the pivot on the surface under the
    // pointer.
    EXPECT_NEAR(host.camera.pivot.Length(), 4, 1e-9);
    MoveBy(300, 0);
    EXPECT_EQ(renderer.GetCursorID(), CursorID::OffModel);
    wheel.OnKeyUp(KeyID::Ctrl);
    // The pointer has left the model, so giving up the key there brings back the old pivot.
    EXPECT_TRUE(Operates(Orbit) && host.camera.pivot == Vector3::Zero);
    Release();
    // Goes back over the model for the next wheel.
    MoveBy(-300, 0);
  }
  for (auto type : {FULL_NAVIGATION, MINI_TOUR_BUILDING, MINI_FULL_NAVIGATION}) {
    PointAt(type, "Walk");
    Press();
    // The press has sent the pointer to the mark of the walk.
    EXPECT_EQ(renderer.pointer, Vector2(500, 160));
    wheel.OnKeyDown(KeyID::Shift);
    EXPECT_TRUE(Operates(Height) && !Operates(Fly));
    wheel.OnKeyUp(KeyID::Shift);
    EXPECT_TRUE(Operates(Fly) && renderer.pointer == Vector2(x, y));
    wheel.OnKeyDown(KeyID::Shift);
    // The release comes before the key does, and still the next wheel has to begin with Walk and
    // not with its alternate.
    Release();
    wheel.OnKeyUp(KeyID::Shift);
  }
}

TEST_F(Wheels, ShiftBeforeTheFirstMoveMakesAWindowZoomAndAClickWithItZoomsOut) {
  wheel.GetParameters().clickToZoom = true;
  x = 450, y = 360;
  PointAt(FULL_NAVIGATION, "Zoom");
  Press();
  wheel.OnKeyDown(KeyID::Shift);
  MoveBy(100, 80);
  EXPECT_FALSE(Operates(OperationType::Zoom) || host.IsShotActive() || wheel.WantCursorWrapping());
  Release();
  Settle();
  // The window is centred on the middle of the view and a tenth of its size. The distance of 6 to
  // the surface shrinks to 0.6, which puts the camera at 4.6.
  EXPECT_THAT(host.camera.position, IsNear({0, 0, 4.6}));
  MoveBy(-50, -40);
  PointAt(FULL_NAVIGATION, "Zoom");
  Click();
  Settle();
  // Shift is still down, so the click zooms out, by half as much again: 0.6 becomes 0.9 and the
  // camera stands at 4.9.
  EXPECT_THAT(host.camera.position, IsNear({0, 0, 4.9}));
  const Vector3 pivot = host.camera.pivot;
  MoveBy(3, 0);
  EXPECT_TRUE(host.camera.pivot == pivot && !wheel.GetPivotBall()->IsVisible()) << "only hovering";
}

TEST_F(Wheels, ForwardStepsOnAClickAndKeepsTheSceneInReach) {
  x = 500, y = 400;
  PointAt(TOUR_BUILDING, "Forward");
  Click();
  // Set after the click, so it limits the drag that follows.
  host.Parameters().GlobalBoundingRadius = 6;
  Settle();
  EXPECT_THAT(host.camera.position, IsNear({0, 0, 8}));
  Drag(0, -390);
  EXPECT_THAT(host.camera.position, IsNear({0, 0, 12})) << "twice the radius of the scene";
  // Off the model there is nothing to go forward to, so the press starts no operation.
  x = 900;
  PointAt(TOUR_BUILDING, "Forward");
  Press();
  EXPECT_TRUE(renderer.GetCursorID() == CursorID::OffModel && !Operates(OperationType::Zoom));
  EXPECT_TRUE(host.GetParameterOverrides().IsEmpty());
}

TEST_F(Wheels, RewindScrubsAndQuickClicksAllCount) {
  std::vector<CameraParameters> views{host.camera};
  for (const char* word : {"Orbit", "Zoom", "Pan"}) {
    PointAt(FULL_NAVIGATION, word);
    Drag(10, 10);
    views.push_back(host.camera);
  }
  PointAt(FULL_NAVIGATION, "Rewind");
  Press();
  // Three pixels are too few to open the timeline.
  MoveBy(-3, 0);
  EXPECT_FALSE(wheel.GetHistory()->IsTimelineOpen());
  MoveBy(-64, 0);
  Release();
  // One step back. Thumbnails are 64 pixels wide with gaps of 4, so a step is 68 pixels; the
  // pointer has gone 67 and snaps by the one that is missing.
  EXPECT_EQ(host.camera, views[2]);
  EXPECT_EQ(renderer.pointer, Vector2(x - 1, y)) << "on the bracket, which has snapped";
  // The second click comes before the first has settled, and both count: from view 2 back to view
  // 0.
  Click();
  Click();
  Settle();
  EXPECT_EQ(host.camera, views[0]);
  Press();
  Frame(0.25);
  EXPECT_EQ(renderer.drawn.dynamicIcons.size(), 5u) << "four thumbnails and the label";
  // Three steps would be 204 pixels; moving further stops at the newest view.
  MoveBy(300, 0);
  EXPECT_EQ(host.camera, views[3]);
}

TEST_F(Wheels, TheWalkSpeedStepsAndABoostComesBackToIt) {
  double& speed = wheel.GetParameters().walkSpeed;
  // The last step would reach 0 and is held at the lower limit of 0.1.
  for (double expected : {0.8, 0.6, 0.5, 0.4, 0.3, 0.2, 0.1, 0.1}) {
    wheel.DecrementWalkSpeed();
    EXPECT_NEAR(speed, expected, 1e-9);
  }
  for (double expected : {0.2, 0.3, 0.4, 0.5, 0.6, 0.8, 1.0, 1.3, 1.7}) {
    wheel.IncrementWalkSpeed();
    EXPECT_NEAR(speed, expected, 1e-9);
  }
  PointAt(FULL_NAVIGATION, "Walk");
  wheel.OnKeyDown(KeyID::Boost);
  Press();
  wheel.OnKeyUp(KeyID::Boost);  // which went down before the walk
  wheel.OnKeyUp(KeyID{10});
  for (int i = 0; i < 20; ++i) wheel.OnKeyDown(KeyID::Boost);
  // Twenty boosts go up to the limit of 50 and no further.
  EXPECT_EQ(host.Parameters().GetFlyMoveMultiplier(), 50);
  Release();
  Settle();
  // One step above the 1.7 that the loop ended with: ceil(21.25 - 0.1) = 22 tenths. The boosts
  // have raised the multiplier but not the setting.
  EXPECT_NEAR(speed, 2.2, 1e-9);
  EXPECT_EQ(host.Parameters().GetFlyMoveMultiplier(), speed);
}

TEST_F(Wheels, TheHintsOfAWalkFadeInOneAfterTheOther) {
  const auto hint = [&] { return renderer.drawn.dynamicIcons.at(0); };
  PointAt(FULL_NAVIGATION, "Walk");
  Press();
  const int first = hint().GetID();
  MoveBy(0, 0);  // far from the mark, to which the press has sent the pointer
  EXPECT_EQ(hint().GetID(), first);
  Settle();
  EXPECT_NE(hint().GetID(), first);
}

TEST_F(Wheels, TheKeyOpensAWheelAtThePointerWhichDragsItAlong) {
  Log log(wheel);
  MoveBy(0, 0);
  wheel.OnKeyUp(KeyID::Wheel);
  Frame();
  const auto center = [&] { return renderer.drawn.resourceIcons.at(0).GetPosition(); };
  EXPECT_EQ(center(), Vector2(540, 420));
  MoveBy(-50, 0);
  // A large wheel has a radius of 64 pixels here, so 50 to the side the pointer is still on it and
  // the wheel stays.
  EXPECT_EQ(center(), Vector2(540, 420));
  MoveBy(300, 0);
  // Once the pointer would leave, the wheel is pulled along with the pointer just inside its rim.
  EXPECT_NEAR(center().x, x - 62, 3);
  Click();
  Drag(1, 0);
  wheel.OnKeyUp(KeyID::Wheel);
  EXPECT_EQ(wheel.GetActiveWheel(), FULL_NAVIGATION) << "after a press";
  wheel.OnKeyDown(KeyID::Up);
  wheel.OnKeyUp(KeyID::Wheel);
  // Wheel 2 is FULL_NAVIGATION and region 6 is Pan. A single closing is reported, as the first
  // press of the wheel key was ignored.
  EXPECT_THAT(log.lines, ElementsAre("wheel 2", "click 6", "drag 6", "drop", "closed"));
}

TEST_F(Wheels, SmallWheelsHoldAWedgeBeyondItsEdgeAndTooltipsComeAndGo) {
  wheel.SetActiveWheel(MINI_VIEW_OBJECT);
  wheel.OnMouseMove(x, y);
  // Puts the pointer 5 to the right of the centre and 14 above it.
  wheel.GetActiveTrackMenu()->SetLocation(x - 5, y - 14);
  const auto texts = [&](double seconds) {
    Frame(seconds);
    return renderer.drawn.dynamicIcons.size();
  };
  EXPECT_EQ(texts(0), 1u) << "the label";
  EXPECT_EQ(texts(2.1), 2u);
  MoveBy(7, -5);
  // The pointer is now 12 to the right and 9 above, and Zoom holds on to it; at 16 and 5 Orbit
  // takes over.
  EXPECT_EQ(ActiveId(), Helmdial::Zoom);
  MoveBy(4, -4);
  EXPECT_EQ(ActiveId(), Helmdial::Orbit);
  EXPECT_EQ(texts(0), 2u);
  EXPECT_EQ(host.clock.RunningTimers(), 1);
  EXPECT_EQ(texts(4.1), 1u);
  // With the tooltip gone the timer has stopped itself, which lets the viewer come to rest.
  EXPECT_EQ(host.clock.RunningTimers(), 0);
  wheel.SetEnabled(false);
  EXPECT_FALSE(wheel.OnLeftMouseDown(x, y));
}

// From the left: nothing, the body, the button for new users, the first item of the form.
struct WelcomeRenderer : WheelTestRenderer {
  std::unique_ptr<PixelIcon2D> CreatePixelIcon(TextureID texture) override {
    // The item has another colour on one of the maps, so the same spot can stand for a different
    // choice in each form.
    const Vector3 item = texture == TextureID{83} ? Vector3(1, 1, 0) : Vector3(0.5, 0, 0.5);
    return MakeMap(512, [&](double x, double, Vector3& color) {
      color = x < 0 ? Vector3(1, 0, 0) : x < 0.5 ? Vector3(0, 0.5, 0) : item;
      return x > -0.5;
    });
  }
};

TEST(Welcome, IsEnteredThroughItsBodyAndOpensTheChosenWheel) {
  TestHost host;
  WelcomeRenderer renderer;
  Helmdial wheel;
  Log log(wheel);
  wheel.SetOrbitor(&host);
  wheel.SetRenderer(&renderer);
  wheel.Create();
  wheel.SetViewportSize(1000, 800);
  wheel.SetWelcomeMenuPosition(100, 20);
  // The welcome menu is drawn last, so its picture is at the back. With its left edge at 100, 150
  // lies in the empty part, 300 on the body, 400 on the button and 550 on the item.
  const auto pictureAt = [&](int x) {
    wheel.OnMouseMove(x, 100);
    wheel.Draw();
    return int(renderer.drawn.resourceIcons.back().GetTextureResourceID());
  };
  const auto click = [&](int x) {
    const bool taken = wheel.OnLeftMouseDown(x, 100);
    wheel.OnLeftMouseUp(x, 100);
    return taken;
  };
  // The pointer has come straight onto the item without crossing the body, so nothing is
  // highlighted and the click is not taken.
  EXPECT_EQ(pictureAt(550), 77);
  EXPECT_FALSE(click(550) || wheel.GetParameters().welcomeSeen);
  // A braced list is evaluated from left to right, so the pointer makes these moves in the order
  // written.
  EXPECT_THAT((std::vector{pictureAt(300), pictureAt(550), pictureAt(150), pictureAt(300)}),
              ElementsAre(78, 79, 77, 78));
  pictureAt(400);
  EXPECT_TRUE(click(400));
  // The button has switched the menu to its other form, which has other pictures.
  EXPECT_EQ(pictureAt(550), 87);
  EXPECT_TRUE(click(550) && wheel.GetParameters().welcomeSeen && !wheel.IsOverWelcome());
  // Choice 8 opens the wheel, and the observers hear that the welcome is dismissed before they
  // hear which wheel it is.
  EXPECT_THAT(log.lines, ElementsAre("enter", "leave", "enter", "choice 3", "choice 8", "dismissed",
                                     "wheel 1"));
  wheel.Destroy();
  EXPECT_TRUE(renderer.loaded.empty());
}

TEST(WheelsWithoutPictures, HaveNoWedgesAndTakeAllInput) {
  TestHost host;
  TestRenderer renderer;
  Helmdial wheel;
  wheel.SetOrbitor(&host);
  wheel.SetRenderer(&renderer);
  // Create succeeds without region maps; the wheels just stay empty.
  EXPECT_TRUE(wheel.Create());
  wheel.SetViewportSize(1000, 800);
  wheel.OnKeyUp(KeyID::Wheel);
  wheel.OnKeyDown(KeyID::Shift);
  // Press, move and drawing have to cope with a wheel that has no regions.
  wheel.OnLeftMouseDown(5, 5);
  wheel.OnMouseMove(9, 9);
  wheel.Draw();
  EXPECT_EQ(wheel.GetActiveTrackMenu()->GetRegion(0), nullptr);
  EXPECT_TRUE(wheel.Destroy() && renderer.icons.empty());
}

}  // namespace
}  // namespace Orbitor
