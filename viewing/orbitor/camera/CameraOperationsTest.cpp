/*
 * Drives the navigation hub through a TestHost, whose camera field shows what the steps have made
 * of the view. A test sets that camera or the parameters, begins operations or shots, runs single
 * frames or lets the host settle, and compares the result. Notifications, chained shots and
 * projection changes come first, then measured fits, visibility and the choice of bounds. The last
 * test needs no host.
 */
#include <functional>

#include "viewing/orbitor/camera/lens.h"
#include "viewing/orbitor/testing/TestHost.h"
#include "viewing/orbitor/testing/matchers.h"

namespace Orbitor {
namespace {

using enum OperationType;

// Writes each event as a sign and the number of its type: + for a begin, . for a step, - for an
// end.
struct Log : OperationObserver {
  void OnBeginOperation(OperationType type, const CameraParameters&) override { Note('+', type); }
  void OnPerformOperation(OperationType type, double, const CameraParameters&) override {
    Note('.', type);
  }
  void OnEndOperation(OperationType type) override { Note('-', type); }
  void Note(char what, OperationType type) {
    text += what + std::to_string(int(type));
    // Runs inside the notification, so a test can change the observer list while the hub walks it.
    then();
  }
  std::string text;
  std::function<void()> then = [] {};
};

TEST(CameraOperations, RunsOperationsInOrderAndTellsObservers) {
  TestHost host;
  Log log, leaving, dropped;
  for (Log* observer : {&leaving, &dropped, &log}) host.AddOperationObserver(observer);
  // The first observer removes itself and the second at the first event, so the second is gone
  // before its turn and its text stays empty.
  leaving.then = [&] {
    host.RemoveOperationObserver(&leaving);
    host.RemoveOperationObserver(&dropped);
  };
  for (int bad : {-1, 11, 12}) EXPECT_FALSE(host.BeginOperation(OperationType{bad}, 0, 0));
  EXPECT_FALSE(host.Frame());
  for (OperationType type : {Zoom, Pan, Pan}) host.BeginOperation(type, 0, 0);
  host.UpdateOperationParams(9, 0, AllOperations);
  EXPECT_TRUE(host.Frame());
  EXPECT_EQ(host.applications, 1);
  host.EndOperation(AllOperations);
  EXPECT_FALSE(host.IsOperationActive(AllOperations));
  // The second Pan ends the first, hence -0+0. A frame steps by type number, not by the order of
  // beginning: Pan (0) comes before Zoom (5).
  EXPECT_EQ(log.text, "+5+0-0+0.0.5-0-5");
  EXPECT_EQ(leaving.text + dropped.text, "+5");
}

TEST(CameraOperations, AShotObserverMayBeginTheNextShot) {
  TestHost host;
  struct Chain : ShotObserver {
    void OnShotEnd(Shot*, const CameraParameters& camera) override {
      ends.push_back(camera.position.x);
      Next();
    }
    void Next() {
      // The shot must begin first, because an observer is refused while no shot plays.
      host->BeginShot(TrackShotParameters{.distance = 1});
      host->SetActiveShotObserver(this);
    }
    TestHost* host;
    std::vector<double> ends;
  } chain;
  chain.host = &host;
  EXPECT_FALSE(host.SetActiveShotObserver(&chain));
  chain.Next();
  EXPECT_TRUE(host.Frame());
  EXPECT_TRUE(host.Frame());
  host.BeginShot(TrackShotParameters{});
  host.Settle();
  // The two frames end shots at x 1 and 2. The plain shot then ends the third before it has had a
  // frame, so 2 comes again.
  EXPECT_THAT(chain.ends, testing::ElementsAre(1, 2, 2));
  EXPECT_FALSE(host.IsShotActive());
}

TEST(CameraOperations, DropsAStepThatGivesNoCamera) {
  TestHost host;
  host.camera.SetVerticalFOV(0);
  const CameraParameters start = host.camera;
  host.FitAllToView();
  host.Settle();
  EXPECT_EQ(host.camera, start);
}

TEST(CameraOperations, ProposesAndBlendsTheProjection) {
  TestHost host;
  host.marksShots = true;
  host.BeginShot(ViewAlignShotParameters{.duration = 9});
  // A live orbit holds the orthographic proposal back; it comes with the first frame after the
  // orbit's end.
  host.BeginOperation(Orbit, 0, 0);
  host.Frame();
  EXPECT_FALSE(host.GetCameraParameters().IsOrthographic());
  host.EndOperation(Orbit);
  host.Frame();
  EXPECT_TRUE(host.GetCameraParameters().IsOrthographic());
  host.EndShot();

  host.Parameters().UseProjectionTransitions = true;
  host.camera.projection = CameraParameters::Orthographic;
  EXPECT_TRUE(host.AutoSwitchToPerspectiveProjection());
  host.Frame(0.1);
  EXPECT_NEAR(host.camera.projectionBlend, 0.3, 1e-6);
  host.Settle();
  EXPECT_EQ(host.camera.projectionBlend, 0);
}

// How far the points reach towards the edges of the picture: 1 when the farthest touches one.
double reach(const CameraParameters& camera, const std::vector<Vector3>& points) {
  // In perspective each edge has its own angle, so the four are compared apart: with rightFov 25,
  // a point 4.66 to the right at depth 10 gives 0.466 / 0.466, about 1.
  double most = 0;
  for (const Vector3& point : points) {
    const Vector3 p = ViewFrame(camera).ToLocal(point - camera.position);
    EXPECT_GT(p.z, 0);
    if (camera.IsOrthographic())
      most = std::max(
          {most, 2 * std::abs(p.x) / camera.orthoWidth, 2 * std::abs(p.y) / camera.orthoHeight});
    else
      most = std::max(
          {most, p.x / p.z / tanDegrees(camera.rightFov), -p.x / p.z / tanDegrees(camera.leftFov),
           p.y / p.z / tanDegrees(camera.topFov), -p.y / p.z / tanDegrees(camera.bottomFov)});
  }
  return most;
}

TEST(CameraOperations, FitsTouchTheEdgesOfThePicture) {
  for (double size : {0.05, 3e4})
    for (int variant = 0; variant < 8; ++variant) {
      // Bit 1 of the variant chooses the box, bit 2 the projection and bit 4 the narrow left side:
      // 6 is a sphere in projection 1 with leftFov 5.
      const bool box = variant & 1, narrow = variant & 4;
      TestHost host;
      host.camera.projection = variant >> 1 & 1;
      host.camera.position = {3, 4, 5};
      host.camera.leftFov = narrow ? 5 : 50;
      host.camera.rightFov = 25;
      host.camera.topFov = 12;
      if (!host.camera.IsOrthographic()) host.camera.orthoHeight = 0;
      ApplicationParameters& p = host.Parameters();
      p.GlobalBoundGeometry = box ? ApplicationParameters::Box : ApplicationParameters::Sphere;
      p.GlobalCenter = Vector3(9, 2, -4) * size;
      p.GlobalBoundingRadius = size;
      p.GlobalBoundingBox =
          Box3(p.GlobalCenter, Vector3(1, 2, 0.5) * size, {1, 1, 0}, {0, 1, 1}, {});
      std::vector<Vector3> points;
      for (int i = 0; i < (box ? 8 : 20000); ++i) {
        // For the sphere, z climbs evenly from -0.99995 to 0.99995 while the angle keeps turning,
        // which covers the whole surface.
        const double z = (i + 0.5) / 10000 - 1, r = std::sqrt(1 - z * z), angle = i * 2.399963;
        points.push_back(box ? p.GlobalBoundingBox.GetCorner(i)
                             : p.GlobalCenter +
                                   Vector3(r * std::cos(angle), r * std::sin(angle), z) * size);
      }
      host.FitAllToView();
      host.Settle();
      // Corners are exact, but the samples can miss the point where the sphere touches an edge,
      // hence the wider tolerance.
      EXPECT_NEAR(reach(host.camera, points), 1, box ? 1e-9 : 2e-3) << variant;
      EXPECT_THAT(ViewFrame(host.camera).forward, IsNear(Vector3(-3, -4, -5).Normalized()));
    }
}

TEST(CameraOperations, FindsAnUpForAnyView) {
  // An up along the view itself is the hardest input. For a unit result, the length is 1 only if
  // it is square to the view.
  for (const Vector3& view : {Vector3(0, 1, 0), Vector3(1, 2, 3)})
    EXPECT_NEAR(upSquareTo(view, view).Cross(view.Normalized()).Length(), 1, 1e-12);
}

TEST(CameraOperations, KnowsWhatIsOutOfView) {
  // The centres lie close to the limit. They fit a radius of 1 and edges 10 off the axis at depth
  // 10: 11.4 aside is 1.4 / sqrt(2) = 0.99 outside and still touches, 11.5 gives 1.06.
  const struct {
    int projection;
    Vector3 center;
    bool outside;
  } cases[] = {{0, {}, false},           {0, {0, 0, 11.1}, true},  {0, {11.4, 0, 0}, false},
               {0, {0, -11.5, 0}, true}, {1, {10.9, 0, 9}, false}, {1, {0, 11.1, -90}, true}};
  for (const auto& e : cases) {
    TestHost host;
    host.camera.projection = e.projection;
    host.Parameters().GlobalCenter = e.center;
    EXPECT_EQ(host.IsSceneOutsideView(host.camera), e.outside) << &e - cases;
  }
  TestHost host;
  EXPECT_FALSE(host.ConstrainPivotToViewport());
  // This pivot is 4 behind the eye at z 10, so it goes 4 in front of it, to z 6.
  host.camera.pivot = {3, 0, 14};
  EXPECT_TRUE(host.ConstrainPivotToViewport());
  EXPECT_EQ(host.camera.pivot, Vector3(0, 0, 6));
  EXPECT_EQ(host.camera.target, Vector3::Zero);
}

TEST(CameraOperations, ChoosesTheSceneBounds) {
  TestHost host;
  ApplicationParameters& p = host.Parameters();
  const auto radius = [&] {
    host.RecalculateSceneBounds();
    return p.SceneBoundingRadius;
  };
  // The global radius is 9, the UCS's 5 and the selection's 2, so the number tells whose bounds
  // were chosen. The lock at the end keeps the 2 though the selection is gone.
  p.GlobalBoundingRadius = 9;
  host.SetUCSBoundingSphere(5, {});
  EXPECT_EQ(radius(), 9);
  p.UsePrimaryDirections = false;
  EXPECT_EQ(radius(), 5);
  host.SetGeometrySelection(2, {1, 1, 1});
  EXPECT_EQ(radius(), 2);
  EXPECT_EQ(host.camera.pivot, Vector3(1));
  p.LockToSelection = true;
  host.ResetGeometrySelection();
  EXPECT_EQ(radius(), 2);
}

TEST(ParameterOverrides, OverlappingUsersMayEndInAnyOrder) {
  ApplicationParameters parameters;
  ParameterOverrides overrides(parameters);
  int first = 0, second = 0;
  overrides.Set(&first, &ApplicationParameters::OrbitMultiplier, 10);
  overrides.Set(&second, &ApplicationParameters::OrbitMultiplier, 20);
  parameters.PanMultiplier = 3;
  // The first user's end must not undo the value of the second, who still holds it. Only the last
  // one out brings back the 5 from before both.
  overrides.Restore(&first);
  EXPECT_EQ(parameters.OrbitMultiplier, 20);
  overrides.Restore(&second);
  EXPECT_EQ(parameters.OrbitMultiplier, 5);
  EXPECT_EQ(parameters.PanMultiplier, 3);
}

}  // namespace
}  // namespace Orbitor
