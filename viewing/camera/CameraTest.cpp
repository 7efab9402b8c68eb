/*
 * Checks the camera through what it shows: a camera is built, changed by a few calls, then asked
 * where a world point lands or what its frame and matrices have become. The arithmetic starts from
 * a new camera, whose window is 1 by 1 at distance 1, so a point at distance d lands at twice its
 * sideways offset over d. The last test covers the tie between a view state and its camera.
 */
#include <gtest/gtest.h>

#include <functional>
#include <numbers>
#include <random>

#include "krLinear/operations.h"
#include "viewing/camera/QVRCamera.h"
#include "viewing/camera/QVRViewState.h"

namespace krViewing {
namespace {

using krLinear::Point;
using krLinear::ProjMatrix;
using krLinear::Vector;
using CameraRef = kr::Reference<Camera>;

constexpr double kQuarterTurn = std::numbers::pi / 2;

// The type of expected comes from actual and is not deduced, so callers can pass a braced list.
void expectNear(const auto& actual, const decltype(actual)& expected, double tolerance = 1e-5) {
  for (int i = 0; i < 3; ++i) EXPECT_NEAR(actual[i], expected[i], tolerance) << "axis " << i;
}

// The rows also fix the signs of the angles: a positive pitch looks up, a positive yaw looks left
// and a positive roll tips the up vector to the right.
TEST(Camera, ShowsPointsWhereTheyBelong) {
  const struct {
    const char* name;
    std::function<void(Camera&)> change;
    Point point;
    double x, y;
  } cases[] = {
      {"new", [](Camera&) {}, {0.5, 0, 0.25}, 1, 0.5},
      {"wide", [](Camera& c) { c.setAspectRatio(2, false); }, {1, 1, 1}, 0.5, 1},
      {"low", [](Camera& c) { c.setAspectRatio(2, true); }, {1, 1, 0.5}, 1, 1},
      {"angle",
       [](Camera& c) { c.setAspectRatio(2, false), c.setVerticalFov(kQuarterTurn); },
       {1, 0, 1},
       0.5,
       1},
      {"left half", [](Camera& c) { c.setWindowRegion(0, 0, 0.5, 1); }, {0, 3, 0}, 1, 0},
      {"top right", [](Camera& c) { c.setWindowRegion(0.5, 0.75, 0.5, 0.25); }, {0, 0, 0.5}, -1, 1},
      {"offset", [](Camera& c) { c.setWindowOffset(1, -0.5); }, {0, 7, 0}, 1, -0.5},
      {"zoom in perspective", [](Camera& c) { c.setZoomFactor(2); }, {0.5, 0, 0}, 1, 0},
      {"zoom", [](Camera& c) { c.setOrthographic(true), c.setZoomFactor(2); }, {0.5, 9, 1}, 0.5, 1},
      {"plan",
       [](Camera& c) { c.setOrthographic(true), c.setOrthoWindow(10, 20, 80, 60); },
       {10, 80, 0},
       -1,
       1},
      {"pitch", [](Camera& c) { c.pitch(kQuarterTurn); }, {0, -1.5, 1}, 0, 1},
      {"yaw", [](Camera& c) { c.yaw(kQuarterTurn); }, {-1, -0.5, 0}, 1, 0},
      {"roll", [](Camera& c) { c.roll(kQuarterTurn); }, {0.5, 0, 0}, 0, 1},
      {"rolled pose",
       [](Camera& c) {
         c.setCameraTransform({0, -2, 0}, {}, kQuarterTurn);
       },
       {1, 0, 0},
       0,
       1},
      {"along the up vector",
       [](Camera& c) {
         // The new line of sight runs along the old up vector. X still points right and Y becomes
         // up, so from 10 above, (5, 2.5) gives 2 * 5 / 10 = 1 and 2 * 2.5 / 10 = 0.5.
         c.setPosition({0, 0, 10});
       },
       {5, 2.5, 0},
       1,
       0.5},
      {"on the centre", [](Camera& c) { c.setPosition({}); }, {0.5, 1, 0}, 1, 0},
      {"nonsense",
       [](Camera& c) {
         // None of these calls may change the camera, so the row expects the same as "new".
         c.setAspectRatio(0, true), c.setAspectRatio(-1, false), c.setVerticalFov(0);
         c.setOrthoWindow(5, 5, 0, 1), c.setWindowRegion(0, 0, 1, -1), c.setNearFarClip(10, 10);
         c.setZoomFactor(0), c.setUpVector({}), c.setRightVector({0, 1, 0});
       },
       {0.5, 0, 0.25},
       1,
       0.5},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const CameraRef camera = new QVRCamera;
    c.change(*camera);
    const Point shown = camera->pointInNDSpace(c.point);
    // The table holds no depths: z is compared with itself here, and its range is checked next.
    expectNear(shown, {c.x, c.y, shown.z});
    EXPECT_TRUE(shown.z > 0 && shown.z < 1) << shown.z;
  }
}

TEST(Camera, DepthsRunFromTheNearPlaneToTheFar) {
  for (const bool parallel : {false, true}) {
    const CameraRef camera = new QVRCamera;
    camera->setOrthographic(parallel);
    camera->setNearFarClip(2, 10);
    // The eye is at y = -1, so y = 1 lies at distance 2, on the near plane, and y = 9 at distance
    // 10, on the far one.
    expectNear(camera->pointInNDSpace({0, 1, 0}), {0, 0, 0});
    expectNear(camera->pointInNDSpace({0, 9, 0}), {0, 0, 1});
  }
}

// Points of a small grid often coincide, or lie along an axis of the frame.
TEST(Camera, TheFrameStaysOrthonormal) {
  std::mt19937 random(1);
  // Components are -1, 0 or 1, so the null vector comes up too. The 1. makes this a subtraction of
  // doubles; with unsigned numbers 0 - 1 would wrap round.
  const auto any = [&] { return Vector(random() % 3 - 1., random() % 3 - 1., random() % 3 - 1.); };
  const CameraRef camera = new QVRCamera;
  const std::function<void()> changes[] = {
      [&] { camera->setPosition(Point() + any()); },
      [&] { camera->setCOI(Point() + any()); },
      [&] { camera->setUpVector(any()); },
      [&] { camera->setRightVector(any()); },
      [&] { camera->setCameraTransform(Point() + any(), Point() + any(), any().x); },
      [&] { camera->pitch(kQuarterTurn); },
      [&] { camera->yaw(kQuarterTurn); }};
  for (int i = 0; i < 5000 && !HasFailure(); ++i) {
    changes[random() % std::size(changes)]();
    const Vector right = camera->getRightVector(), up = camera->getUpVector();
    // Z cross X is Y in a new camera. The order of the factors checks the handedness as well.
    expectNear(cross(up, right), camera->getDirection(), 1e-9);
    expectNear(Vector(right.length(), up.length(), right * up), {1, 1, 0}, 1e-9);
  }
}

TEST(Camera, TheViewOffsetIsExactFarFromTheOrigin) {
  const CameraRef camera = new QVRCamera;
  camera->setView({100000.3, 100000.1, 0}, {100001.3, 100001.1, 0}, {0, 0, 1});
  // The right vector is (1, -1, 0) / sqrt(2), so two products near 70711 almost cancel. Floats of
  // that size are 1/128 apart, hence the sum has to be taken in doubles.
  EXPECT_NEAR(camera->getViewMatrix()(3, 0), -0.2 / std::sqrt(2), 1e-5);
}

TEST(Camera, FixedMatricesFollowTheActiveEye) {
  const CameraRef camera = new QVRCamera;
  camera->setOverwriteCameraMatricesFromCurrent(0.2f);
  camera->setPosition({5, 5, 5});
  const auto eye = [&] { return Point(krLinear::HPoint(Point()) * camera->getWorldMatrix()); };
  expectNear(eye(), {0, -1, 0});
  camera->setActiveEye(kRightEye);
  expectNear(eye(), {0.1, -1, 0});

  // This sets the matrix of the left eye while the right one is active, so nothing may change
  // until the eye does.
  camera->setOverwriteCameraProjection(ProjMatrix(2), {});
  EXPECT_NE(camera->getProjectionMatrix(), ProjMatrix(2));
  camera->setActiveEye(kLeftEye);
  EXPECT_EQ(camera->getProjectionMatrix(), ProjMatrix(2));
  camera->setOverwriteCameraMatrices(false, true);
  expectNear(eye(), {5, 5, 5});
}

TEST(ViewState, OnlyTheCameraThatItShowsKnowsIt) {
  struct Counting : QVRViewState {
    void synchronizeCamera() override { ++calls; }
    int calls = 0;
  };
  const CameraRef first = new QVRCamera, second = new QVRCamera;
  kr::Reference<Counting> view = new Counting;
  view->setViewport(0, 0, 10, 10);
  view->setCamera(first);
  view->setViewport(0, 0, 1000, 500);
  view->setViewport(0, 0, 0, 500);
  *second = *first;
  EXPECT_EQ(second->getWindowWidth(), 2);
  second->synchronizeViewStates();
  first->synchronizeViewStates();
  // One call comes from setCamera() and one from the first camera. The second took over the values
  // but not the view, so it adds none.
  EXPECT_EQ(view->calls, 2);

  view->setCamera(second);
  first->synchronizeViewStates();
  EXPECT_EQ(view->calls, 3);
  view = nullptr;
  second->synchronizeViewStates();  // for the sanitizers
}

}  // namespace
}  // namespace krViewing
