/*
 * Provides a small host application and a viewer that tests can step by hand. Events reach the
 * host's dispatch, which hands mouse and space mouse input to navigation and uses each time event
 * to copy the camera that navigation wants into the one on display. NavigatedViewer ties host,
 * viewer and test clock together, so time passes for a test only as it steps.
 */
#pragma once

// For tests: a host with navigation, as an application would write it, and a box to look at.

#include <filesystem>

#include "viewing/adapter/OrbitorInterface.h"
#include "viewing/adapter/OrbitorOperations.h"
#include "viewing/adapter/conversions.h"
#include "viewing/orbitor/manager/ViewManager.h"
#include "viewing/orbitor/testing/TestClock.h"
#include "viewing/orbitor/testing/matchers.h"
#include "viewing/viewer/TestViewer.h"

namespace krViewing::stage {

// The pictures and texts that the build has made.
inline void useBuiltResources() {
  // Two levels up from the running program, so build/tests/run finds build/resources. The link
  // exists only on Linux.
  const auto build = std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path();
  krSupport::ApplicationSettings::instance().addDirectoryToSearchPath(
      krSupport::kResourceSearchPath, (build / "resources").u16string().c_str());
}

// From -1 to 1. Across x it is red, across y green, across z blue.
inline Ref<krScene::Group> colouredBox() {
  const Ref<krScene::Group> box = new krScene::Group;
  for (const int axis : {0, 1, 2})
    for (const double side : {-1, 1}) {
      double matrix[12] = {};
      // The matrix holds the images of the square's x, y and z, then its origin. For axis 0 and
      // side 1 these are y, z, x and the corner (1, -1, -1). Side -1 flips both x and the normal,
      // which keeps the frame right-handed and turns the face outwards.
      matrix[(axis + 1) % 3] = matrix[6 + axis] = matrix[9 + axis] = side;
      matrix[9 + (axis + 1) % 3] = -side;
      matrix[3 + (axis + 2) % 3] = 1;
      matrix[9 + (axis + 2) % 3] = -1;
      const auto face = square(std::array{u"1 0 0", u"0 1 0", u"0 0 1"}[axis], 0, 0, 2);
      face->setMatrix(krLinear::AffineMatrix(matrix));
      box->insertChild(face);
    }
  return box;
}

class NavigatingHost : public Host, public OrbitorInterface {
 public:
  static constexpr int kWidth = 560, kHeight = 480;

  void start(Viewer& viewer) {
    useBuiltResources();
    setUp(viewer, *this, colouredBox().get());
    viewer.setPositionAndSize(0, 0, kWidth, kHeight);
    Camera& camera = *viewer.getCamera(0);
    camera.setOrthographic(false);
    camera.setVerticalFov(0.6);
    camera.setView({-5, 7, 4}, {0, 0, 0}, {0, 0, 1});
    viewer.setOrbitor(this);
    // Has to match the extent of colouredBox.
    const krSupport::BoundingBox bounds({-1, -1, -1}, {1, 1, 1});
    setBoundingBox(bounds);
    setGlobalBoundingBox(bounds);
  }

  Orbitor::CameraParameters camera() const {
    Orbitor::CameraParameters now;
    // Gives the waiting camera while a change is pending, otherwise the one on display.
    getCameraOperations()->QueryCameraParameters(now);
    return now;
  }
  std::vector<IString> messages() const {
    std::vector<IString> names;
    for (const auto& event : events)
      if (event->type == krInput::kMessage) names.push_back(event->name);
    return names;
  }

  bool intersect(double x, double y, krLinear::Point& hit) override {
    const kr::Reference<Intersector> picker = getViewer()->createIntersector(1, x, y);
    if (!picker->intersect(x, y)) return false;
    hit = picker->getIntersectionPoint(0);
    return true;
  }

  void dispatch(krInput::Event& event) override {
    Host::dispatch(event);
    const double x = event.positionX, y = event.positionY;
    if (event.type == krInput::kTime) moveCamera();
    if (event.type == krInput::kMotion) onMouseMove(x, y);
    if (event.type == krInput::kNative) onSpaceMouse(&event);
    // Motion, time and native events are dealt with above, as from here on only the left button
    // counts.
    if (event.button != krInput::kLeftButton) return;
    if (event.type == krInput::kPress || event.type == krInput::kDoublePress) onMouseDown(x, y);
    if (event.type != krInput::kRelease) return;
    onMouseUp(x, y);
    if (getNavBarButtonTag()) onSetActiveTool(getNavBarButtonTag(), true);
  }

 private:
  void moveCamera() {
    Viewer* const viewer = getViewer();
    if (!viewer || !viewer->performOrbitorActiveOperations()) return;
    const Orbitor::CameraParameters& wanted = viewer->getOrbitorParameters();
    Camera& shown = *getCamera();
    shown.setView(toPoint(wanted.position), toPoint(wanted.target), toVector(wanted.up));
    // The projection is left alone during a shot; a wanted change of it is taken over with a
    // camera outside the shot.
    if (!wanted.inShot) shown.setOrthographic(wanted.IsOrthographic());
    shown.setZoomFactor(wanted.orthoHeight / shown.getWindowHeight());
    viewer->setPointOfInterest(toPoint(wanted.pivot));
    // Comes last: from now on queries read the camera on display again, which by then holds all
    // the wanted values.
    viewer->setOrbitorChangePending(false);
  }
};

// A realized viewer with such a host, stepped by hand and by a clock of its own.
struct NavigatedViewer {
  NavigatedViewer() {
    host.start(viewer);
    static_cast<Display&>(viewer).realize();
    step();
  }

  void step(double seconds = 0.02) {
    // Time moves before the viewer steps, so that this very frame sees it.
    clock.Advance(seconds);
    viewer.setActivityStatus(true);  // so that it doesn't sleep
    viewer.step();
  }
  // Until shots and fades are over.
  void settle() {
    // Adds up to 1.22 seconds: one short step, then two long ones.
    step();
    for (int i = 0; i < 2; ++i) step(0.6);
  }

  // Members are built in this order and destroyed in reverse, so the clock is there before viewer
  // and host and outlasts them.
  Orbitor::TestClock clock;
  Viewer viewer;
  NavigatingHost host;
};

// Settings is the first base and therefore in place before the viewer is constructed.
class Navigation : public Settings, protected NavigatedViewer {};

}  // namespace krViewing::stage
