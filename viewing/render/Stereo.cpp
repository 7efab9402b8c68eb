// The camera of the eye that is drawn. It is derived anew from the view's camera for each frame.
#include "viewing/camera/QVRCamera.h"
#include "viewing/render/NativeRenderer.h"

namespace krViewing {
namespace {

// The copy is allocated on first use and then kept, and each call overwrites it from the original.
// Whatever an earlier call moved or adjusted therefore doesn't add up, and the original stays as
// it was.
Camera& copyInto(kr::Reference<Camera>& copy, const kr::Reference<Camera>& original) {
  if (!copy) copy = new QVRCamera;
  copy->assign(original.get());
  return *copy;
}

// Shared by getStereoCamera and getManualStereoCamera, for both eyes and for each renderer on this
// thread. The next call of either one overwrites it, so the camera got for the left eye has to be
// used before the right one is asked for.
thread_local kr::Reference<Camera> myStereoCamera;

}  // namespace

ARenderCamera* NativeRenderer::getStereoCamera(bool leftEye, kr::Reference<Camera> camera,
                                               double eyeDistance) {
  moveToStereoEye(copyInto(myStereoCamera, camera), leftEye, eyeDistance);
  return myStereoCamera->getNativeCamera();
}

ARenderCamera* NativeRenderer::getManualStereoCamera(bool leftEye,
                                                     kr::Reference<Camera> camera) const {
  // Without a view state there is no adjustment to take, so the result is null and not the
  // unadjusted camera.
  if (!m_viewState) return nullptr;
  adjust(copyInto(myStereoCamera, camera), m_viewState->getManualStereoEye(leftEye));
  return myStereoCamera->getNativeCamera();
}

ARenderCamera* NativeRenderer::getAdjustCamera(kr::Reference<Camera> camera) {
  if (!m_viewState) return nullptr;
  // Works on a copy held by the renderer, and so leaves the thread's stereo camera alone.
  adjust(copyInto(m_adjustCamera, camera), m_viewState->getCameraAdjustment());
  return m_adjustCamera->getNativeCamera();
}

ARenderCamera* NativeRenderer::getSceneCamera() {
  const kr::Reference<Camera> camera = getCamera();
  // An override goes before everything else. With neither an override nor a camera this returns
  // the empty override, that is null.
  if (m_sceneOverride || !camera) return m_sceneOverride;
  const bool leftEye = camera->getActiveEye() == kLeftEye;
  // The first mode that is on wins and the others are ignored: with stereo and the camera
  // adjustment both on, the adjustment is left out.
  if (m_viewState->isStereo())
    return getStereoCamera(leftEye, camera, m_viewState->getStereoEyeDistance());
  if (m_viewState->isManualStereo()) return getManualStereoCamera(leftEye, camera);
  if (m_viewState->isCameraAdjustmentEnabled()) return getAdjustCamera(camera);
  return camera->getNativeCamera();
}

ARenderCamera* NativeRenderer::backplateCamera() const {
  return m_backplateOverride ? m_backplateOverride.Get() : getBackplateCamera();
}

void NativeRenderer::enableStereo() {
  if (m_viewState) m_viewState->enableStereo();
}

void NativeRenderer::disableStereo() {
  if (m_viewState) m_viewState->disableStereo();
}

void NativeRenderer::setStereoEyeDistance(float distance) {
  if (m_viewState) m_viewState->setStereoEyeDistance(distance);
}

float NativeRenderer::getStereoEyeDistance() const {
  // The 0 stands for a missing view state as well as for a distance of 0.
  return m_viewState ? float(m_viewState->getStereoEyeDistance()) : 0;
}

void NativeRenderer::setStereoAutoEyeDistanceAdjust(bool on) {
  if (m_viewState) m_viewState->setStereoAutomaticEyeDistanceAdjustment(on);
}

void NativeRenderer::setStereoAutoEyeDistanceAdjustFactor(float factor) {
  if (m_viewState) m_viewState->setStereoAutomaticEyeDistanceFactor(factor);
}

float NativeRenderer::getStereoAutoEyeDistanceAdjustFactor() const {
  return m_viewState ? float(m_viewState->getStereoAutomaticEyeDistanceFactor()) : 0;
}

void NativeRenderer::setFocusDistance(float distance) {
  if (const auto camera = getCamera()) camera->setFocusDistance(distance);
}

float NativeRenderer::getFocusDistance() const {
  const auto camera = getCamera();
  return camera ? float(camera->getFocusDistance()) : 0;
}

void NativeRenderer::resetFocusDistance() {
  // Halfway between the clip planes: near 1 and far 101 give 51.
  if (const auto camera = getCamera())
    camera->setFocusDistance((camera->getNearClip() + camera->getFarClip()) / 2);
}

void NativeRenderer::enableCameraAdjustment(double minX, double minY, double maxX, double maxY,
                                            double offsetX, double offsetY, double pitch,
                                            double yaw, double roll, double right, double up,
                                            double back) {
  if (!m_viewState) return;
  // Remembers that this renderer turned the adjustment on, which disableCameraAdjustment checks
  // before it touches the view state.
  m_cameraAdjusted = true;
  m_viewState->enableCameraAdjustment({{minX, minY}, {maxX, maxY}}, {offsetX, offsetY},
                                      {pitch, yaw, roll}, {right, up, back});
}

void NativeRenderer::disableCameraAdjustment() {
  // Does nothing unless enableCameraAdjustment came first, so an adjustment that was turned on by
  // other means stays. The flag is cleared even when there is no view state by now.
  if (std::exchange(m_cameraAdjusted, false) && m_viewState) m_viewState->disableCameraAdjustment();
}

void NativeRenderer::enableManualStereo(
    double leftMinX, double leftMinY, double leftMaxX, double leftMaxY, double rightMinX,
    double rightMinY, double rightMaxX, double rightMaxY, double leftOffsetX, double leftOffsetY,
    double rightOffsetX, double rightOffsetY, double leftPitch, double leftYaw, double leftRoll,
    double rightPitch, double rightYaw, double rightRoll, double leftMoveX, double leftMoveY,
    double leftMoveZ, double rightMoveX, double rightMoveY, double rightMoveZ) {
  if (!m_viewState) return;
  m_manualStereo = true;
  ViewState& view = *m_viewState;
  view.setManualStereoWindowRegion({{leftMinX, leftMinY}, {leftMaxX, leftMaxY}},
                                   {{rightMinX, rightMinY}, {rightMaxX, rightMaxY}});
  view.setManualStereoWindowOffset({leftOffsetX, leftOffsetY}, {rightOffsetX, rightOffsetY});
  view.setManualStereoRotate({leftPitch, leftYaw, leftRoll}, {rightPitch, rightYaw, rightRoll});
  view.setManualStereoMove({leftMoveX, leftMoveY, leftMoveZ}, {rightMoveX, rightMoveY, rightMoveZ});
  // Comes last, so that the mode doesn't start with the regions, offsets or rotations of an
  // earlier call.
  view.setManualStereo(true);
}

void NativeRenderer::disableManualStereo() {
  // As with the camera adjustment, a second call in a row does nothing.
  if (std::exchange(m_manualStereo, false) && m_viewState) m_viewState->setManualStereo(false);
}

}  // namespace krViewing
