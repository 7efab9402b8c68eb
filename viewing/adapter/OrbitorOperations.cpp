/*
 * Carries camera parameters between the navigation library and the viewer, converting units on the
 * way. New cameras go out through the adapter; queries are answered from a change still waiting in
 * the viewer or else from the camera on display. Operations and shots also pass through here, so
 * that the adapter learns of walking and is woken when a shot begins or ends. With several
 * viewports, areas and rays are worked out for the one concerned instead of the whole window.
 */
#include "viewing/adapter/OrbitorOperations.h"

#include "viewing/adapter/OrbitorInterface.h"
#include "viewing/adapter/conversions.h"
#include "viewing/viewer/Viewer.h"

namespace krViewing {

using Orbitor::CameraParameters;
using Orbitor::OperationType;
using Orbitor::Vector3;

namespace {

// Turns a full angle in radians into half of it in degrees: a field of view of 0.6 becomes about
// 17.2.
constexpr double kHalfDegreesPerRadian = 90 / std::numbers::pi;

}  // namespace

OrbitorOperations::OrbitorOperations(OrbitorInterface* adapter) : m_adapter(adapter) {
  Orbitor::ApplicationParameters& parameters = CameraOperations::GetApplicationParameters();
  parameters.WorldUpDirection = kDefaultUp;
  parameters.WorldFrontDirection = kDefaultFront;
  parameters.HomeCamera.position = {-30, 30, 30};
  parameters.HomeCamera.up = kDefaultUp;
}

void OrbitorOperations::ApplyCameraParameters(const CameraParameters& camera) {
  m_adapter->doSetCamera(camera);
}

void OrbitorOperations::QueryCameraParameters(CameraParameters& camera) const {
  const Viewer* const viewer = m_adapter->getViewer();
  // A waiting change comes first, so that the next step of a movement builds on the previous one
  // even if the host hasn't shown it yet.
  if (viewer && viewer->isOrbitorChangePending()) {
    camera = viewer->getOrbitorParameters();
    return;
  }
  const Camera* const shown = m_adapter->getCamera();
  // Without a camera the caller's values stay as they were.
  if (!shown) return;
  camera.position = toOrbitor(shown->getPosition());
  camera.target = toOrbitor(shown->getCOI());
  camera.up = toOrbitor(shown->getUpVector());
  camera.SetVerticalFOV(shown->getVerticalFov() * kHalfDegreesPerRadian);
  camera.SetHorizontalFOV(shown->getHorizontalFov() * kHalfDegreesPerRadian);
  if (krLinear::Point point; viewer) {
    viewer->getPointOfInterest(point);
    camera.pivot = toOrbitor(point);
  }
  camera.inShot = m_inShot;
  camera.projection =
      shown->isOrthographic() ? CameraParameters::Orthographic : CameraParameters::Perspective;
  // The host has to invert this when it takes a camera over: a window height of 2 at zoom 3 gives
  // 6 here, and 6 / 2 gives the zoom back.
  camera.orthoWidth = shown->getWindowWidth() * shown->getZoomFactor();
  camera.orthoHeight = shown->getWindowHeight() * shown->getZoomFactor();
}

void OrbitorOperations::RequestApplicationUpdate() { m_adapter->setActive(true); }

bool OrbitorOperations::BeginOperation(OperationType type, int x, int y) {
  const bool begun = CameraOperations::BeginOperation(type, x, y);  // which may end one
  // Comes after the base call, since an operation ended in there through EndOperation would reset
  // the flag.
  m_adapter->setWalking(type == OperationType::Fly);
  return begun;
}

bool OrbitorOperations::EndOperation(OperationType type) {
  const bool ended = CameraOperations::EndOperation(type);
  m_adapter->setWalking(false);
  return ended;
}

void OrbitorOperations::OnBeginShot(Orbitor::Shot*) {
  m_inShot = true;
  m_adapter->setActive(true);
}

void OrbitorOperations::OnEndShot(Orbitor::Shot*) {
  m_inShot = false;
  m_adapter->setActive(true);
}

bool OrbitorOperations::IsActive() const {
  return IsOperationActive(OperationType::AllOperations) || IsShotActive();
}

Orbitor::Box2 OrbitorOperations::GetViewportAt(int x) const {
  const Viewer* const viewer = m_adapter->getViewer();
  if (!viewer || viewer->numActiveViewports() < 2) return CameraOperations::GetViewportAt(x);
  int windowWidth, windowHeight;
  m_adapter->getViewportSize(windowWidth, windowHeight);
  double windowX, windowY, left = 0, bottom = 0, width = 1, height = 1;
  m_adapter->orbitorToVirtual(x, 0, windowX, windowY);
  viewer->getViewportRegion(left, bottom, width, height, windowX, windowY);
  // The region is in fractions of the window, the box in pixels as centre and half size. In a
  // window of 800 by 600, the right half has left 0.5 and width 0.5, so half is (200, 300) and the
  // centre (600, 300). At least one pixel each way keeps the size from being zero.
  const Orbitor::Vector2 half(std::max(windowWidth * width, 1.0) / 2,
                              std::max(windowHeight * height, 1.0) / 2);
  return {Orbitor::Vector2(windowWidth * left, windowHeight * bottom) + half, half};
}

void OrbitorOperations::CalculateScreenRay(int x, int y, int width, int height, Vector3& origin,
                                           Vector3& direction) {
  const Viewer* const viewer = m_adapter->getViewer();
  if (viewer && viewer->numActiveViewports() > 1)
    GetViewportRay(x, y, origin, direction);
  else
    CameraOperations::CalculateScreenRay(x, y, width, height, origin, direction);
}

}  // namespace krViewing
