// The tools that zoom, walk and point at the model.
#include "viewing/orbitor/hud/PivotBall.h"
#include "viewing/orbitor/rewind/RewindHistory.h"
#include "viewing/orbitor/testing/TestHost.h"
#include "viewing/orbitor/testing/TestRenderer.h"
#include "viewing/orbitor/testing/matchers.h"
#include "viewing/orbitor/tools/RectZoomTool.h"
#include "viewing/orbitor/tools/WalkTool.h"
#include "viewing/orbitor/tools/pickTools.h"

namespace Orbitor {
namespace {

// Under the pointer it sees the back of a face at the origin; a wall stands 2 before that.
struct FaceRenderer : TestRenderer {
  bool BeginMouseoverComponent(bool) override { return pointing = true; }
  bool GetMouseoverComponent(const Vector2&, Vector3& point, Vector3& normal) override {
    point = Vector3::Zero;
    // Points away from a camera on the positive z axis, so the tests meet the back of the face.
    normal = {-0.6, 0, -0.8};
    return true;
  }
  bool EndMouseoverComponent() override { return std::exchange(pointing, false); }
  bool QueryRaySceneIntersection(const Vector3& origin, const Vector3& direction,
                                 Vector3& hit) override {
    ++picks;
    // The wall answers only while a mouseover is on; the zoom and centre tests get the plain test
    // scene.
    if (!pointing) return TestRenderer::QueryRaySceneIntersection(origin, direction, hit);
    hit = origin + direction * 2;
    return true;
  }
  bool pointing = false;
  int picks = 0;
};

struct Tools : testing::Test {
  Tools() {
    // Many numbers below rest on this radius: the camera starts at z 10 and the front of the scene
    // is at z 4.
    renderer.sceneRadius = host.Parameters().GlobalBoundingRadius = 4;
    history.SetOrbitor(&host);
  }
  void Use(Tool& next) {
    tool = &next;
    tool->SetOrbitor(&host);
    tool->SetRenderer(&renderer);
    tool->SetRewindHistory(&history);
    tool->SetPivotBall(&ball);
  }
  void Frames(int count, double seconds = 0.1) {
    for (int i = 0; i < count; ++i) {
      host.Frame(seconds);
      // Cleared before each draw, so that it holds the icons of the last frame only.
      renderer.drawn = {};
      tool->OnDraw();
    }
  }
  void Drag(int x, int y, int toX, int toY) {
    tool->OnMouseDown(x, y);
    tool->OnMouseMove(toX, toY);
    Frames(1);
    tool->OnMouseUp(toX, toY);
    // These 1.2 seconds outlast the 0.75 of a look-at shot and the 0.5 of a click or a centring.
    Frames(12);
  }

  TestHost host;
  FaceRenderer renderer;
  RewindHistory history;
  PivotBall ball;
  Tool* tool = nullptr;
};

TEST_F(Tools, AZoomClickGoesAThirdInAndHoveringPicksOnceAFrame) {
  ZoomTool zoom;
  Use(zoom);
  // Moves only mark a hover as pending. The first draw picks once for all three, and the second
  // finds nothing pending.
  for (int x : {900, 700, 500}) zoom.OnMouseMove(x, 400);
  Frames(2);
  EXPECT_TRUE(renderer.picks == 1 && ball.IsVisible());
  zoom.OnMouseMove(990, 790);  // off the model
  Frames(1);
  EXPECT_THAT(host.camera.pivot, IsNear({0, 0, 4}));
  Drag(500, 400, 500, 400);
  // The pivot is 6 away and a click goes a third of that, from z 10 to 8.
  EXPECT_THAT(host.camera.position, IsNear({0, 0, 8}));
  EXPECT_FALSE(zoom.IsAnimating() || ball.IsVisible());
  EXPECT_EQ(history.GetElementCount(), 2);
}

TEST_F(Tools, AConstrainedZoomStopsAndKeepsWhatTheHostSetMeanwhile) {
  ZoomTool zoom;
  Use(zoom);
  zoom.SetConstrainZoom(true);
  zoom.SetUseCurrentPivotPoint(true);
  zoom.SetMaxZoomOutHUD(renderer.GetStringTexture(StringID{30}));
  host.camera.position.z = 5;
  zoom.OnMouseDown(500, 400);
  zoom.OnMouseMove(500, 0);
  Frames(1);
  // The view is 2 wide at distance 1, so the scene of radius 4 takes half of it from 4 * 4 / 2 = 8
  // away. From z 5 that leaves 3 to go back.
  EXPECT_THAT(host.camera.position, IsNear({0, 0, 8}));
  EXPECT_EQ(renderer.drawn.dynamicIcons.size(), 1u);
  // The release may put back only what the tool overrode, not all the parameters as they were at
  // the press.
  host.Parameters().ViewportWidth = 123;
  zoom.OnMouseUp(500, 0);
  EXPECT_EQ(host.Parameters().ViewportWidth, 123);
  EXPECT_EQ(host.Parameters().ZoomBackDistance, ApplicationParameters::defaultZoomBackDistance);
}

TEST_F(Tools, WheelStepsAddUpUntilTheWheelRests) {
  MouseWheelZoomTool zoom;
  Use(zoom);
  for (int delta : {120, 120, -120}) {
    EXPECT_TRUE(zoom.OnMouseWheel(500, 400, delta));
    // These 0.4 seconds are less than the half second after which the wheel counts as resting, so
    // the three steps make one zoom.
    Frames(4);
  }
  // The deltas sum to 120, which is 4 pixels at 30 each, and each pixel divides the distance of 6
  // to the pivot by 1.015.
  EXPECT_THAT(host.camera.position, IsNear({0, 0, 4 + 6 / std::pow(1.015, 4)}));
  EXPECT_TRUE(zoom.OnMouseMove(0, 0));
  Frames(2);
  EXPECT_FALSE(zoom.OnMouseMove(0, 0) || host.IsOperationActive(OperationType::Zoom));
  EXPECT_EQ(history.GetElementCount(), 2);
}

TEST_F(Tools, ARectangleComesToFillTheView) {
  // The view is 1000 by 800 pixels and 20 by 20 units at the target, so a unit is 50 pixels across
  // and 40 up. The first rectangle is 200 by 100 pixels about (200, 150), which puts the eye at x
  // = (200 - 500) / 50 = -6 and y = (150 - 400) / 40 = -6.25. Its width is the larger share, 0.2,
  // and takes z from 10 to 2 and the window from 20 to 4.
  const struct {
    const char* name;
    int projection;
    bool centered;
    int toX, toY;
    Vector3 eye;
    double window;
  } cases[] = {{"wide", 0, false, 300, 200, {-6, -6.25, 2}, 4},
               {"parallel", 1, false, 300, 200, {-6, -6.25, 2}, 4},
               {"beyond the edge", 0, false, -500, 120, {-9, -7.25, 1}, 2},
               {"centred", 0, true, 110, 140, {-8, -7.5, 1}, 2},
               {"flat", 0, false, 300, 100, {0, 0, 10}, 20}};
  const CameraParameters start = host.camera;
  // The tiny scene must give the same results in proportion, so a fixed least distance in the zoom
  // would show up here.
  for (const double size : {1.0, 1e-5})
    for (const auto& c : cases) {
      SCOPED_TRACE(testing::Message() << c.name << " in a scene of " << size);
      RectZoomTool zoom;
      Use(zoom);
      renderer.sceneRadius = host.Parameters().GlobalBoundingRadius = 4 * size;
      host.camera = start;
      host.camera.projection = c.projection;
      host.camera.position = start.position * size;
      host.camera.orthoWidth = host.camera.orthoHeight = start.orthoWidth * size;
      // Centred, the press is the middle of the rectangle: 10 and 40 pixels to each side make it
      // 20 by 80, and the height is a tenth of the view.
      if (c.centered) zoom.OnKeyDown(KeyID::Ctrl);
      // An end at x -500 counts as the edge, 0, so that rectangle is 100 pixels wide, a tenth of
      // the view. The flat one has no height and changes nothing.
      Drag(100, 100, c.toX, c.toY);
      EXPECT_THAT(host.camera.position * (1 / size), IsNear(c.eye));
      EXPECT_NEAR(host.camera.orthoWidth / size, c.window, 1e-9);
      EXPECT_NEAR(host.camera.ToTarget().Length() / size, host.camera.position.z / size, 1e-9);
    }
}

TEST_F(Tools, AShotThatOutlastsItsToolIsStillOneElement) {
  const CameraParameters start = host.camera;
  RectZoomTool zoom;
  Use(zoom);
  zoom.OnMouseDown(400, 300);
  zoom.OnMouseMove(600, 500);
  zoom.OnMouseUp(600, 500);
  zoom.Deactivate();
  // The tool is deactivated in mid-shot, yet the history must hold both the start and the final
  // camera.
  Frames(12);
  CameraParameters first, last;
  ASSERT_TRUE(history.GetElementCamera(0, first) && history.GetElementCamera(1, last));
  EXPECT_EQ(std::pair(first, last), std::pair(start, host.camera));
}

TEST_F(Tools, ALongWalkIsCutIntoElementsAndAParallelViewMayRefuseIt) {
  WalkTool walk;
  Use(walk);
  walk.SetRewindHistoryInterval(5);
  walk.SetWarningHUD(renderer.GetStringTexture(StringID{36}));
  host.camera.projection = CameraParameters::Orthographic;
  // The walk may not leave the parallel projection now, so it refuses to start and shows the
  // warning.
  host.Parameters().AutoSwitchProjection = false;
  walk.OnMouseDown(0, 0);
  Frames(1);
  EXPECT_TRUE(renderer.drawn.dynamicIcons.size() == 1 && !walk.GetFlyOperation());
  host.Parameters().AutoSwitchProjection = true;
  walk.OnMouseDown(0, 0);
  walk.OnMouseMove(500, 220);
  // These 12 seconds, cut at 5 and 10, give three parts, whose ends make the 4 elements.
  Frames(48, 0.25);
  EXPECT_TRUE(renderer.drawn.dynamicIcons.empty());
  EXPECT_EQ(renderer.GetCursorID(), CursorID::FlyForward);
  walk.OnMouseUp(500, 220);
  EXPECT_EQ(history.GetElementCount(), 4);
}

TEST_F(Tools, LookAtStaysOnItsSideOfTheFaceAndBeforeTheWall) {
  LookAtTool lookAt;
  Use(lookAt);
  host.Parameters().UseLookAtObstructionDetection = true;
  Drag(0, 0, 5, 5);
  // The normal turns to the camera's side, and the wall 2 away holds the distance to 0.9 * 2.
  EXPECT_THAT(host.camera.position, IsNear(Vector3(0.6, 0, 0.8) * 1.8));
  EXPECT_FALSE(renderer.pointing || ball.IsVisible());
  host.camera.position = {0, 0, 10};
  lookAt.DisableBackfaceViewing();
  host.Parameters().UseLookAtObstructionDetection = false;
  Drag(0, 0, 5, 5);
  // The normal is kept this time, so the camera goes behind; the distance of 10 is cut to the
  // bounding radius of 4.
  EXPECT_THAT(host.camera.position, IsNear(Vector3(0.6, 0, 0.8) * -4));
}

TEST_F(Tools, CenterReleasedOffTheModelChangesNothing) {
  CenterTool center(nullptr, nullptr, StringID{39});
  Use(center);
  center.Activate();
  const CameraParameters start = host.camera;
  // The end lies 400 pixels from the middle, which is 8 units and so outside the radius of 4.
  Drag(520, 400, 900, 400);
  EXPECT_EQ(host.camera, start);
  // No step was begun off the model, and the one icon is the hint from Activate.
  EXPECT_TRUE(history.IsTimelineEmpty() && renderer.drawn.dynamicIcons.size() == 1);
  center.Deactivate();
  renderer.ApplyTextureUsage();
  EXPECT_TRUE(renderer.icons.empty() && !center.GetViewportHUD());
}

}  // namespace
}  // namespace Orbitor
