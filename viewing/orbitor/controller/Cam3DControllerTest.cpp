/*
 * Drives a controller with a test host and renderer and checks the resulting camera, pivot ball
 * and operation state. Axis input goes through Input, which also runs a frame of the host; a
 * button press is followed by Settle, because the next press would be refused while a shot plays.
 * The expected numbers rest on the default parameters and change with them.
 */
#include "viewing/orbitor/controller/Cam3DController.h"
#include "viewing/orbitor/hud/PivotBall.h"
#include "viewing/orbitor/rewind/RewindHistory.h"
#include "viewing/orbitor/testing/TestHost.h"
#include "viewing/orbitor/testing/TestRenderer.h"
#include "viewing/orbitor/testing/matchers.h"

namespace Orbitor {
namespace {

struct Cam3DControllerTest : testing::Test {
  Cam3DControllerTest() {
    controller.SetOrbitor(&host);
    controller.SetRenderer(&renderer);
    controller.SetPivotBall(&ball);
    controller.Create();
  }
  // Returns the filtered translation, as the controller overwrites the local copy. Input counts as
  // accepted even if no motion starts, as in the refused walk below.
  Vector3 Input(Vector3 translation, Vector3 rotation = {}) {
    EXPECT_TRUE(controller.On3DControllerInput(translation, rotation));
    host.Frame();
    return translation;
  }
  TestHost host;
  TestRenderer renderer;
  PivotBall ball;
  // Declared last, so it is destroyed before the objects it borrows.
  Cam3DController controller;
};

TEST_F(Cam3DControllerTest, MovesFromTheSecondDeflectionUntilItRests) {
  // 100 beyond the threshold times 0.0009 is 0.09, then times 0.6 for x and 0.8 for z; a y of 5 is
  // still at rest.
  EXPECT_THAT(Input({105, 5, -105}), IsNear({0.054, 0, -0.072}));
  EXPECT_EQ(host.applications, 0);
  for (int i = 0; i < 4; ++i) {
    EXPECT_FALSE(ball.IsVisible());
    Input({}, {0, 105, 0});
  }
  EXPECT_TRUE(ball.IsVisible());
  // Four turns of 0.09 make 0.36 radians, at a distance of 10.
  EXPECT_NEAR(host.camera.position.x, -10 * std::sin(0.36), 1e-9);
  // 6 is just beyond the threshold, so the operation goes on without rotation until the ball's
  // delay has run out.
  for (int i = 0; i < 28; ++i) Input({6, 0, 0});
  EXPECT_FALSE(ball.IsVisible());
  Input({5, 0, 0});
  EXPECT_FALSE(controller.IsOperating() || host.IsOperationActive(OperationType::AllOperations));
}

TEST_F(Cam3DControllerTest, ItsMovesAndShotsAreSteppedThroughByTheHistoryKeys) {
  using enum Cam3DControllerKeyID;
  RewindHistory history;
  history.SetOrbitor(&host);
  controller.SetRewindHistory(&history);
  host.marksShots = true;
  const auto press = [&](Cam3DControllerKeyID key) {
    controller.MapKey(0, key);
    controller.On3DControllerKeyDown(0);
    host.Settle();
    return host.camera;
  };
  const CameraParameters start = host.camera;
  // The first push starts the move, the second shifts the camera and the 0 ends it, which makes
  // one element of the history.
  for (double push : {100, 100, 0}) Input({push, 0, 0});
  const CameraParameters pushed = host.camera, top = press(Top);
  EXPECT_EQ(press(HistoryBack), pushed);
  EXPECT_EQ(press(HistoryBack), start);
  // Nothing precedes the first element, so the camera stays.
  EXPECT_EQ(press(HistoryBack), start);
  press(HistoryForward);
  EXPECT_EQ(press(HistoryForward), top);
}

TEST_F(Cam3DControllerTest, WalkingNeedsPerspective) {
  host.camera.projection = CameraParameters::Orthographic;
  host.Parameters().AutoSwitchProjection = false;
  controller.SetNavigationMode(Cam3DControllerParameters::Walk);
  // Into Pan and back: if Walk did not return, the push below would operate, as Pan needs no
  // perspective.
  controller.Toggle2DNavigationMode();
  controller.Toggle2DNavigationMode();
  Input({0, 0, 100});
  EXPECT_FALSE(controller.IsOperating());
  controller.Draw();
  host.Frame(0.5);
  controller.Draw();
  EXPECT_EQ(renderer.drawn.dynamicIcons.size(), 1u);
  host.Parameters().AutoSwitchProjection = true;
  Input({0, 0, 100});
  EXPECT_TRUE(controller.IsOperating());
  EXPECT_FALSE(host.camera.IsOrthographic());
}

TEST_F(Cam3DControllerTest, ButtonsBeginShots) {
  using enum Cam3DControllerKeyID;
  // Has to come before the loop, while button 0 still has no key.
  EXPECT_FALSE(controller.MapKey(0, Cam3DControllerKeyID{22}) ||
               controller.On3DControllerKeyDown(0));
  const Vector3 homeUp = Vector3(-1, 2, -1).Normalized(),
                homeRight = Vector3(1, 0, -1).Normalized();
  // Each row starts from the camera that the row before has left: RollOn turns the up of Top by a
  // quarter, and Fit keeps the side of MinusFront but shortens the distance from 10 to the root of
  // 2.
  const struct {
    Cam3DControllerKeyID key;
    Vector3 position, up;
  } presses[] = {{Top, {0, 10, 0}, {0, 0, -1}},
                 {RollOn, {0, 10, 0}, {1, 0, 0}},
                 {MinusFront, {-10, 0, 0}, {0, 1, 0}},
                 {Fit, {-std::sqrt(2), 0, 0}, {0, 1, 0}},
                 {Home, {1, 1, 1}, homeUp},
                 {RollBack, {1, 1, 1}, -homeRight}};
  for (const auto& press : presses) {
    controller.MapKey(0, press.key);
    EXPECT_TRUE(controller.On3DControllerKeyDown(0));
    host.Settle();
    EXPECT_THAT(host.camera.position, IsNear(press.position)) << int(press.key);
    EXPECT_THAT(host.camera.up, IsNear(press.up)) << int(press.key);
  }
}

}  // namespace
}  // namespace Orbitor
