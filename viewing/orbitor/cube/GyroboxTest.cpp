#include <stdexcept>

#include "viewing/orbitor/camera/CubeDirections.h"
#include "viewing/orbitor/camera/lens.h"
#include "viewing/orbitor/cube/Gyrobox.h"
#include "viewing/orbitor/rewind/RewindHistory.h"
#include "viewing/orbitor/testing/TestHost.h"
#include "viewing/orbitor/testing/TestRenderer.h"
#include "viewing/orbitor/testing/matchers.h"

namespace Orbitor {
namespace {

using testing::ElementsAre;

constexpr int kFront = 1, kTop = 3;

class GyroboxTest : public testing::Test, public GyroboxObserver {
 protected:
  GyroboxTest() : GyroboxObserver(nullptr) {
    history.SetOrbitor(&host);
    cube.SetOrbitor(&host);
    cube.SetRenderer(&renderer);
    cube.SetRewindHistory(&history);
    cube.Create();
    cube.SetViewportSize(1000, 800);
    cube.AddObserver(this);
  }
  ~GyroboxTest() override {
    cube.Destroy();
    EXPECT_TRUE(renderer.loaded.empty() && renderer.icons.empty());
  }

  void OnPartClicked(int part) override { events.push_back("click " + std::to_string(part)); }
  void OnDragStarted(int) override { events.push_back("drag"); }
  void OnDragEnded() override { events.push_back("drop"); }
  void OnLocationChanged(GyroboxParameters::Location) override { events.push_back("moved"); }

  // Directions are in the cube's frame.
  void LookFrom(const Vector3& side, double distance = 10) {
    host.camera.target = host.camera.pivot = {};
    host.camera.position = cube.ChangeBasisStandardToWorld(side.Normalized()) * distance;
    host.camera.up = upSquareTo(host.camera.ToTarget(), host.GetWorldUpDirection());
    host.RefreshCamera();
  }
  Vector3 Side() { return cube.ChangeBasisWorldToStandard(-host.camera.ToTarget().Normalized()); }
  Vector2 OnScreen(const Vector3& point) {
    Box2 box;
    CameraParameters camera;
    cube.GetPerspectiveCamera(box, camera, -Side(),
                              cube.ChangeBasisWorldToStandard(host.camera.up));
    const Vector3 local = ViewFrame(camera).ToLocal(point - camera.position);
    return box.center + Vector2(local.x, local.y) * (box.halfSize.x / local.z / tanDegrees(15));
  }

  void MoveTo(const Vector2& point) {
    x = std::lround(point.x);
    y = std::lround(point.y);
    cube.OnMouseMove(x, y);
    cube.SetViewportMousePosition(x, 800 - y);
    host.Frame();
    renderer.drawn = {};
    cube.Draw();
  }
  bool Click(const Vector2& point) {
    MoveTo(point);
    const bool taken = cube.OnLeftMouseDown(x, y) && cube.OnLeftMouseUp(x, y);
    host.Settle();
    return taken;
  }
  void DragBy(const Vector2& way) {
    const Vector2 from(x, y);
    ASSERT_TRUE(cube.OnLeftMouseDown(x, y));
    for (int i = 1; i <= 10; ++i) MoveTo(from + way * (i / 10.0));
  }

  TestHost host;
  TestRenderer renderer;
  RewindHistory history;
  Gyrobox cube;
  std::vector<std::string> events;
  int x = 0, y = 0;
};

TEST_F(GyroboxTest, ItsButtonsStayWhileThePointerIsAwayIfTheyShall) {
  constexpr TextureID kHomeButton{7};
  for (const bool stay : {false, true}) {
    cube.GetParameters().keepOverlayVisible = stay;
    MoveTo({100, 100});
    EXPECT_EQ(std::ranges::any_of(
                  renderer.drawn.geometry,
                  [](const auto& quad) { return quad.texture == kHomeButton && quad.alpha > 0; }),
              stay);
  }
}

TEST_F(GyroboxTest, AClickOnEachFaceEdgeAndCornerTurnsTheViewThere) {
  const struct {
    Vector3 front, up;
    double size;
    int projection;
    GyroboxParameters::Location corner;
  } worlds[] = {{{1, 0, 0}, {0, 1, 0}, 0.1, 0, GyroboxParameters::TopRight},
                {{0, -1, 0}, {0, 0, 1}, 5e4, 1, GyroboxParameters::BottomLeft}};
  host.marksShots = true;
  for (const auto& world : worlds) {
    host.Parameters().WorldFrontDirection = world.front;
    host.Parameters().WorldUpDirection = world.up;
    host.Parameters().GlobalBoundingRadius = world.size;
    host.camera.projection = world.projection;
    cube.GetParameters().location = world.corner;
    for (int part = 0; part < 26; ++part) {
      SCOPED_TRACE(part);
      const Vector3 side = kCubeDirections[part];
      LookFrom(side + Vector3(0.3, 0.2, 0.25), 7 * world.size);
      ASSERT_TRUE(Click(OnScreen(side * 0.08)));
      EXPECT_EQ(events.back(), "click " + std::to_string(part));
      EXPECT_THAT(Side(), IsNear(side.Normalized()));
      EXPECT_EQ(host.camera.projection, world.projection);
      EXPECT_LT(host.camera.position.Length(), 2 * world.size) << "fitted";
      if (side.x != 0 || side.z != 0) {
        EXPECT_THAT(host.camera.up, IsNear(upSquareTo(host.camera.ToTarget(), world.up)));
      }
    }
  }
}

TEST_F(GyroboxTest, SeenSquarelyAnEdgeIsPickedAcrossItsWidth) {
  cube.GetParameters().size = GyroboxParameters::Large;
  LookFrom({1, 0, 0});
  MoveTo(OnScreen({}));
  EXPECT_EQ(cube.GetActivePartName(), "Front");
  for (double height : {0.065, 0.075, 0.082}) {
    MoveTo(OnScreen({0.095, height, 0}));
    EXPECT_EQ(cube.GetActivePartName(), "Front Top") << height;
  }
}

TEST_F(GyroboxTest, ArrowsAndButtons) {
  LookFrom({1, 0, 0});
  MoveTo(OnScreen({}));
  Click({1000 - 45, 800 - 6});
  EXPECT_THAT(Side(), IsNear({1, 0, 0}));
  EXPECT_THAT(host.camera.up, IsNear({0, 0, -1})) << "the model has turned counter-clockwise";
  Click({1000 - 6, 800 - 45});
  EXPECT_THAT(host.camera.up, IsNear({0, 1, 0}));
  Click(OnScreen({0, 0.145, 0}));
  EXPECT_THAT(Side(), IsNear({0, 1, 0}));
  Click({1000 - 0.77 * 120, 800 - 15});
  EXPECT_THAT(host.camera.position, IsNear(host.GetHomeCamera().position));
  Click({1000 - 15, 800 - 0.77 * 120});
  EXPECT_THAT(renderer.menus, ElementsAre(MenuID::Gyrobox));
  EXPECT_THAT(events, ElementsAre("click 32", "click 33", "click " + std::to_string(26 + kTop),
                                  "click 34", "click 36"));
  EXPECT_EQ(history.GetElementCount(), 5);

  cube.LockToCurrentSelection(true);
  EXPECT_FALSE(host.Parameters().LockToSelection) << "nothing is selected";
  host.SetGeometrySelection(0.25, {0, 0, 0.5});
  cube.LockToCurrentSelection(true);
  EXPECT_TRUE(host.Parameters().LockToSelection && host.Parameters().SceneBoundingRadius == 0.25);
  Click({1000 - 0.77 * 120, 800 - 15});
  EXPECT_FALSE(host.Parameters().LockToSelection);
}

TEST_F(GyroboxTest, IsPickedAgainAfterTheHostsMenuThrew) {
  struct : TestRenderer {
    bool ShowMenu(MenuID) override { throw std::runtime_error("once"); }
  } failing;
  LookFrom({1, 0, 0});
  MoveTo(OnScreen({}));
  cube.SetRenderer(&failing);
  EXPECT_THROW(cube.OpenMenu(), std::runtime_error);
  cube.SetRenderer(&renderer);
  MoveTo(OnScreen({}));
  EXPECT_EQ(cube.GetActivePartName(), "Front");
}

TEST_F(GyroboxTest, ADragOrbitsAndItsReleaseEndsItWhateverHappenedMeanwhile) {
  LookFrom({1, 0.2, 0.3});
  const CameraParameters before = host.camera;
  MoveTo(OnScreen({0.095, 0, 0}));
  EXPECT_EQ(cube.GetActiveGeometryPart(), kFront);
  DragBy({-150, 0});
  EXPECT_LT(Side().z, -0.3) << "the front follows the pointer to the left";
  EXPECT_NEAR(host.camera.position.y, before.position.y, 1e-9);
  EXPECT_NEAR(host.camera.position.Length(), 10, 1e-9);

  cube.GetParameters().enabled = false;
  EXPECT_TRUE(cube.OnLeftMouseUp(x, y));
  EXPECT_FALSE(host.IsOperationActive(OperationType::AllOperations) || host.IsShotActive());
  EXPECT_EQ(host.Parameters().OrbitMultiplier, 5);
  EXPECT_THAT(events, ElementsAre("drag", "drop"));
  CameraParameters rewound;
  ASSERT_TRUE(history.GetElementCamera(0, rewound));
  EXPECT_EQ(rewound, before);
}

TEST_F(GyroboxTest, TheCompassLeadsToItsLettersAndItsRingFollowsThePointer) {
  cube.GetParameters().showCompass = true;
  const Vector3 ground(0, -0.1125, 0);
  for (const Vector3& letter : {Vector3(0, 0, 1), {0, 0, -1}, {-1, 0, 0}, {1, 0, 0}}) {
    LookFrom(letter + Vector3(0.2, 1, 0.3));
    Click(OnScreen(ground + letter * 0.245));
    EXPECT_THAT(Side(), IsNear(letter));
  }
  EXPECT_THAT(events, ElementsAre("click 37", "click 38", "click 39", "click 40"));

  for (const Vector3& held : {Vector3(1, 0, 1), {1, 0, -1}, {-1, 0, 1}, {-1, 0, -1}}) {
    LookFrom({1, 2, 0.1});
    const Vector3 point = ground + held.Normalized() * 0.23;
    const Vector2 start = OnScreen(point);
    MoveTo(start);
    ASSERT_TRUE(cube.OnLeftMouseDown(x, y));
    for (int step = 0; step < 30; ++step) {
      const double before = OnScreen(point).x;
      MoveTo(Vector2(x - 1, y));
      EXPECT_NEAR(OnScreen(point).x, before - 1, 1.01) << "it neither leaps nor goes back";
    }
    cube.OnLeftMouseUp(x, y);
    EXPECT_LT(OnScreen(point).x, start.x - 2) << testing::PrintToString(held);
    EXPECT_NEAR(Side().y, Vector3(1, 2, 0.1).Normalized().y, 1e-9);
  }
}

TEST_F(GyroboxTest, SizeFadingAndLabel) {
  for (const auto [width, height, size] :
       {std::array{3000, 2000, 120}, {150, 150, 35}, {800, 600, 102}}) {
    cube.SetViewportSize(width, height);
    EXPECT_EQ(cube.GetScreenSize(), size);
  }
  EXPECT_EQ(OnScreen({}), Vector2(754, 554));

  cube.SetViewportSize(1000, 800);
  MoveTo({100, 100});
  EXPECT_EQ(renderer.drawn.geometry[0].alpha, 0.5f);
  const int requests = host.updateRequests;
  MoveTo({300, 200});
  EXPECT_EQ(host.updateRequests, requests);
  EXPECT_FALSE(Click({300, 200}));
  cube.OnLeftMouseUp(x, y);

  cube.GetParameters().showUCSMenu = true;
  MoveTo({900, 700});
  EXPECT_EQ(renderer.drawn.geometry[0].alpha, 1);
  EXPECT_LT(renderer.drawn.geometry.size(), 15u);
  ASSERT_EQ(renderer.drawn.dynamicIcons.size(), 1u);
  MoveTo(renderer.drawn.dynamicIcons[0].GetPosition());
  EXPECT_TRUE(cube.IsMouseOnUCSMenu());
}

}  // namespace
}  // namespace Orbitor
