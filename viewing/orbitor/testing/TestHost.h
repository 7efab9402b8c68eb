#pragma once

#include "viewing/orbitor/camera/CameraOperations.h"
#include "viewing/orbitor/testing/TestClock.h"

namespace Orbitor {

// For tests: a host whose camera is a plain record, with a clock of its own. The viewport is
// 1000 x 800, y is up, and the camera looks at the origin from (0, 0, 10) with half-angles of 45
// degrees. Declare it before everything that holds a timer.
class TestHost : public CameraOperations {
 public:
  TestHost() {
    GetApplicationParameters().SetViewportSize(1000, 800);
    camera.position = {0, 0, 10};
    camera.up = {0, 1, 0};
    camera.SetHorizontalFOV(45);
    camera.SetVerticalFOV(45);
    camera.orthoWidth = camera.orthoHeight = 20;
  }

  TestClock clock;
  CameraParameters camera;
  bool marksShots = false;  // with `inShot`, as the viewer does
  int applications = 0, updateRequests = 0;

  ApplicationParameters& Parameters() { return GetApplicationParameters(); }

  bool Frame(double seconds = 0.02) {
    clock.Advance(seconds);
    return PerformOperations();
  }
  // Frames until no more are wanted, for at most a minute.
  void Settle() {
    for (int i = 0; i < 3000 && Frame(); ++i) {
    }
  }
  // One operation from the middle of the viewport, with y running down.
  void Drag(OperationType type, int dx, int dy, int frames = 1) {
    BeginOperation(type, 500, 400);
    Frame();
    for (int i = 1; i <= frames; ++i) {
      UpdateOperationParams(500 + dx * i / frames, 400 + dy * i / frames, type);
      Frame();
    }
    EndOperation(type);
  }

  void ApplyCameraParameters(const CameraParameters& applied) override {
    const int projection = applied.inShot ? camera.projection : applied.projection;
    camera = applied;
    camera.projection = projection;
    camera.inShot = false;
    ++applications;
  }
  void QueryCameraParameters(CameraParameters& queried) const override {
    queried = camera;
    queried.inShot = marksShots && IsShotActive();
  }
  void RequestApplicationUpdate() override { ++updateRequests; }
};

}  // namespace Orbitor
