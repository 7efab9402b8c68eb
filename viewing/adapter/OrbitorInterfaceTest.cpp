#include "krAbsent/SpaceMouse.h"
#include "krTestScreen/TestScreen.h"
#include "viewing/adapter/LumivistSpaceMouse.h"
#include "viewing/adapter/OrbitorNavBarObserver.h"
#include "viewing/adapter/TestNavigation.h"
#include "viewing/orbitor/cube/Gyrobox.h"
#include "viewing/orbitor/hud/PivotBall.h"
#include "viewing/orbitor/storyboard/Storyboard.h"
#include "viewing/window/NativeWindow.h"

namespace krViewing::stage {
namespace {

using Orbitor::IsNear;
using Orbitor::Vector3;
using testing::ElementsAre;

using AdapterLife = Settings;

TEST_F(AdapterLife, DoesNothingBeforeItIsInitialized) {
  OrbitorInterface adapter;
  adapter.setViewportSize(800, 600);
  EXPECT_FALSE(adapter.onMouseDown(0, 0) || adapter.onMouseMove(0, 0) || adapter.onMouseUp(0, 0) ||
               adapter.onMouseRightUp(0, 0) || adapter.onShowHideHelmdial(true));
  adapter.performOperations();
  adapter.draw();
  adapter.onCustomizeNavBar(204);
  adapter.onLockSelection();

  for (const auto& [place, x, yTop] : {std::tuple{-1, 0, 600}, {0, 400, 300}, {1, 800, 0}}) {
    int px, pyTop, pyBottom;
    adapter.getScreenCoords(place, place, px, pyTop, pyBottom, false, true);
    EXPECT_EQ(std::tuple(px, pyTop, pyBottom), std::tuple(x, yTop, 599 - yTop));
  }
}

// KR_VIEWER_ROUNDS asks for a longer run.
TEST_F(AdapterLife, StartsAndEndsInAnyOrderWithItsViewerAndASecondOne) {
  const auto round = [](unsigned choice) {
    const auto chosen = [&] { return std::exchange(choice, choice / 2) % 2; };
    krSupport::ApplicationSettings::instance().setReleaseAllMemory(chosen());
    Host hosts[2];
    auto adapter = std::make_unique<OrbitorInterface>();
    std::unique_ptr<Viewer> viewers[] = {std::make_unique<Viewer>(), std::make_unique<Viewer>()};
    for (const int i : {0, 1}) setUp(*viewers[i], hosts[i], colouredBox().get());
    // On the loop's thread the widgets are drawn, a shot plays and timers run.
    std::atomic<int> frames = 0;
    hosts[0].onEvent = [&, viewer = viewers[0].get()](krInput::Event& event) {
      OrbitorInterface* const own = viewer->getOrbitor();
      if (event.type != krInput::kTime || !own) return;
      if (frames++ == 0) {
        own->enableCube(true);
        own->enableNavBar(true, false);
        own->onFullNavigationWheel();
        own->onLevelCamera();
      }
      viewer->performOrbitorActiveOperations();
      viewer->setActivityStatus(true);
    };
    const bool beforeTheStart = chosen();
    if (beforeTheStart) viewers[0]->setOrbitor(adapter.get());
    ASSERT_TRUE(viewers[0]->runAsynchronous());
    if (!beforeTheStart) viewers[0]->setOrbitor(adapter.get());
    viewers[0]->setActivityStatus(true);
    ASSERT_TRUE(krWindow::eventually([&] { return frames > 1; }));

    ASSERT_TRUE(chosen() || viewers[1]->runAsynchronous());
    if (chosen()) viewers[chosen()]->setOrbitor(adapter.get());
    if (chosen()) viewers[0]->cleanup();
    const std::function<void()> ends[] = {[&] { adapter.reset(); }, [&] { viewers[0].reset(); },
                                          [&] { viewers[1].reset(); }};
    for (const unsigned i : {0, 1, 2}) ends[(choice + i) % 3]();
  };
  useBuiltResources();
  round(0);  // the driver and the singletons keep what they have made at the first start
  const int threads = threadCount(), things = kr::Thing::getNumberOfActiveThings();
  const char* wish = std::getenv("KR_VIEWER_ROUNDS");
  for (int i = 1; i <= (wish ? std::atoi(wish) : 6); ++i) round(i * 37);
  EXPECT_LE(threadCount(), threads);
  EXPECT_EQ(kr::Thing::getNumberOfActiveThings(), things);
}

TEST_F(Navigation, GoesOnFromTheCameraThatTheHostHasNotTakenYet) {
  Camera& shown = *viewer.getCamera(0);
  shown.setVerticalFov(std::numbers::pi / 2);
  shown.setZoomFactor(3);
  viewer.setPointOfInterest({1, 2, 3});
  Orbitor::CameraParameters camera = host.camera();
  EXPECT_NEAR(camera.topFov, 45, 1e-12);
  EXPECT_NEAR(camera.orthoHeight, 6, 1e-12);
  EXPECT_EQ(camera.pivot, Vector3(1, 2, 3));
  EXPECT_EQ(host.getViewManager()->GetPivotBall()->GetPosition(), camera.pivot);

  camera.position = {0, -9, 0};
  host.getCameraOperations()->ApplyCameraParameters(camera);
  shown.setPosition({4, 4, 4});
  EXPECT_EQ(host.camera(), camera);
}

TEST_F(Navigation, TheArrowKeysSlideAtAPaceThatSuitsTheScene) {
  const auto shareSlid = [&](double size) {
    host.setGlobalBoundingBox({{0, 0, 0}, {size, size, size}});
    const Vector3 start = host.camera().position;
    OrbitorOperations& operations = *host.getCameraOperations();
    operations.BeginOperation(Orbitor::OperationType::Slide, 0, 0);
    operations.UpdateOperationParams(0, 1000, Orbitor::OperationType::Slide);
    settle();
    operations.EndOperation(Orbitor::OperationType::Slide);
    step();
    return (host.camera().position - start).Length() / size;
  };
  const double overPart = shareSlid(0.1);
  EXPECT_GT(overPart, 0.1);
  EXPECT_NEAR(shareSlid(5e4), overPart, 1e-6);
}

TEST_F(Navigation, AWalkerRisesAtAPaceThatSuitsTheScene) {
  const auto shareRisen = [&](double size) {
    host.setGlobalBoundingBox({{0, 0, 0}, {size, size, size}});
    const double start = host.camera().position.z;
    OrbitorOperations& operations = *host.getCameraOperations();
    operations.BeginOperation(Orbitor::OperationType::Fly, 280, 240);
    operations.UpdateOperationParams(Orbitor::KeyID::Up, true, Orbitor::OperationType::Fly);
    for (int i = 0; i < 50; ++i) step();
    operations.EndOperation(Orbitor::OperationType::Fly);
    return (host.camera().position.z - start) / size;
  };
  const double overPart = shareRisen(0.1);
  EXPECT_GT(overPart, 0.05);
  EXPECT_NEAR(shareRisen(5e4), overPart, 1e-6);
}

TEST_F(Navigation, RaysGoThroughThePixelInEitherProjectionAndAnyViewport) {
  Camera& shown = *viewer.getCamera(0);
  shown.setZoomFactor(20);
  for (const int viewports : {1, 2})
    for (const bool parallel : {false, true}) {
      viewer.setNumActiveViewports(viewports);
      shown.setOrthographic(parallel);
      Vector3 origin, direction;
      host.getCameraOperations()->CalculateScreenRay(490, 120, host.kWidth, host.kHeight, origin,
                                                     direction);
      const krLinear::Point seen = shown.pointInNDSpace(toPoint(origin + direction));
      EXPECT_NEAR(seen.x, viewports == 1 ? 0.75 : 0.5, 0.01) << viewports << parallel;
      EXPECT_NEAR(seen.y, -0.5, 0.01) << viewports << parallel;
      const Vector3 toTarget = host.camera().ToTarget();
      EXPECT_NEAR(direction.Dot(toTarget), toTarget.Dot(toTarget), 1e-9) << viewports << parallel;
    }
}

TEST_F(Navigation, SidewaysTheViewportUnderThePressCounts) {
  const auto drag = [&](unsigned tool) {  // from a quarter to three quarters of the right viewport
    host.onSetActiveTool(tool, false);
    host.onMouseDown(0.25, -0.01);
    host.onMouseMove(0.75, 0.01);
    step();
    host.onMouseUp(0.75, 0.01);
    for (int i = 0; i < 2; ++i) settle();
  };
  const auto middleOfBox = [&] { return viewer.getCamera(0)->pointInNDSpace({0, 0, 0}).x; };
  viewer.setNumActiveViewports(2);
  step();
  drag(kPanTag);
  EXPECT_NEAR(middleOfBox(), 1, 0.01);
  drag(kZoomWindowTag);
  EXPECT_NEAR(middleOfBox(), 2, 0.02);
}

TEST_F(Navigation, TheViewThatIsMadeTheFrontShowsTheFrontOfTheCube) {
  host.enableCube(true);
  host.onMakeFront();
  step();
  EXPECT_EQ(host.getGyrobox()->GetClosestGeometryPart(), 1);
}

TEST_F(Navigation, ThePreviousViewsComeBackAndTheToolStays) {
  host.onSetActiveTool(kOrbitTag, false);
  std::vector<Orbitor::CameraParameters> views;
  for (const double x : {0.3, -0.5, 0.2, 0.4}) {
    views.push_back(host.camera());
    host.onMouseDown(0, 0);
    host.onMouseMove(x, x / 2);
    step();
    host.onMouseUp(x, x / 2);
    settle();
  }
  for (; !views.empty(); views.pop_back()) {
    host.onSetActiveTool(kPreviousViewTag, true);
    settle();
    EXPECT_THAT(host.camera().position, IsNear(views.back().position));
    EXPECT_THAT(host.camera().up, IsNear(views.back().up));
    EXPECT_TRUE(host.isActiveTool(kOrbitTag));
  }
}

TEST_F(Navigation, ADragGoesOnBeyondTheEdge) {
  const auto moveTo = [&](int px) {
    host.onMouseMove(2.0 * px / host.kWidth - 1, 0);
    return host.getViewManager()->GetMouseX();
  };
  host.onSetActiveTool(kOrbitTag, false);
  EXPECT_TRUE(host.onMouseDown(0, 0));
  EXPECT_EQ(moveTo(1), 0);
  EXPECT_EQ(moveTo(1), 0) << "an event from before the jump";
  EXPECT_EQ(moveTo(548), -10);
  EXPECT_EQ(moveTo(559), 2);
  host.onMouseUp(0, 0);
  EXPECT_EQ(moveTo(1), 1);
}

TEST_F(Navigation, ADragKeepsItsPlaceWhereThePointerJumpsLateOrNever) {
  const auto moveTo = [&](int px) {
    host.onMouseMove(2.0 * px / host.kWidth - 1, 0);
    return host.getViewManager()->GetMouseX();
  };
  host.onSetActiveTool(kOrbitTag, false);
  host.onMouseDown(0, 0);
  EXPECT_EQ(moveTo(559), 560);
  EXPECT_EQ(moveTo(640), 640) << "moves from before the jump, in a slow frame";
  EXPECT_EQ(moveTo(2), 640) << "the jump";
  EXPECT_EQ(moveTo(12), 650);
  EXPECT_EQ(moveTo(1), 638);
  EXPECT_EQ(moveTo(558), 638) << "it jumps";
  EXPECT_EQ(moveTo(5), 643) << "and comes back with the hand, as that of a tablet";
  for (int px = 15; px < 560; px += 10) EXPECT_EQ(moveTo(px), 638 + px) << "all the way";
}

TEST_F(Navigation, ToolsToggleAndFitsLeaveNoTool) {
  host.onSetActiveTool(kConstrainedOrbitTag, true);
  EXPECT_TRUE(host.getNavigationBar()->IsItemSelected(kConstrainedOrbitTag));
  host.onSetActiveTool(kConstrainedOrbitTag, true);
  EXPECT_TRUE(host.isActiveTool(0));

  host.onSetActiveTool(kFitSelectedTag, false);
  EXPECT_TRUE(host.isActiveTool(kFitSelectedTag) && !host.getCameraOperations()->IsActive());
  host.setSomethingIsSelected(true);
  host.SetBoundingBoxSelection({{0, 0, 0}, {2, 4, 4}});
  host.onSetActiveTool(kFitSelectedTag, false);
  settle();
  EXPECT_TRUE(host.isActiveTool(0));
  EXPECT_THAT(host.camera().target, IsNear({1, 2, 2}));

  host.onSetActiveTool(kZoomWindowTag, false);
  host.onMouseDown(-0.2, -0.2);
  host.onMouseMove(0.2, 0.2);
  EXPECT_TRUE(host.onMouseUp(0.2, 0.2));
  EXPECT_TRUE(host.isActiveTool(0));
}

TEST_F(Navigation, TheWheelComesBackAsItWasClosed) {
  const auto shown = [&] { return int(host.getHelmdial()->GetActiveWheel()); };
  EXPECT_TRUE(host.onShowHideHelmdial(true));
  EXPECT_EQ(shown(), 2);
  host.onMiniTourBuildingWheel();
  const std::function<void()> closings[] = {[&] { EXPECT_FALSE(host.onShowHideHelmdial(true)); },
                                            [&] { host.onCloseWheel(); },
                                            [&] { host.onSetActiveTool(kPanTag, false); }};
  for (const auto& close : closings) {
    close();
    EXPECT_EQ(shown(), 8);
    EXPECT_TRUE(host.onShowHideHelmdial(true));
    EXPECT_EQ(shown(), 5);
    EXPECT_TRUE(host.isActiveTool(0));
  }
  host.onMouseRightDown(0, 0);
  host.onMouseRightUp(0, 0);
  EXPECT_EQ(host.getMenuID(), 2u);
  EXPECT_EQ(host.getMenuID(), 8u);
}

TEST_F(Navigation, TheBarIsCustomizedAndTheHostHearsOfHomeAndOfMoves) {
  Orbitor::NavigationBar& bar = *host.getNavigationBar();
  EXPECT_FALSE(bar.IsItemExcluded(kPreviousViewTag) || bar.IsItemEnabled(bar.PlayreelTag));
  for (const unsigned tag : {199, 210, 202, 202, 220}) host.onCustomizeNavBar(tag);
  host.updateNavBarSettings();
  EXPECT_THAT(host.getNavBarParameters()->excludedTags, ElementsAre(kPreviousViewTag));
  EXPECT_TRUE(bar.IsItemExcluded(kPreviousViewTag) && !bar.IsItemExcluded(kPanTag));

  host.onCustomizeNavBar(215);
  EXPECT_FALSE(bar.IsLinkedToGyrobox());
  const Orbitor::CameraParameters before = host.camera();
  host.onGoHome();
  settle();
  EXPECT_THAT(host.messages(), ElementsAre(u"BOOKMARK_HOME"));
  EXPECT_EQ(host.camera(), before);

  host.enableNavBar(true, false);
  host.onCustomizeNavBar(218);
  settle();
  EXPECT_EQ(bar.GetToolbar()->GetPosition(), Orbitor::Toolbar::BottomLeft);
  EXPECT_EQ(host.messages().back(), u"NAVIGATION_BAR_SHOW_HIDE");
}

TEST_F(Navigation, TheChoicesOfAnEarlierDayComeBack) {
  using enum Orbitor::GyroboxParameters::Location;
  host.enableCube(true);
  host.onCustomizeNavBar(202);
  const std::tuple<unsigned, int, int> places[] = {{217, TopRight, Orbitor::Toolbar::Right},
                                                   {218, BottomLeft, Orbitor::Toolbar::Left}};
  for (const auto& [place, corner, edge] : places) {
    for (const unsigned tag : {place, 215u}) host.onCustomizeNavBar(tag);
    NavigatedViewer today;
    Orbitor::GyroboxParameters& cube = *today.host.getGyroboxParameters();
    cube.location = TopLeft;  // where this host has it at first
    today.host.updateNavBarSettings();
    EXPECT_EQ(cube.location, TopLeft);

    *today.host.getNavBarParameters() = *host.getNavBarParameters();
    today.host.updateNavBarSettings();
    const Orbitor::NavigationBar& bar = *today.host.getNavigationBar();
    EXPECT_TRUE(bar.IsItemExcluded(kPanTag) && !bar.IsLinkedToGyrobox());
    EXPECT_EQ(cube.location, corner);
    EXPECT_FALSE(cube.enabled);  // this host has none today
    EXPECT_EQ(bar.GetToolbar()->GetPosition(), edge);
  }
}

TEST_F(Navigation, TheBarsButtonForTheStoryboardWorksWhileThereIsOne) {
  const Orbitor::NavigationBar& bar = *host.getNavigationBar();
  Orbitor::Storyboard board;
  host.getViewManager()->SetStoryboard(&board);
  host.updateNavBarSettings();
  EXPECT_TRUE(bar.IsItemEnabled(bar.PlayreelTag) && !bar.IsItemSelected(bar.PlayreelTag));
  Orbitor::Storyboard shown;
  shown.SetVisible(true);
  host.getViewManager()->SetStoryboard(&shown);
  EXPECT_TRUE(bar.IsItemSelected(bar.PlayreelTag));
  host.getViewManager()->SetStoryboard(nullptr);
  EXPECT_FALSE(bar.IsItemEnabled(bar.PlayreelTag));
}

TEST_F(Navigation, AHookThatThrowsFindsNothing) {
  struct Throwing : OrbitorInterface {
    bool intersect(double, double, krLinear::Point&) override { throw 1; }
  } adapter;
  krLinear::Point hit;
  EXPECT_TRUE(host.doIntersect(280, 240, hit));
  viewer.setOrbitor(&adapter);
  EXPECT_FALSE(adapter.doIntersect(280, 240, hit) || host.getViewer());
}

// Each message of its device stands for the event `next`.
struct Driver : krAbsent::SpaceMouseDriver {
  Driver() { install(this); }
  ~Driver() override {
    install(nullptr);
    EXPECT_FALSE(open);
  }
  int SiInitialize() override { return kOk; }
  void* SiOpen(const char*, void*) override { return open = true, this; }
  void SiClose(void*) override { open = false; }
  int SiGetEvent(void*, const krWindow::Message&, krAbsent::SpaceMouseEvent& event) override {
    event = next;
    return kIsEvent;
  }
  int SiSyncGetFilter(void*, int filter) override { return filters[filter]; }
  int SiSyncSetFilter(void*, int filter, int value) override {
    return filters[filter] = value, kOk;
  }
  int SiSyncGetAxesState(void*, int& state) override { return state = 63, kOk; }

  bool open = false;
  int filters[3] = {0, 1, 1};
  krAbsent::SpaceMouseEvent next;
};

struct SpaceMouse : Driver, Navigation {
  void send(const krAbsent::SpaceMouseEvent& event) {
    next = event;
    const int heard = host.count(krInput::kNative);
    viewer.getNativeWindow()->post(LumivistSpaceMouse::messageNumber());
    ASSERT_TRUE(krWindow::eventually([&] { return step(), host.count(krInput::kNative) > heard; }));
  }
};

TEST_F(SpaceMouse, MovesTheCameraAndKeepsDriverAndBarInStepWithItsMode) {
  const Vector3 start = host.camera().position;
  for (int i = 0; i < 2; ++i) send({.type = 2, .motion = {0, 0, 0, 0, 200, 0}});
  send({.type = 4});
  EXPECT_GT((host.camera().position - start).Length(), 0.01);
  EXPECT_FALSE(host.getCameraOperations()->IsActive());

  send({.type = 1, .pressed = 15, .released = -1});
  settle();
  EXPECT_THAT(host.camera().ToTarget().Normalized(), IsNear({0, 0, -1}, 1e-6));

  send({.type = 1, .pressed = 23, .released = -1});
  EXPECT_TRUE(host.getNavigationBar()->IsFlyoutItemChosen(k2DModeTag));
  EXPECT_EQ(std::exchange(filters[2], 1), 0);
  send({.type = 11, .operation = 3, .item = 11});
  EXPECT_TRUE(host.getNavigationBar()->IsFlyoutItemChosen(kObjectModeTag));
}

}  // namespace
}  // namespace krViewing::stage
