/*
 * Plays shots on a TestHost and compares the camera with values worked out by hand, often in
 * tables with a row for each case. A test begins a shot, may draw a few frames to see it under
 * way, then usually lets it settle and checks where it ended. A step is added only after its frame
 * is written, so a final step of 0 is what shows the time before it. DeferringHost adds a host
 * that applies cameras late.
 */
#include <functional>
#include <optional>
#include <utility>

#include "viewing/orbitor/camera/CubeDirections.h"
#include "viewing/orbitor/testing/TestHost.h"
#include "viewing/orbitor/testing/matchers.h"

namespace Orbitor {
namespace {

using enum TargetCamPos;

// Captures the record by value, as the table's temporaries are gone when the function runs. The
// common function type lets one table hold records of different kinds.
template <class Parameters>
std::function<void(TestHost&)> shot(const Parameters& parameters) {
  return [=](TestHost& host) { host.BeginShot(parameters); };
}

TEST(Shots, BeginAndEndWhereTheyShould) {
  const Vector3 eye(0, 0, 10), y(0, 1, 0);
  const struct {
    std::function<void(TestHost&)> begin;
    Vector3 firstEye, lastEye, lastTarget, lastUp;
    // Changes with the distance from the eye where the shot scales the window: zooming out from 10
    // to 15 makes 30 of 20. A row that leaves it out expects the window to end as it began.
    double lastWindow = 20;
  } cases[] = {
      {shot(TrackShotParameters{TrackShotParameters::Right, Middle, 1, 10, true}),
       {-5, 0, 10},
       {5, 0, 10},
       {},
       y},
      {shot(TrackShotParameters{TrackShotParameters::Forward, TargetCamPos{3}, 1, 4, false}),
       eye,
       eye,
       {},
       y},
      {shot(ZoomShotParameters{ZoomShotParameters::Out, Start, 1, 0.5}),
       eye,
       {0, 0, 15},
       {},
       y,
       30},
      {shot(OrbitShotParameters{Start, 1, 90, 90}), eye, {0, 10, 0}, {}, {1, 0, 0}},
      {shot(CraneShotParameters{CraneShotParameters::Down, Start, 1, 6, 0, 1 / 3.0, true}),
       eye,
       {0, -6, 8},
       {},
       y},
      {shot(CraneShotParameters{CraneShotParameters::Up, Start, 1, 8, 0, -0.5, false}),
       eye,
       {0, 8, 6},
       {0, 8, -4},
       y},
      {shot(SpinShotParameters{SpinShotParameters::WorldUp, Start, 1, 90}),
       eye,
       eye,
       {1, 0, 10},
       y},
      {shot(LookShotParameters{Start, 1, 90, 90}), eye, eye, {0, -10, 10}, {1, 0, 0}},
      {shot(CenterShotParameters{{1, 2, 5}, 1, 1}), eye, {1, 2, 10}, {1, 2, 5}, y, 10},
      {shot(PanZoomShotParameters{End, 1, 1, 2, 3}), {-1, -2, 13}, eye, {}, y},
      {shot(ZoomRectShotParameters{0, 1, 1, 2, 6}), eye, {1, 2, 4}, {1, 2, 0}, y, 8},
      {shot(LookAtShotParameters{0, 1, {1, 0, 0}, {3, 4, 0}, 5}),
       eye,
       {4, 4, 0},
       {1, 0, 0},
       {-0.8, 0.6, 0},
       10},
      {shot(LookAtShotParameters{0, 1, {}, y, 2}), eye, {0, 2, 0}, {}, {0, 0, -1}, 4},
      {shot(ViewAlignShotParameters{{false, false, true}, 1}), eye, {0, 10, 0}, {}, {0, 0, -1}},
      {shot(ViewAlignShotParameters{{}, 1, 90}), eye, eye, {}, {1, 0, 0}},
  };
  for (const auto& e : cases) {
    SCOPED_TRACE(&e - cases);
    TestHost host;
    e.begin(host);
    host.Frame();
    EXPECT_THAT(host.camera.position, IsNear(e.firstEye));
    host.Settle();
    EXPECT_FALSE(host.IsShotActive());
    EXPECT_THAT(host.camera.position, IsNear(e.lastEye));
    EXPECT_THAT(host.camera.target, IsNear(e.lastTarget));
    EXPECT_THAT(host.camera.up, IsNear(e.lastUp));
    EXPECT_NEAR(host.camera.orthoWidth, e.lastWindow, 1e-9);
  }
}

TEST(Shots, KeepTheViewWithThePivotBehindTheEyeOrAnUpThatLeans) {
  TestHost host;
  host.camera.pivot = {0, 0, 14};  // as a walk past it leaves it
  // The pivot is 4 behind the eye, so zooming in by half moves the eye back by 2. The target still
  // has to lie ahead, or the view would flip.
  host.BeginShot(ZoomShotParameters{ZoomShotParameters::In, Start, 1, 0.5});
  host.Settle();
  EXPECT_THAT(host.camera.ToTarget().Normalized(), IsNear({0, 0, -1}));
  host.camera.pivot = {0, 3, 0};
  host.camera.up = {0, 1, 1};
  // The eye is now at z = 12. The frame squares the leaning up to y, so 3 up and 6 forward end at
  // (0, 3, 6).
  host.BeginShot(ZoomRectShotParameters{0, 1, 0, 3, 6});
  host.Settle();
  EXPECT_THAT(host.camera.position, IsNear({0, 3, 6}));
}

// Like the viewer, it takes a record over only after the step, and until then answers with it.
struct DeferringHost : TestHost, ShotObserver {
  void ApplyCameraParameters(const CameraParameters& applied) override { pending = applied; }
  void QueryCameraParameters(CameraParameters& queried) const override {
    pending ? void(queried = *pending) : TestHost::QueryCameraParameters(queried);
  }
  bool PerformOperations() override {
    const bool goesOn = TestHost::PerformOperations();
    // The exchange empties `pending` before the base class applies the record, so a query from
    // then on reaches the base again.
    if (pending) TestHost::ApplyCameraParameters(*std::exchange(pending, std::nullopt));
    return goesOn;
  }
  void OnShotEnd(Shot*, const CameraParameters& last) override { observed = last; }

  std::optional<CameraParameters> pending, observed;
};

TEST(Shots, TheObserverGetsTheProjectionThatTheHostShows) {
  DeferringHost host;
  host.marksShots = true;
  host.BeginShot(ViewAlignShotParameters{{true}, 1});  // which proposes a parallel view
  host.SetActiveShotObserver(&host);
  host.Settle();
  // Also fails if the observer was never called, since an empty optional equals no camera.
  EXPECT_EQ(host.observed, host.camera);
}

TEST(TransitionShot, SwingsToItsGoalAndBackToTheVeryCamera) {
  for (double size : {0.003, 7e3}) {
    TestHost host;
    host.marksShots = true;
    host.camera.position.z = 10 * size;
    const CameraParameters start = host.camera;
    CameraParameters goal = start;
    goal.pivot = goal.target = Vector3(0.2, 0.6, 0) * size;
    goal.position = goal.target + Vector3(20 * size, 0, 0);
    goal.topFov = 33.3;
    goal.projection = CameraParameters::Orthographic;
    host.BeginShot(TransitionShotParameters{goal, 0.5, 4});
    // Easing ends after half of the 4 seconds, so the last of these frames, at 1 second, is
    // halfway.
    for (double seconds : {0, 1, 0}) host.Frame(seconds);
    // The target is halfway along its line, the direction halfway between z and x, and the
    // distance halfway from 10 to 20. A straight flight would pass nearer.
    EXPECT_THAT(host.camera.position,
                IsNear(goal.target * 0.5 + Vector3(1, 0, 1).Normalized() * 15 * size));
    host.Settle();
    EXPECT_EQ(host.camera, goal);
    host.BeginShot(TransitionShotParameters{start, 1, 0.3});
    host.Settle();
    EXPECT_EQ(host.camera, start);
  }
}

TEST(ViewAlignShot, ReachesEachSideOfTheCubeUpright) {
  for (int projection : {0, 1})
    for (bool fit : {false, true}) {
      TestHost host;
      host.marksShots = true;
      host.camera.projection = projection;
      // The host is kept, so a flight starts from the side reached before it.
      for (const Vector3& side : kCubeDirections) {  // the world's front, up and side are x, y, z
        host.BeginShot(ViewAlignShotParameters{
            .directions = {side.x > 0, side.x<0, side.y> 0, side.y<0, side.z> 0, side.z < 0},
            .duration = 0.1,
            .fitToScene = fit,
            .keepWorldUp = true});
        host.Settle();
        EXPECT_THAT(host.camera.position, IsNear(side.Normalized() * (fit ? std::sqrt(2) : 10)));
        EXPECT_THAT(host.camera.target, IsNear({}));
        EXPECT_NEAR(ViewFrame(host.camera).right.y, 0, 1e-9);
        // The margin is for the views from straight above and below, where up is level and y is 0.
        EXPECT_GT(host.camera.up.y, -1e-9);
        EXPECT_EQ(host.camera.projection, projection);
      }
    }
}

TEST(ClosestViewAlignShot, PullsWithinItsTolerance) {
  const struct {
    bool smooth;
    double tolerance, pull;
  } cases[] = {{false, 0.01, 1}, {true, 0.01, 1}, {true, 0.001, 0.6348}, {false, 0.001, 0}};
  for (const auto& e : cases) {
    TestHost host;
    // Two degrees make 1 - cos about 0.00061. The hard pull reaches a fifth of the tolerance:
    // 0.002 takes it in, 0.0002 does not. The smooth pull at 0.001 has a bell of 0.476 there,
    // which over the full pull of 0.75 gives 0.6348.
    host.camera.position = Math::Turn(host.camera.position, 2 * kRadiansPerDegree, {0, 1, 0});
    const double off = host.camera.position.x;
    host.BeginShot(ClosestViewAlignShotParameters{true, e.smooth, e.tolerance});
    host.Frame();
    // The snapped eye has x = 0 and the eye moves in a straight line, so the share of x lost is
    // the pull.
    EXPECT_NEAR(1 - host.camera.position.x / off, e.pull, 1e-4);
    EXPECT_THAT(host.camera.up, IsNear({0, 1, 0}));
    EXPECT_TRUE(host.IsShotActive());
  }
}

TEST(KeyframeShot, StaysAmongItsCameras) {
  const struct {
    int cameras;
    std::vector<double> times;
    // The cameras stand at x = 1, 2, 3. Evenly spaced, 0.25 is halfway from the first to the
    // second, hence 1.5, as also when the times do not match in number. Before the first time the
    // first camera holds, after the last time the last. Without cameras nothing moves.
    double x;  // after a quarter of the time
  } cases[] = {{3, {}, 1.5},
               {3, {0, 0.125, 0.375}, 2.5},
               {3, {0, 0.1, 0.2}, 3},
               {3, {0.5, 1, 1}, 1},
               {3, {0, 1}, 1.5},
               {1, {0}, 1},
               {0, {}, 0}};
  for (const auto& e : cases) {
    TestHost host;
    KeyframeShotParameters keyframes{std::vector(e.cameras, host.camera), e.times, 4};
    for (int i = 0; i < e.cameras; ++i) keyframes.cameras[i].position.x = i + 1;
    host.BeginShot(keyframes);
    for (double seconds : {1, 0}) host.AdvanceActiveShot(seconds);
    EXPECT_EQ(host.camera.position.x, e.x) << &e - cases;
    host.Settle();
    EXPECT_EQ(host.camera.position.x, e.cameras);
  }
}

TEST(ProjectionTransitionShot, BlendsOrSwitchesAtOnce) {
  for (bool transitions : {true, false}) {
    TestHost host;
    host.Parameters().UseProjectionTransitions = transitions;
    host.BeginShot(ProjectionTransitionShotParameters{1, 2, CameraParameters::Orthographic});
    for (double seconds : {0, 1, 0}) host.Frame(seconds);
    EXPECT_TRUE(host.camera.IsOrthographic());
    EXPECT_EQ(host.camera.position.z, 10);
    // One of two seconds gives half a blend; without transitions the value is -1 and the shot is
    // already over.
    EXPECT_NEAR(host.camera.projectionBlend, transitions ? 0.5 : -1, 1e-6);
    EXPECT_EQ(host.IsShotActive(), transitions);
  }
}

}  // namespace
}  // namespace Orbitor
