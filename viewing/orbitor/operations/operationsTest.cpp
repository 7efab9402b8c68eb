#include "viewing/orbitor/operations/FlyOperation.h"
#include "viewing/orbitor/operations/moveOperations.h"
#include "viewing/orbitor/operations/zoomOperations.h"
#include "viewing/orbitor/testing/TestHost.h"
#include "viewing/orbitor/testing/matchers.h"

namespace Orbitor {
namespace {

using enum OperationType;

TEST(Operations, MoveTheCameraByTheRightAmount) {
  const double s = std::sin(1), c = std::cos(1), past = 10 * 48 / 800.0;
  const Vector3 y(0, 1, 0);
  const struct {
    OperationType type;
    int dx, dy;
    Vector3 position, target, up;
  } cases[] = {
      {Orbit, 200, 0, {-10 * s, 0, 10 * c}, {}, y},
      {Orbit, 0, 160, {0, 10 * s, 10 * c}, {}, {0, c, -s}},
      {Roll, 200, 0, {0, 0, 10}, {}, {-s, c, 0}},
      {Pan, 100, 80, {-2, 2, 10}, {-2, 2, 0}, y},
      {Dolly, 10, -50, {0, 0, 10.25}, {0, 0, 0.25}, y},
      {Look, 500, 0, {0, 0, 10}, {10 * s, 0, 10 - 10 * c}, y},
      {Look, 0, 400, {0, 0, 10}, {0, -10 * s, 10 - 10 * c}, {0, c, -s}},
      {Zoom, 100, 0, {0, 0, 10 * std::pow(1.015, -100)}, {}, y},
      {Zoom, 230, 0, {0, 0, 0.5}, {}, y},
      {Zoom, 300, 0, {0, 0, 0.5 - past}, {0, 0, -past}, y},
      {Height, 0, 20, {0, -0.02, 10}, {0, -0.02, 0}, y},
      {Slide, 100, 160, {0.002, 0, 9.996}, {0.002, 0, -0.004}, y},
      {Fly, 20, -20, {0, 0, 10}, {}, y},
      {Fly, 0, -430, {0, 0, 9.96}, {0, 0, -0.04}, y},
      {Fly, 155, 0, {0, 0, 10}, {10 * std::sin(0.01), 0, 10 - 10 * std::cos(0.01)}, y},
  };
  for (const auto& e : cases) {
    SCOPED_TRACE(&e - cases);
    TestHost host;
    host.Drag(e.type, e.dx, e.dy);
    EXPECT_THAT(host.camera.position, IsNear(e.position));
    EXPECT_THAT(host.camera.target, IsNear(e.target));
    EXPECT_THAT(host.camera.up, IsNear(e.up));
  }
}

// A z-up world seen obliquely, with the pivot off the view axis and nearer than the target.
void setUpScene(TestHost& host, double size, int projection) {
  ApplicationParameters& p = host.Parameters();
  p.WorldUpDirection = {0, 0, 3};
  p.WorldFrontDirection = {0, 1, 0};
  p.GlobalCenter = Vector3(5, -7, 1) * size;
  p.GlobalBoundingRadius = 3 * size;
  p.TranslationScale = p.SlideMultiplier = size / 4;
  CameraParameters& camera = host.camera;
  camera.target = p.GlobalCenter;
  camera.position = camera.target + Vector3(1, -2, 1) * size;
  camera.pivot = camera.target + Vector3(0.4, -0.3, 0.1) * size;
  camera.up = ViewFrame(camera.ToTarget(), {0, 0, 1}).up;
  camera.orthoWidth = 2.5 * size;
  camera.orthoHeight = 2 * size;
  camera.projection = projection;
}

Vector3 pivotInPicture(const CameraParameters& camera) {
  const Vector3 local = ViewFrame(camera).ToLocal(camera.ToPivot());
  if (camera.IsOrthographic())
    return {local.x / camera.orthoWidth, local.y / camera.orthoHeight, 0};
  return {local.x / (2 * local.z), local.y / (2 * local.z), 0};
}

enum Keeps {
  kPivot = 1,
  kEye = 2,
  kViewDirection = 4,
  kViewDistance = 8,
  kPivotDistance = 16,
  kPivotInPicture = 32,
  kLevel = 64,
  kHeight = 128,
  kWindow = 256,
};

void expectKept(int keeps, const CameraParameters& a, const CameraParameters& b, double size) {
  const double changes[] = {(a.pivot - b.pivot).Length() / size,
                            (a.position - b.position).Length() / size,
                            (ViewFrame(a).forward - ViewFrame(b).forward).Length(),
                            (a.ToTarget().Length() - b.ToTarget().Length()) / size,
                            (a.ToPivot().Length() - b.ToPivot().Length()) / size,
                            (pivotInPicture(a) - pivotInPicture(b)).Length(),
                            ViewFrame(b).right.z,
                            (a.position.z - b.position.z) / size,
                            (a.orthoWidth - b.orthoWidth) / size};
  for (int i = 0; i < 9; ++i)
    EXPECT_TRUE(!(keeps >> i & 1) || std::abs(changes[i]) < 1e-9) << (1 << i) << ": " << changes[i];
  EXPECT_NEAR(b.up.Length(), 1, 1e-9);
  EXPECT_NEAR(b.up.Dot(ViewFrame(b).forward), 0, 1e-9);
  EXPECT_EQ(a.projection, b.projection);
}

TEST(Operations, KeepWhatTheyShouldAndActAlikeAtAllScales) {
  constexpr int kRigid = kViewDistance | kWindow, kShift = kRigid | kViewDirection | kLevel;
  constexpr int kAboutPivot = kRigid | kPivot | kPivotDistance | kPivotInPicture;
  const struct {
    OperationType type;
    int keeps;
    bool turntable = true;
    Cam3DNavigationMode mode = Cam3DNavigationMode::Object;
  } cases[] = {
      {Orbit, kAboutPivot | kLevel},
      {Orbit, kAboutPivot, false},
      {Roll, kAboutPivot | kViewDirection},
      {Pan, kShift | kPivot},
      {Dolly, kShift | kPivot},
      {Height, kShift | kPivot},
      {Slide, kShift | kPivotDistance | kPivotInPicture},
      {Look, kRigid | kPivot | kEye | kLevel},
      {Fly, kRigid | kPivot | kLevel | kHeight},
      {Zoom, kPivot | kViewDirection | kLevel | kPivotInPicture},
      {Zoom2D, kPivot | kEye | kViewDirection | kViewDistance},
      {Cam3DController, kPivot | kViewDistance | kLevel},
      {Cam3DController, kPivot | kViewDistance, false},
      {Cam3DController, kPivot | kRigid | kLevel | kHeight, true, Cam3DNavigationMode::Walk},
      {Cam3DController, kPivot | kRigid | kLevel, true, Cam3DNavigationMode::Fly},
  };
  for (const auto& e : cases)
    for (int projection : {0, 1}) {
      CameraParameters reference;
      for (double size : {1.0, 1e-4, 0.1, 5e4}) {
        SCOPED_TRACE(testing::Message()
                     << "case " << &e - cases << ", " << projection << ", " << size);
        TestHost host;
        setUpScene(host, size, projection);
        host.Parameters().PreserveOrbitUpDirection = e.turntable;
        host.Parameters().Cam3DControllerMode = e.mode;
        const CameraParameters start = host.camera;
        host.BeginOperation(e.type, 500, 400);
        host.UpdateOperationParams({0.001, 0, 0.002}, {0.001, 0.003, 0.002}, e.type);
        for (int step = 0; step <= 120; ++step) {
          host.UpdateOperationParams(500 + step, 400 + step / 2, e.type);
          host.Frame();
          expectKept(e.keeps, start, host.camera, size);
        }
        if (size == 1) reference = host.camera;
        EXPECT_FALSE(CameraCheckEqual(&reference, &start));
        EXPECT_THAT(host.camera.position * (1 / size), IsNear(reference.position));
        EXPECT_THAT(host.camera.target * (1 / size), IsNear(reference.target));
        EXPECT_NEAR(host.camera.orthoHeight / size, reference.orthoHeight, 1e-9);
      }
    }
}

TEST(OrbitOperation, FollowsThePointerUpsideDownAndLevelsAtThePress) {
  TestHost host;
  host.camera.up = {0, -1, 0};
  host.Drag(Orbit, 200, 0);
  EXPECT_THAT(host.camera.position, IsNear({10 * std::sin(1), 0, 10 * std::cos(1)}));
  host.camera.position = {0, 6, 8};
  host.camera.up = {0.3, 0.8, -0.6};
  host.Drag(Orbit, 0, 0);
  EXPECT_THAT(host.camera.up, IsNear({0, 0.8, -0.6}));
}

TEST(OrbitOperation, SnapsToAnEdgeViewAndLeavesItAgain) {
  for (bool turntable : {true, false}) {
    TestHost host;
    host.Parameters().DoSnapOrbit = true;
    host.Parameters().PreserveOrbitUpDirection = turntable;
    host.BeginOperation(Orbit, 0, 0);
    int framesOnEdge = 0;
    for (int x = 1; x <= 300; ++x) {
      host.UpdateOperationParams(x, 0, Orbit);
      host.Frame();
      framesOnEdge += (host.camera.position - Vector3(-1, 0, 1) * std::sqrt(50)).Length() < 1e-9;
    }
    EXPECT_NEAR(framesOnEdge, 46, 1);  // the dead zone is 45 pixels
    EXPECT_LT(host.camera.position.x, -7.2);
  }
}

TEST(ZoomOperation, StopsAtItsLimits) {
  TestHost host;
  host.Parameters().ZoomBackDistance = 5;
  host.camera.projection = CameraParameters::Orthographic;
  host.camera.target.z = -7;
  host.BeginOperation(Zoom, 0, 0);
  const auto& zoom = static_cast<const ZoomOperation&>(*host.GetActiveOperation(Zoom));
  const struct {
    int y;
    double factor, progress;
  } steps[] = {{0, 1, 0}, {500, 1.5, -1}, {-200, std::pow(1.015, -200), 0.999}, {-900, 0.05, 1}};
  for (const auto& step : steps) {
    host.UpdateOperationParams(0, step.y, Zoom);
    host.Frame();
    EXPECT_NEAR(host.camera.position.z, 10 * step.factor, 1e-9);
    EXPECT_NEAR(host.camera.orthoWidth, 20 * step.factor, 1e-9);
    EXPECT_NEAR(zoom.GetLimitProgress(), step.progress, 1e-4);
  }
}

TEST(ZoomOperation, RestsAtTheStartAlsoWhenThePointerComesBackInOneFrame) {
  TestHost host;
  host.Parameters().ZoomOutSnapSize = 200;
  host.BeginOperation(Zoom, 0, 0);
  for (const int x : {100, -50}) {
    host.UpdateOperationParams(x, 0, Zoom);
    host.Frame();
  }
  EXPECT_EQ(host.camera.position.z, 10);
}

TEST(Operations, GoAsFarInSlowFramesAsInQuickOnes) {
  const auto eyeAfterDrag = [](OperationType type, int frames) {
    TestHost host;
    host.Parameters().DoSnapOrbit = true;
    host.BeginOperation(type, 0, 0);
    if (frames > 1) host.Frame();
    for (int i = 1; i <= frames; ++i) {
      host.UpdateOperationParams(300 * i / frames, 300 * i / frames, type);
      host.Frame(0.6 / frames);
    }
    return host.camera.position;
  };
  for (const OperationType type : {Height, Orbit}) {
    const Vector3 quick = eyeAfterDrag(type, 30);
    EXPECT_GT((quick - Vector3(0, 0, 10)).Length(), 0.1);
    for (const int frames : {1, 2, 3})  // the first is a whole drag, whose time nobody has measured
      EXPECT_THAT(eyeAfterDrag(type, frames), IsNear(quick)) << frames;
  }
}

TEST(HeightOperation, RisesAtOnceAfterAFastDragToTheFloor) {
  TestHost host;
  host.BeginOperation(Height, 0, 0);
  host.UpdateOperationParams(0, 100000, Height);
  host.Frame();
  EXPECT_EQ(host.camera.position.y, -1);
  host.UpdateOperationParams(0, 99980, Height);
  host.Frame();
  EXPECT_NEAR(
      static_cast<const HeightOperation*>(host.GetActiveOperation(Height))->GetHeightFraction(),
      0.01, 1e-9);
}

TEST(FlyOperation, CursorsWrapsAndKeys) {
  TestHost host;
  host.BeginOperation(Fly, 500, 400);
  const auto& fly = static_cast<const FlyOperation&>(*host.GetActiveOperation(Fly));
  host.UpdateOperationParams(460, 360, Fly);
  EXPECT_EQ(fly.GetCursorID(), CursorID{12});
  fly.SetAlternateCursors(true);
  EXPECT_EQ(fly.GetCursorID(), CursorID{20});
  fly.SetAlternateCursors(false);
  host.Frame();
  host.UpdateOperationParams(1490, -390, Fly);  // once round each way
  host.UpdateOperationParams(KeyID::Up, true, AllOperations);
  for (int i = 0; i < 10; ++i) host.Frame();
  EXPECT_THAT(host.camera.position, IsNear({0, 0.1, 10}));
  EXPECT_THAT(host.camera.target, IsNear({0, 0.1, 0}));
}

TEST(Cam3DControllerOperation, MovesAsItsModeSays) {
  using Mode = Cam3DNavigationMode;
  const struct {
    Mode mode;
    int projection;
    Vector3 translation, rotation, position;
    double window;
  } cases[] = {
      {Mode::Object, 0, {}, {0, 0.1, 0}, {-10 * std::sin(0.1), 0, 10 * std::cos(0.1)}, 20},
      {Mode::Object, 0, {0.1, 0, 1}, {}, {-1, 0, 12}, 20},
      {Mode::Pan, 1, {0, 0, 1}, {}, {0, 0, 10}, 28},
      {Mode::Pan, 1, {0, 0, -9}, {}, {0, 0, 10}, 2},
      {Mode::Walk, 0, {0, 0.1, 0.2}, {}, {0, 1.25, 7.5}, 20},  // ten radii away
  };
  for (const auto& e : cases) {
    TestHost host;
    host.camera.projection = e.projection;
    host.Parameters().Cam3DControllerMode = e.mode;
    host.BeginOperation(Cam3DController, 0, 0);
    host.UpdateOperationParams(e.translation, e.rotation, Cam3DController);
    host.Frame();
    EXPECT_THAT(host.camera.position, IsNear(e.position)) << &e - cases;
    EXPECT_NEAR(host.camera.orthoWidth, e.window, 1e-9) << &e - cases;
  }
}

}  // namespace
}  // namespace Orbitor
