/*
 * Checks the value types against hand-worked numbers and, for rotations, against each other. The
 * random directions come from a fixed seed, so each run starts from the same state. The camera
 * tests share one simple camera and change single fields of it to reach a particular branch.
 */
#include <random>

#include "viewing/orbitor/testing/matchers.h"
#include "viewing/orbitor/values/Box2.h"
#include "viewing/orbitor/values/Box3.h"
#include "viewing/orbitor/values/Plane3D.h"

namespace Orbitor {
namespace {

// The target stays at the origin, so the viewing distance is 10 and a slope of 1 spans 10 units.
CameraParameters lookingAlongY() {
  CameraParameters camera;
  camera.position = {0, -10, 0};
  camera.up = {0, 0, 1};
  camera.SetHorizontalFOV(45);
  camera.SetVerticalFOV(45);
  return camera;
}

TEST(OrbitorValues, ShortVectors) {
  // The lengths lie on either side of kEpsilon, about 1.2e-7, and further down of kRootEpsilon,
  // about 3.45e-4.
  EXPECT_EQ(Vector3(1e-8, 0, 0).Normalize(), Vector3::Zero);
  EXPECT_EQ(Vector3(2e-7, 0, 0).Normalize(), Vector3(1, 0, 0));
  EXPECT_EQ(Vector3(1e-4, 0, 0).preventCollapse(), Vector3(1, 0, 0));
  EXPECT_EQ(Vector3(1e-3, 0, 0).preventCollapse(), Vector3(1e-3, 0, 0));
}

TEST(OrbitorValues, SignedAngles) {
  // The third case has a reference square to the turning axis, which leaves the sign positive. The
  // last has no direction at all and counts as opposite.
  const struct {
    Vector3 other, reference;
    double angle;
  } cases[] = {{{0, 1, 0}, {0, 0, 1}, -kPi / 2}, {{0, 1, 0}, {0, 0, -1}, kPi / 2},
               {{0, 1, 0}, {1, 0, 0}, kPi / 2},  {{-1, 1, 0}, {0, 0, 1}, -0.75 * kPi},
               {{3, 0, 0}, {0, 0, 1}, 0},        {{-1, 0, 0}, {0, 0, 1}, kPi},
               {{0, 0, 0}, {0, 0, 1}, kPi}};
  for (const auto& c : cases)
    EXPECT_DOUBLE_EQ(Vector3(2, 0, 0).FindAngleWith(c.other, c.reference), c.angle);
}

TEST(OrbitorValues, RotationsAgreeWithEachOther) {
  // Pins the sense of rotation: a quarter turn about z takes x to -y.
  EXPECT_THAT(Math::Turn({1, 0, 0}, kPi / 2, {0, 0, 1}), IsNear({0, -1, 0}));
  std::mt19937 random(1);
  std::normal_distribution<double> normal;
  const auto direction = [&] {
    return Vector3{normal(random), normal(random), normal(random)}.Normalized();
  };
  for (int i = 0; i < 200; ++i) {
    // Every tenth round uses opposite vectors, to reach the special case in QuaternionFromTo.
    const Vector3 axis = direction(), v = direction(), w = i % 10 ? direction() : -v;
    // Runs from -0.995 pi to 0.995 pi and misses 0, so half the angle stays below a quarter turn
    // and its cosine positive.
    const double angle = kPi * (i - 99.5) / 100;
    const Quaternion q = Math::QuaternionFromAxisAngle(axis, angle);
    const Quaternion toW = Math::QuaternionFromTo(v, w);
    const Quaternion again = Math::QuaternionFromMatrix(Math::QuaternionToMatrix(q));
    EXPECT_THAT(Math::RotateByQuaternion(toW, v), IsNear(w));
    // The order matters: v first goes to w, and only then turns about the axis.
    EXPECT_THAT(Math::RotateByQuaternion(Math::QuaternionMultiply(toW, again), v),
                IsNear(Math::Turn(w, angle, axis)));
    EXPECT_THAT(Math::RotateByQuaternion(Math::QuaternionInverse(toW), w), IsNear(v));
    // The start is the identity with its sign reversed, so the dot product is negative and the
    // interpolation has to flip q to get a quarter of the angle.
    EXPECT_THAT(Math::RotateByQuaternion(Math::QuaternionSlerp(0.25, {-1, 0, 0, 0}, q), v),
                IsNear(Math::Turn(v, angle / 4, axis)));
  }
}

TEST(OrbitorValues, Rectangle) {
  const Box2 box({1, 0}, {1, 2});
  EXPECT_TRUE(box.IsPointInside({0, -2}));
  EXPECT_FALSE(box.IsPointInside({2, 0}));
  Vector2 local;
  // The box reaches from y = -2 to 2, so the point lies on the excluded upper edge, yet its local
  // coordinates are still filled in.
  EXPECT_FALSE(box.GetLocalCoords({1.5, 2}, local));
  EXPECT_EQ(local, Vector2(0.5, 1));
  float corners[12];
  box.ToArray(corners, 5);
  EXPECT_THAT(corners, testing::ElementsAre(0, -2, 5, 0, 2, 5, 2, 2, 5, 2, -2, 5));
}

TEST(OrbitorValues, OrientedBox) {
  // The axes come out as x, y and z: y loses its part along x, and the last argument has no
  // influence.
  const Box3 box({}, {1, 2, 3}, {2, 0, 0}, {1, 1, 0}, {7, 7, 7});
  EXPECT_EQ(box.GetCorner(5), Vector3(1, -2, 3));
  EXPECT_TRUE(box.IsPointInside({0.9, -1.9, 2.9}));
  EXPECT_FALSE(box.IsPointInside({0, 2, 0}));
  const Vector3 sides[] = {{0, 0, 1}, {1, 0, 0}, {0, 0, -1}, {-1, 0, 0}, {0, 1, 0}, {0, -1, 0}};
  for (int face = 0; face < 6; ++face) {
    // Corners run counter-clockwise seen from outside, so taking them as 2, 1, 0 gives the
    // clockwise order that makes the plane's normal point outwards.
    const Plane3D plane(box.GetCornerByFaceID(face, 2), box.GetCornerByFaceID(face, 1),
                        box.GetCornerByFaceID(face, 0));
    EXPECT_EQ(plane.normal, sides[face]);
    EXPECT_EQ(plane.Distance(box.GetCornerByFaceID(face, 3)), 0);
    // The centre lies behind every face.
    EXPECT_LT(plane.Distance({}), 0);
  }
}

TEST(OrbitorValues, CamerasAreEqualWithinTheTolerance) {
  const CameraParameters a = lookingAlongY();
  CameraParameters b = a;
  b.inShot = true;
  // The squared distance, 1e-8, is within kEpsilon, and `inShot` isn't compared.
  b.position.x += 1e-4;
  EXPECT_TRUE(CameraCheckEqual(&a, &b));
  EXPECT_FALSE(CameraCheckEqual(&a, nullptr));
  // The blend is compared exactly, so even this tiny change counts.
  b.projectionBlend += 1e-12;
  EXPECT_FALSE(CameraCheckEqual(&a, &b));
}

TEST(OrbitorValues, ScreenRays) {
  CameraParameters camera = lookingAlongY();
  // The view now ends at the view direction on top, so row 0 is 10 units below the centre and row
  // 50 level with it.
  camera.topFov = 0;
  Vector3 origin, direction;
  GetScreenRay(75, 0, 100, 50, camera, origin, direction);
  EXPECT_EQ(origin, camera.position);
  EXPECT_THAT(direction, IsNear({5, 10, -10}));
  camera.projection = CameraParameters::Orthographic;
  GetScreenRay(0, 50, 100, 50, camera, origin, direction);
  EXPECT_THAT(origin, IsNear({-10, -10, 0}));
  EXPECT_EQ(direction, Vector3(0, 10, 0));
  camera.orthoWidth = 4;  // as a fit or a zoom leaves it, with an up that leans into the view
  camera.orthoHeight = 2;
  camera.up = {0, 1, 1};
  GetScreenRay(0, 50, 100, 50, camera, origin, direction);
  // Column 0 is half the width of 4 to the left and row 50 half the height of 2 up, whatever the
  // angles say.
  EXPECT_THAT(origin, IsNear({-2, -10, 1}));
}

TEST(OrbitorValues, LevellingKeepsACameraUpsideDown) {
  CameraParameters camera = lookingAlongY();
  // The camera is already upright, so there is nothing to change and the answer is false.
  EXPECT_FALSE(AlignCameraToUpDirection(camera, {0, 0, 1}));
  camera.position.z = 10;
  // The 0.3 is roll. The negative z makes the camera upside down, so the levelled up is negated as
  // well.
  camera.up = {0.3, -1, -1};
  EXPECT_TRUE(AlignCameraToUpDirection(camera, {0, 0, 2}));
  EXPECT_THAT(camera.up, IsNear({0, -0.5, -0.5}));
}

}  // namespace
}  // namespace Orbitor
