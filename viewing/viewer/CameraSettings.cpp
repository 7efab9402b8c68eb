// The viewer's camera and stereo. The viewports share the camera, but each has its view state.
#include "krLinear/operations.h"
#include "viewing/adapter/OrbitorInterface.h"
#include "viewing/viewer/Viewer.h"

namespace krViewing {

void Viewer::setPointOfInterest(const krLinear::Point& point) {
  krLinear::Point before;
  getPointOfInterest(before);
  if (!krLinear::equivalent(point, before, krLinear::epsilonTol)) {
    Display::setPointOfInterest(point);
    if (m_orbitor) m_orbitor->doSetCOI(point);
  }
  if (m_globals) m_globals->setDistanceOfInterest((point - m_camera->getPosition()).length());
}

void Viewer::setOverwriteCameraMatrices(bool worldToView, bool projection) {
  m_camera->setOverwriteCameraMatrices(worldToView, projection);
}

void Viewer::setOverwriteCameraMatricesFromCurrent(float eyeDistance) {
  m_camera->setOverwriteCameraMatricesFromCurrent(eyeDistance);
}

void Viewer::setOverwriteCameraWorldToView(const ProjMatrix& matrix, const ProjMatrix& second) {
  m_camera->setOverwriteCameraWorldToView(matrix, second);
}

void Viewer::setOverwriteCameraProjection(const ProjMatrix& matrix, const ProjMatrix& second) {
  m_camera->setOverwriteCameraProjection(matrix, second);
}

void Viewer::setOverwriteCameraWorldToViewRightEye(const ProjMatrix& matrix,
                                                   const ProjMatrix& second) {
  m_camera->setOverwriteCameraWorldToViewRightEye(matrix, second);
}

void Viewer::setOverwriteCameraProjectionRightEye(const ProjMatrix& matrix,
                                                  const ProjMatrix& second) {
  m_camera->setOverwriteCameraProjectionRightEye(matrix, second);
}

void Viewer::enableStereo() {
  if (!m_device || !m_device->Description().mStereo) return;
  for (NativeRenderer* renderer : m_renderers) renderer->enableStereo();
}

void Viewer::disableStereo() {
  for (NativeRenderer* renderer : m_renderers) renderer->disableStereo();
}

void Viewer::setStereoEyeDistance(float distance) {
  for (NativeRenderer* renderer : m_renderers) renderer->setStereoEyeDistance(distance);
}

float Viewer::getStereoEyeDistance() const {
  return m_cleanedUp ? Display::getStereoEyeDistance() : m_renderers[0]->getStereoEyeDistance();
}

void Viewer::setStereoAutoEyeDistanceAdjust(bool on) {
  for (NativeRenderer* renderer : m_renderers) renderer->setStereoAutoEyeDistanceAdjust(on);
}

void Viewer::setStereoAutoEyeDistanceAdjustFactor(float factor) {
  for (NativeRenderer* renderer : m_renderers)
    renderer->setStereoAutoEyeDistanceAdjustFactor(factor);
}

float Viewer::getStereoAutoEyeDistanceAdjustFactor() const {
  return m_cleanedUp ? Display::getStereoAutoEyeDistanceAdjustFactor()
                     : m_renderers[0]->getStereoAutoEyeDistanceAdjustFactor();
}

void Viewer::setFocusDistance(float distance) {
  for (NativeRenderer* renderer : m_renderers) renderer->setFocusDistance(distance);
}

float Viewer::getFocusDistance() const {
  return m_cleanedUp ? Display::getFocusDistance() : m_renderers[0]->getFocusDistance();
}

void Viewer::resetFocusDistance() {
  for (NativeRenderer* renderer : m_renderers) renderer->resetFocusDistance();
}

void Viewer::enableCameraAdjustment(double minX, double minY, double maxX, double maxY,
                                    double offsetX, double offsetY, double pitch, double yaw,
                                    double roll, double right, double up, double back) {
  for (NativeRenderer* renderer : m_renderers)
    renderer->enableCameraAdjustment(minX, minY, maxX, maxY, offsetX, offsetY, pitch, yaw, roll,
                                     right, up, back);
}

void Viewer::disableCameraAdjustment() {
  for (NativeRenderer* renderer : m_renderers) renderer->disableCameraAdjustment();
}

void Viewer::enableManualStereo(double leftMinX, double leftMinY, double leftMaxX, double leftMaxY,
                                double rightMinX, double rightMinY, double rightMaxX,
                                double rightMaxY, double leftOffsetX, double leftOffsetY,
                                double rightOffsetX, double rightOffsetY, double leftPitch,
                                double leftYaw, double leftRoll, double rightPitch, double rightYaw,
                                double rightRoll, double leftMoveX, double leftMoveY,
                                double leftMoveZ, double rightMoveX, double rightMoveY,
                                double rightMoveZ) {
  for (NativeRenderer* renderer : m_renderers)
    renderer->enableManualStereo(leftMinX, leftMinY, leftMaxX, leftMaxY, rightMinX, rightMinY,
                                 rightMaxX, rightMaxY, leftOffsetX, leftOffsetY, rightOffsetX,
                                 rightOffsetY, leftPitch, leftYaw, leftRoll, rightPitch, rightYaw,
                                 rightRoll, leftMoveX, leftMoveY, leftMoveZ, rightMoveX, rightMoveY,
                                 rightMoveZ);
}

void Viewer::disableManualStereo() {
  for (NativeRenderer* renderer : m_renderers) renderer->disableManualStereo();
}

}  // namespace krViewing
