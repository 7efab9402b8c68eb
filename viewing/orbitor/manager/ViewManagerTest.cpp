#include "viewing/orbitor/bar/NavigationBar.h"
#include "viewing/orbitor/common/UndoQueue.h"
#include "viewing/orbitor/cube/Gyrobox.h"
#include "viewing/orbitor/manager/ViewManager.h"
#include "viewing/orbitor/storyboard/Storyboard.h"
#include "viewing/orbitor/testing/RandomEvents.h"
#include "viewing/orbitor/testing/TestShotEditor.h"
#include "viewing/orbitor/testing/TestWheel.h"
#include "viewing/orbitor/testing/matchers.h"
#include "viewing/orbitor/tools/RectZoomTool.h"
#include "viewing/orbitor/tools/WalkTool.h"
#include "viewing/orbitor/tools/dragTools.h"

namespace Orbitor {
namespace {

enum ToolId { kOrbit = 15, kPan = 19, kZoom = 21, kZoomWindow = 37, kWalk = 60 };

// Dragged tiles are drawn with copies of their icons.
struct ManagerRenderer : WheelTestRenderer {
  bool RenderDynamicIcon2D(DynamicIcon2D* icon) override {
    return TestRenderer::RenderDynamicIcon2D(icon);
  }
};

// All widgets in a viewport of 1000 x 800. In the end the renderer must have got everything back.
struct Managed : testing::Test {
  Managed() {
    renderer.sceneRadius = host.Parameters().GlobalBoundingRadius = 4;
    manager.SetOrbitor(&host);
    manager.SetRenderer(&renderer);
    manager.SetHelmdial(&wheel);
    manager.SetGyrobox(&cube);
    manager.SetNavigationBar(&bar);
    manager.SetStoryboard(&board);
    manager.AddTool(kOrbit, std::make_unique<OrbitTool>());
    manager.AddTool(kPan, std::make_unique<PanTool>());
    manager.AddTool(kZoomWindow, std::make_unique<RectZoomTool>());
    manager.AddTool(kZoom, std::make_unique<ZoomTool>());
    manager.AddTool(kWalk, std::make_unique<WalkTool>());
    editor.SetStoryboard(&board);
    board.SetShotEditor(&editor);
    board.SetUndoQueue(&undo);
    EXPECT_TRUE(manager.Create());
    manager.SetViewportSize(1000, 800);
    manager.Refresh();
    manager.OnMouseMove(500, 400);
  }
  ~Managed() override {
    EXPECT_TRUE(manager.Destroy());
    renderer.ApplyTextureUsage();
    EXPECT_TRUE(renderer.loaded.empty() && renderer.icons.empty());
    EXPECT_FALSE(Operates(OperationType::AllOperations) || host.IsShotActive());
    EXPECT_EQ(host.clock.RunningTimers(), 0);
  }

  void Frame(double seconds = 0.02) {
    host.Frame(seconds);
    renderer.drawn = {};
    manager.OnDraw();
  }
  bool Operates(OperationType type) { return host.IsOperationActive(type); }

  TestHost host;
  ManagerRenderer renderer;
  Helmdial wheel;
  Gyrobox cube;
  NavigationBar bar;
  UndoQueue undo;
  TestShotEditor editor;
  Storyboard board;
  ViewManager manager;
};

TEST_F(Managed, ToolsAndTheWheelTakeTurnsButNotDuringADrag) {
  std::unique_ptr<Tool> spare = std::make_unique<DummyTool>();
  EXPECT_FALSE(manager.AddTool(0, std::move(spare)) || manager.AddTool(kPan, std::move(spare)));
  EXPECT_TRUE(spare && !manager.SetActiveTool(99));

  wheel.SetActiveWheel(Helmdial::TWO_D);
  EXPECT_TRUE(manager.SetActiveTool(kOrbit));
  EXPECT_EQ(wheel.GetActiveWheel(), Helmdial::NO_WHEEL);
  EXPECT_TRUE(manager.OnLeftMouseDown(500, 400) && manager.WantCursorWrapping());
  EXPECT_FALSE(manager.SetActiveTool(kPan) || manager.RemoveTool(kOrbit));
  manager.OnLeftMouseUp(500, 400);
  wheel.SetActiveWheel(Helmdial::TWO_D);
  EXPECT_EQ(manager.GetActiveTool(), 0);
  EXPECT_TRUE(manager.RemoveTool(kOrbit));
}

TEST_F(Managed, TheCubeMakesWayForTheRibbonAndTheBarFollowsIt) {
  using enum GyroboxParameters::Location;
  const struct {
    GyroboxParameters::Location location;
    int ribbonWidth;
    Vector2 cubeCenter;
    Toolbar::Position position;
    double barOffset;
  } cases[] = {{TopRight, 800, {940, 740}, Toolbar::TopRight, 120},
               {TopRight, 900, {940, 690}, Toolbar::TopRight, 170},
               {TopLeft, 100, {60, 690}, Toolbar::TopLeft, 170},
               {BottomRight, 900, {940, 60}, Toolbar::BottomRight, 120}};
  manager.SetRibbonVisible(true);
  for (const auto& c : cases) {
    cube.GetParameters().location = c.location;
    EXPECT_TRUE(manager.SetRibbonSize(c.ribbonWidth, 50));
    EXPECT_EQ(manager.GetGyroboxBounds().center, c.cubeCenter) << &c - cases;
    EXPECT_EQ(bar.GetToolbar()->GetPosition(), c.position);
    EXPECT_EQ(bar.GetToolbar()->GetCornerOffset().y, c.barOffset) << &c - cases;
  }
}

TEST_F(Managed, RibbonAndCubeKeepAPressFromTheToolAndOnACleanScreenLeaveItToTheHost) {
  manager.SetActiveTool(kPan);
  manager.SetRibbonSize(200, 50);
  manager.SetRibbonVisible(true);
  for (const bool clean : {false, true}) {
    manager.SetCleanScreen(clean);
    for (const int x : {100, 946}) {
      manager.OnMouseMove(x, 760);
      EXPECT_EQ(manager.OnLeftMouseDown(x, 760), !clean) << x;
      EXPECT_FALSE(Operates(OperationType::Pan));
      manager.OnLeftMouseUp(x, 760);
    }
  }
}

TEST_F(Managed, APressOnTheCubeOrTheGripEndsAlsoOnAScreenThatWasCleanedMeanwhile) {
  manager.SetNavigationBarLinkedToGyrobox(false);
  for (int i = 0; i < 3; ++i) Frame(1);
  const auto& items = bar.GetToolbar()->GetItems();
  const auto* grip = std::ranges::find(items, NavigationBar::GripTag, &ToolbarItem::GetTag);
  for (const bool onGrip : {true, false}) {
    manager.SetCleanScreen(false);
    const Vector2 at = onGrip ? grip->GetBounds().center - Vector2(5, 0) : Vector2(946, 746);
    manager.OnMouseMove(at.x, at.y);
    EXPECT_TRUE(manager.OnLeftMouseDown(at.x, at.y)) << onGrip;
    manager.SetCleanScreen(true);
    manager.OnLeftMouseUp(at.x, at.y);
    EXPECT_FALSE(manager.OnMouseMove(500, 400)) << onGrip;
  }
}

TEST_F(Managed, TheRightButtonOpensNoMenuDuringADrag) {
  wheel.SetActiveWheel(Helmdial::TWO_D);
  Frame();
  for (const bool dragging : {false, true}) {
    if (dragging) manager.OnLeftMouseDown(500, 400);
    manager.OnRightMouseDown(500, 400);
    EXPECT_EQ(manager.OnRightMouseUp(500, 400), !dragging);
  }
}

TEST_F(Managed, NeitherWheelNorToolTakesThePressOfAWalkThatIsRecorded) {
  for (const bool withWheel : {true, false}) {
    withWheel ? wheel.SetActiveWheel(Helmdial::TWO_D) : void(manager.SetActiveTool(kPan));
    EXPECT_TRUE(board.BeginRecordWalk());
    Frame();
    manager.OnLeftMouseDown(500, 400);
    EXPECT_TRUE(Operates(OperationType::Fly) && !Operates(OperationType::Pan)) << withWheel;
    manager.OnLeftMouseUp(500, 400);
    EXPECT_FALSE(board.IsRecordingWalk());
  }
}

TEST_F(Managed, TheMiddleButtonPansAndWithShiftOrbitsWhileAWheelIsOpen) {
  EXPECT_FALSE(manager.OnMiddleMouseDown(500, 400));
  manager.OnMiddleMouseUp(500, 400);
  wheel.SetActiveWheel(Helmdial::FULL_NAVIGATION);
  manager.OnMouseMove(510, 420);
  Frame();

  EXPECT_TRUE(manager.OnMiddleMouseDown(510, 420) && Operates(OperationType::Pan));
  EXPECT_FALSE(manager.OnLeftMouseDown(510, 420) || wheel.IsVisible());
  manager.OnLeftMouseUp(510, 420);
  manager.OnKeyDown(KeyID::Shift);
  EXPECT_TRUE(Operates(OperationType::Orbit) && !Operates(OperationType::Pan));
  manager.OnKeyUp(KeyID::Shift);
  EXPECT_TRUE(Operates(OperationType::Pan) && !Operates(OperationType::Orbit));
  manager.OnMouseMove(310, 320);
  Frame();
  EXPECT_TRUE(manager.OnMiddleMouseUp(310, 320) && wheel.IsVisible());
  EXPECT_EQ(wheel.GetActiveTrackMenu()->GetRegionMap()->GetPosition(), Vector2(300, 300));
}

// The frames of large models are slow, and a whole drag may fit into one.
TEST_F(Managed, ADragBetweenTwoFramesMovesTheViewAsFarAsASlowOne) {
  const CameraParameters start = host.camera;
  const auto eyeAfterDrag = [&](int tool, bool slow) {
    host.camera = start;
    tool ? void(manager.SetActiveTool(tool)) : wheel.SetActiveWheel(Helmdial::FULL_NAVIGATION);
    manager.OnMouseMove(500, 400);
    Frame();
    tool ? manager.OnLeftMouseDown(500, 400) : manager.OnMiddleMouseDown(500, 400);
    for (int i = 1; i <= 40; ++i) {
      manager.OnMouseMove(500 - 2 * i, 400 - i);
      if (slow) Frame();
      if (!tool && i == 20) manager.OnKeyDown(KeyID::Shift);  // turns the pan into an orbit
    }
    tool ? manager.OnLeftMouseUp(420, 360) : manager.OnMiddleMouseUp(420, 360);
    manager.OnKeyUp(KeyID::Shift);
    Frame(1);
    return host.camera.position;
  };
  for (const int tool : {int(kOrbit), int(kPan), int(kZoom), 0}) {
    const Vector3 slow = eyeAfterDrag(tool, true);
    EXPECT_GT((slow - start.position).Length(), 0.5) << tool;
    EXPECT_THAT(eyeAfterDrag(tool, false), IsNear(slow)) << tool;
  }
}

TEST_F(Managed, AWalkerStopsWhereTheUserSeesHim) {
  manager.SetActiveTool(kWalk);
  manager.OnLeftMouseDown(500, 400);
  manager.OnMouseMove(500, 700);
  for (int i = 0; i < 3; ++i) Frame();
  const CameraParameters seen = host.camera;
  EXPECT_LT(seen.position.z, 9.99);
  host.clock.Advance(0.5);  // in a slow frame
  manager.OnKeyDown(KeyID::Shift);
  manager.OnLeftMouseUp(500, 700);
  EXPECT_EQ(host.camera, seen);
}

TEST_F(Managed, APressInTheSameFrameLosesNoTurnOfTheMouseWheel) {
  wheel.SetActiveWheel(Helmdial::FULL_NAVIGATION);
  Frame();
  for (const auto press : {&ViewManager::OnLeftMouseDown, &ViewManager::OnMiddleMouseDown}) {
    const double before = host.camera.position.z;
    EXPECT_TRUE(manager.OnMouseWheel(500, 400, 1200));
    (manager.*press)(500, 400);
    EXPECT_LT(host.camera.position.z, 0.8 * before);
    manager.OnLeftMouseUp(500, 400);
    manager.OnMiddleMouseUp(500, 400);
    Frame(1);
  }
}

TEST_F(Managed, APressEndsTheZoomOfTheMouseWheelAndItsDragGoesOn) {
  wheel.SetActiveWheel(Helmdial::TWO_D);  // whose hub pans
  Frame();
  EXPECT_TRUE(manager.OnMouseWheel(500, 400, 120));
  Frame();
  EXPECT_NE(host.camera.position.z, 10);
  EXPECT_TRUE(manager.OnLeftMouseDown(500, 400));
  Frame(1);
  manager.OnMouseMove(600, 400);
  Frame();
  EXPECT_TRUE(Operates(OperationType::Pan) && host.camera.position.x < -0.1);
}

TEST_F(Managed, APressEndsATurnOfTheViewAndTheDragGoesOnFromWhatIsSeen) {
  const CameraParameters start = host.camera;
  for (const int tool : {int(kOrbit), int(kPan), int(kZoom), int(kZoomWindow), int(kWalk), 0}) {
    host.camera = start;
    tool ? void(manager.SetActiveTool(tool)) : wheel.SetActiveWheel(Helmdial::TWO_D);  // it pans
    Frame();
    host.BeginShot(ViewAlignShotParameters{.directions = {true}, .duration = 1});
    for (int i = 0; i < 3; ++i) Frame(0.2);
    const Vector3 seen = host.camera.position;
    EXPECT_GT((seen - start.position).Length(), 1);
    EXPECT_TRUE(manager.OnLeftMouseDown(500, 400)) << tool;
    for (int i = 0; i < 3; ++i) Frame(0.5);
    EXPECT_THAT(host.camera.position, IsNear(seen)) << tool;
    manager.OnLeftMouseUp(500, 400);
    for (int i = 0; i < 3; ++i) Frame(1);
  }
}

TEST_F(Managed, ASecondClickOnTheArrowsOfTheCubeLeavesItsTurnAlone) {
  manager.SetActiveTool(kOrbit);
  manager.OnMouseMove(990, 790);
  Frame();
  host.BeginShot(ViewAlignShotParameters{.directions = {true}, .duration = 1});
  Frame(0.2);
  ASSERT_TRUE(cube.IsMouseInRegion() && !cube.IsMouseOnPart());
  manager.OnLeftMouseDown(990, 790);
  manager.OnLeftMouseUp(990, 790);
  EXPECT_TRUE(host.IsShotActive());
  for (int i = 0; i < 3; ++i) Frame(1);
}

TEST_F(Managed, AToolKnowsTheKeysThatAreHeldWhenItIsChosen) {
  const auto click = [&] {
    manager.SetActiveTool(kZoom);
    manager.OnLeftMouseDown(500, 400);
    manager.OnLeftMouseUp(500, 400);
    manager.SetActiveTool(kPan);
    for (int i = 0; i < 3; ++i) Frame(1);
    return host.camera.position.z;
  };
  manager.OnKeyDown(KeyID::Shift);
  const double out = click();
  EXPECT_GT(out, 10);
  manager.OnKeyUp(KeyID::Shift);
  EXPECT_LT(click(), out);
}

TEST_F(Managed, EachCommandIsOneElementOfTheHistory) {
  host.Parameters().GlobalBoundingRadius = 40;  // the history drops views that show nothing
  host.camera.position = {0, 10, 0};
  host.camera.up = {1, 0, 0};
  const CameraParameters start = host.camera;
  EXPECT_TRUE(manager.LevelCamera());
  host.Settle();
  EXPECT_THAT(host.camera.target, IsNear({10, 10, 0}));
  EXPECT_THAT(host.camera.up, IsNear({0, 1, 0}));

  EXPECT_TRUE(manager.RestoreCenter({1, 2, 3}));
  for (int i = 0; i < 3; ++i) Frame(0.3);
  EXPECT_TRUE(manager.FitAllToView());  // cuts that one short
  host.Settle();
  const RewindHistory& history = *manager.GetRewindHistory();
  ASSERT_EQ(history.GetElementCount(), 4);
  CameraParameters first, last;
  history.GetElementCamera(0, first);
  history.GetElementCamera(3, last);
  EXPECT_EQ(std::pair(first, last), std::pair(start, host.camera));
  manager.FitAllToView();  // still plays at the end
}

TEST_F(Managed, CubeAndBarComeBackFromAStoryAsTheyWere) {
  ShotSpecification shot(host.camera);
  Storyboard ofAnotherDocument;
  for (const bool onlyShows : {false, true}) {
    bool& displayOnly = cube.GetParameters().displayOnly = onlyShows;
    for (Storyboard* const next : {&board, &ofAnotherDocument}) {
      manager.SetStoryboard(&board);
      board.PlaybackSingleShot(&shot);
      EXPECT_TRUE(displayOnly && bar.GetToolbar()->IsDisabled());
      manager.SetStoryboard(next);
      EXPECT_EQ(displayOnly, next == &board || onlyShows);
      board.StopPlayback();
      EXPECT_EQ(displayOnly, onlyShows);
      EXPECT_FALSE(bar.GetToolbar()->IsDisabled());
    }
  }
  manager.SetStoryboard(&board);
}

TEST_F(Managed, RandomEventsLeaveAUsableCameraAndNothingOpen) {
  RandomEvents events(host, 33);
  int &x = events.x, &y = events.y;
  using Handler = bool (ViewManager::*)(int, int);
  const std::tuple<Handler, Handler, int> buttons[] = {
      {&ViewManager::OnLeftMouseDown, &ViewManager::OnLeftMouseUp, 8},
      {&ViewManager::OnMiddleMouseDown, &ViewManager::OnMiddleMouseUp, 1},
      {&ViewManager::OnRightMouseDown, &ViewManager::OnRightMouseUp, 1}};
  for (const auto& [press, release, weight] : buttons) {
    const auto play = [&](Handler handler) { return [&, handler] { (manager.*handler)(x, y); }; };
    events.Add("press", weight, play(press));
    events.Add("release", weight + 2, play(release));
    events.OnLetGo(play(release));
  }
  events.Add("move", 30, [&] {
    events.MovePointer();
    if (events.Chance(0.05)) x = events.Int(900, 1000), y = events.Int(550, 800);  // cube and bar
    if (events.Chance(0.03)) x = events.Int(20, 250), y = events.Int(20, 270);     // storyboard
    manager.OnMouseMove(x, y);
  });
  events.Add("mouse wheel", 3, [&] { manager.OnMouseWheel(x, y, 120 * events.Int(-2, 2)); });
  events.Add("key", 6, [&] {
    const KeyID key{events.Int(0, 12)};
    events.Chance(0.5) ? manager.OnKeyDown(key) : manager.OnKeyUp(key);
  });
  events.Add("draw", 20, [&] { Frame(0); });
  const auto newStory = [&] {
    auto* story = new Story;
    story->AddSequence(new Sequence);
    for (int i = 0; i < 3; ++i)
      story->GetFirstSequence()->AddShot(new ShotSpecification(host.camera));
    board.SetStory(story);
  };
  const std::function<void()> changes[] = {
      [&] { wheel.SetActiveWheel(Helmdial::WheelType(events.Int(0, 6))); },
      [&] {
        manager.SetActiveTool(
            std::array<int, 6>{0, kOrbit, kPan, kZoom, kZoomWindow, kWalk}[events.Int(0, 5)]);
      },
      [&] { manager.SetGyroboxVisible(events.Chance(0.8)); },
      [&] { manager.SetNavigationBarVisible(events.Chance(0.8)); },
      [&] { manager.SetNavigationBarLinkedToGyrobox(events.Chance(0.8)); },
      [&] { manager.SetCleanScreen(events.Chance(0.2)); },
      [&] { board.SetVisible(events.Chance(0.7)); },
      [&] { events.Chance(0.5) ? manager.FitAllToView() : manager.LevelCamera(); },
      [&] {
        const bool tiny = events.Chance(0.2);
        manager.SetViewportSize(tiny ? 0 : 1000, tiny ? 0 : 800);
        manager.Refresh();
      },
      [&] { events.Chance(0.5) ? undo.Undo() : undo.Redo(); },
      [&] { events.Chance(0.5) ? editor.RecordWalk() : editor.PreviewShot(false); },
      newStory};
  events.Add("change", 4, [&] { changes[events.Int(0, std::size(changes) - 1)](); });
  events.OnLetGo([&] {
    board.StopPlayback();
    EXPECT_FALSE(cube.IsDragActive() || bar.IsMouseDownOnItem() || wheel.IsDragActive() ||
                 board.DraggingStoryBoardItem());
    for (int i = 0; i < 3; ++i) Frame(1);  // the zoom of the mouse wheel ends by itself
  });
  events.Run(100'000);
}

}  // namespace
}  // namespace Orbitor
