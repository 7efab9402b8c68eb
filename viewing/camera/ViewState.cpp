/*
 * Keeps the settings of a view and its tie to the camera. The setters for stereo and the camera
 * adjustment store their value and then call the hook updateStereo(), while setViewport() acts on
 * the camera directly. The camera is told of the view in setCamera() and told to forget it when
 * the view changes cameras or goes away.
 */
#include "viewing/camera/ViewState.h"

#include "support/services/krQTPClient.h"

namespace krViewing {

// Keeps the registration if both show the same camera already. Otherwise the old camera forgets
// this view, and the new one is not told of it.
ViewState& ViewState::operator=(const ViewState& other) {
  if (m_camera && m_camera != other.m_camera) m_camera->unregisterViewState(this);
  m_camera = other.m_camera;
  m_values = other.m_values;
  return *this;
}

ViewState::~ViewState() {
  if (m_camera) m_camera->unregisterViewState(this);
}

// Setting the present camera again leaves it registered once. The hook runs for a null camera,
// too. The viewport's ratio is not passed on here, but at the next setViewport().
void ViewState::setCamera(kr::Reference<Camera> camera) {
  if (m_camera) m_camera->unregisterViewState(this);
  m_camera = std::move(camera);
  if (m_camera) m_camera->registerViewState(this);
  synchronizeCamera();
}

QVR::Devices::ARenderCamera* ViewState::getNativeCamera() const {
  return m_camera ? m_camera->getNativeCamera() : nullptr;
}

void ViewState::setViewport(int x, int y, int width, int height) {
  m_values.x = x;
  m_values.y = y;
  m_values.width = width;
  m_values.height = height;
  // An empty viewport is stored but has no ratio to pass on. With 1000 by 500 the ratio is 2, and
  // a window of height 1 becomes 2 wide.
  if (m_camera && width > 0 && height > 0)
    m_camera->setAspectRatio(float(width) / float(height), false);
}

void ViewState::getViewport(int& x, int& y, int& width, int& height) const {
  x = m_values.x;
  y = m_values.y;
  width = m_values.width;
  height = m_values.height;
}

void ViewState::enableStereo() {
  m_values.stereo = true;
  // The attribute may be missing. disableStereo() doesn't set it back.
  if (auto* used = krSupport::krQTPClient::instance().getBooleanAttribute(krSupport::kQTPStereo))
    used->setValue(true);
  updateStereo();
}

void ViewState::disableStereo() {
  m_values.stereo = false;
  updateStereo();
}

void ViewState::setStereoEyeDistance(double distance) {
  m_values.eyeDistance = distance;
  updateStereo();
}

// With the defaults, a focus distance of 1 and a factor of 0.03, this gives 0.03. The distance
// that was set counts again once the automatic is off or the camera is gone.
double ViewState::getStereoEyeDistance() const {
  if (!m_values.automaticEyeDistance || !m_camera) return m_values.eyeDistance;
  return m_camera->getFocusDistance() * m_values.eyeDistanceFactor;
}

void ViewState::setStereoAutomaticEyeDistanceAdjustment(bool on) {
  m_values.automaticEyeDistance = on;
  updateStereo();
}

void ViewState::setStereoAutomaticEyeDistanceFactor(double factor) {
  m_values.eyeDistanceFactor = factor;
  updateStereo();
}

void ViewState::enableCameraAdjustment(const Range2d& region, const Point2& offset,
                                       const Tuple3& rotation, const Vector& move) {
  m_values.adjusted = true;
  m_values.adjustment = {region, offset, rotation, move};
  updateStereo();
}

void ViewState::getCameraAdjustment(Range2d& region, Point2& offset, Tuple3& rotation,
                                    Vector& move) const {
  region = m_values.adjustment.region;
  offset = m_values.adjustment.offset;
  rotation = m_values.adjustment.rotation;
  move = m_values.adjustment.move;
}

// The values stay, so getCameraAdjustment() still returns them.
void ViewState::disableCameraAdjustment() {
  m_values.adjusted = false;
  updateStereo();
}

// Unlike the setters above, those for manual stereo don't call updateStereo(). They store their
// values whether manual stereo is on or not.
void ViewState::setManualStereoWindowRegion(const Range2d& left, const Range2d& right) {
  m_values.left.region = left;
  m_values.right.region = right;
}

void ViewState::getManualStereoWindowRegion(Range2d& left, Range2d& right) const {
  left = m_values.left.region;
  right = m_values.right.region;
}

void ViewState::setManualStereoWindowOffset(const Point2& left, const Point2& right) {
  m_values.left.offset = left;
  m_values.right.offset = right;
}

void ViewState::getManualStereoWindowOffset(Point2& left, Point2& right) const {
  left = m_values.left.offset;
  right = m_values.right.offset;
}

void ViewState::setManualStereoRotate(const Tuple3& left, const Tuple3& right) {
  m_values.left.rotation = left;
  m_values.right.rotation = right;
}

void ViewState::getManualStereoRotate(Tuple3& left, Tuple3& right) const {
  left = m_values.left.rotation;
  right = m_values.right.rotation;
}

void ViewState::setManualStereoMove(const Vector& left, const Vector& right) {
  m_values.left.move = left;
  m_values.right.move = right;
}

// getManualStereoEye() hands out the same values as one CameraAdjustment per eye, the form that
// adjust() takes.
void ViewState::getManualStereoMove(Vector& left, Vector& right) const {
  left = m_values.left.move;
  right = m_values.right.move;
}

}  // namespace krViewing
