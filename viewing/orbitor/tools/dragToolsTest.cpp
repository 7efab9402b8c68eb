/*
 * Drives the drag tools with a test host and renderer, letting frames pass between the press, the
 * moves and the release, and checks the camera, the pivot and the parameters that result.
 */
#include "viewing/orbitor/hud/PivotBall.h"
#include "viewing/orbitor/testing/TestHost.h"
#include "viewing/orbitor/testing/TestRenderer.h"
#include "viewing/orbitor/testing/matchers.h"
#include "viewing/orbitor/tools/dragTools.h"

namespace Orbitor {
namespace {

struct DragTools : testing::Test {
  void Press(Tool& tool, int x, int y) {
    tool.SetOrbitor(&host);
    tool.SetRenderer(&renderer);
    tool.SetPivotBall(&ball);
    EXPECT_TRUE(tool.OnMouseDown(x, y));
    host.Frame();
  }
  TestHost host;
  TestRenderer renderer;
  PivotBall ball;
};

TEST_F(DragTools, AConstrainedOrbitOnlyTurnsAndPutsItsSettingsBack) {
  OrbitTool tool;
  // Without an orbitor the tool isn't connected and refuses the press.
  EXPECT_FALSE(tool.OnMouseDown(0, 0));
  tool.SetConstrained(true);
  tool.SetMouseHUD(renderer.GetStringTexture(StringID{50}));
  Press(tool, 197, 100);
  tool.OnMouseMove(-3, 300);
  host.Frame();
  tool.OnDraw();
  // From 197 to -3 is 200 pixels, here one radian about the world's up; the 200 rows moved as well
  // leave y at 0.
  EXPECT_THAT(host.camera.position, IsNear({10 * std::sin(1), 0, 10 * std::cos(1)}));
  EXPECT_TRUE(ball.IsVisible() && tool.IsMouseDragging());
  EXPECT_EQ(renderer.drawn.dynamicIcons.at(0).GetPosition(), Vector2(997, 236));
  EXPECT_EQ(renderer.GetCursorID(), CursorID::Orbit);
  EXPECT_TRUE(tool.OnMouseUp(0, 0));
  EXPECT_FALSE(ball.IsVisible() || host.Parameters().DoCustomOrbit);
  EXPECT_TRUE(host.Parameters().AlignOrbitUpDirection);
}

TEST_F(DragTools, APanKeepsThePressedPointUnderThePointer) {
  renderer.sceneRadius = 6;
  PanTool tool;
  Press(tool, 550, 450);
  // During the drag the pivot is the picked point, 6 from the origin; the release puts the old one
  // back.
  const Vector3 pressed = host.camera.pivot;
  EXPECT_NEAR(pressed.Length(), 6, 1e-9);
  tool.OnMouseMove(200, 700);
  host.Frame();
  tool.OnMouseUp(200, 700);
  Vector3 origin, direction;
  host.CalculateScreenRay(200, 700, 1000, 800, origin, direction);
  EXPECT_THAT((pressed - origin).Normalized(), IsNear(direction.Normalized()));
  EXPECT_EQ(host.camera.pivot, Vector3::Zero);
}

TEST_F(DragTools, KeysSlideWhileTheMouseLooks) {
  LookMoveTool tool;
  tool.SetSpeedFactor(0.4);
  EXPECT_FALSE(tool.OnKeyDown(KeyID::Down));
  Press(tool, 0, 0);
  for (KeyID key : {KeyID::Up, KeyID::Left, KeyID::Right}) EXPECT_TRUE(tool.OnKeyDown(key));
  host.Frame(2);
  tool.OnKeyUp(KeyID::Left);
  tool.OnKeyUp(KeyID::Up);
  // Left and Right cancelled out in the two seconds before, so those went only forward; now Right
  // alone is held and x grows to 0.4.
  host.Frame(1);
  EXPECT_THAT(host.camera.position, IsNear({0.4, 0, 9}));
  tool.OnMouseMove(0, 400);
  // No time passes, so the held key slides no further and only the look changes.
  host.Frame(0);
  EXPECT_NEAR(host.camera.target.y, 10 * std::sin(1), 1e-9);
  tool.OnMouseUp(0, 0);
  EXPECT_FALSE(host.IsOperationActive(OperationType::AllOperations));
}

}  // namespace
}  // namespace Orbitor
