/*
 * Computes the view and projection matrices from the values that Camera keeps and writes them into
 * the render camera. The getters read them back from there, so they return a fixed matrix whenever
 * one is in force for the active eye. The world matrix is not written here: the render camera
 * derives it from the view matrix.
 */
#include "viewing/camera/QVRCamera.h"

#include "qvr/Convert.h"
#include "viewing/camera/EyeCameras.h"

namespace krViewing {
namespace {

using krLinear::ProjMatrix;
using QVR::Objects::SharedMatrix;

// The axes of the frame form the columns, since points are row vectors. The last row moves the eye
// to the origin.
ProjMatrix worldToView(const Camera& camera) {
  const krLinear::Vector axes[] = {camera.getRightVector(), camera.getUpVector(),
                                   camera.getDirection()};
  ProjMatrix matrix;
  for (int column = 0; column < 3; ++column) {
    for (int row = 0; row < 3; ++row) matrix(row, column) = axes[column][row];
    matrix(3, column) = -(camera.getPosition().asVector() * axes[column]);
  }
  return matrix;
}

// The window lies off centre, so that the region fills the picture.
ProjMatrix projection(const Camera& camera) {
  const bool parallel = camera.isOrthographic();
  const double zoom = parallel ? camera.getZoomFactor() : 1;
  const krLinear::Vector2 window(camera.getWindowWidth() * zoom, camera.getWindowHeight() * zoom);
  const krLinear::Range2d region = camera.getWindowRegion();
  krLinear::Point2 offset;
  camera.getWindowOffset(offset.x, offset.y);

  ProjMatrix matrix;
  for (int i = 0; i < 2; ++i) {
    const double share = region.size()[i];
    matrix(i, i) = 2 / (window[i] * share);
    // In perspective this term sits in the row of z, so the division by z leaves a shift that is
    // the same at any distance. For the left half, x from 0 to 0.5, it is (0 + 1 - 0.5 - 0) / 0.5
    // = 1: the middle of the window moves to the right edge.
    matrix(parallel ? 3 : 2, i) =
        (offset[i] / window[i] + 1 - region.max[i] - region.min[i]) / share;
  }
  const double near = camera.getNearClip(), far = camera.getFarClip();
  // With near 2 and far 10 in perspective this is 1.25 and the next term -2.5, so depth is (2.5 -
  // 2.5) / 2 = 0 at 2 and (12.5 - 2.5) / 10 = 1 at 10.
  matrix(2, 2) = (parallel ? 1 : far) / (far - near);
  matrix(3, 2) = -near * matrix(2, 2);
  matrix(2, 3) = parallel ? 0 : 1;
  matrix(3, 3) = parallel ? 1 : 0;
  return matrix;
}

ProjMatrix converted(const SharedMatrix& from) {
  ProjMatrix matrix;
  krQVR::Convert(from, matrix);
  return matrix;
}

}  // namespace

QVRCamera::QVRCamera()
    : m_renderCamera(new QVR::Devices::ARenderCamera(new SharedMatrix, new SharedMatrix)) {
  Camera::update();
}

// Delegating first gives the copy a render camera of its own; then it takes the values.
QVRCamera::QVRCamera(const QVRCamera& other) : QVRCamera() { assign(&other); }

QVRCamera& QVRCamera::operator=(const QVRCamera& other) {
  assign(&other);
  return *this;
}

QVRCamera::~QVRCamera() = default;

// Setting the same matrix again makes the render camera renew what it derives from it.
void QVRCamera::updateViewMatrix() {
  SharedMatrix* const matrix = m_renderCamera->ViewMatrix();
  krQVR::Assign(fixedWorldToView() ? *fixedWorldToView() : worldToView(*this), *matrix);
  m_renderCamera->ViewMatrix(matrix);
}

void QVRCamera::updateProjectionMatrix() {
  SharedMatrix* const matrix = m_renderCamera->ProjMatrix();
  krQVR::Assign(fixedProjection() ? *fixedProjection() : projection(*this), *matrix);
  m_renderCamera->ProjMatrix(matrix);
}

ProjMatrix QVRCamera::getWorldMatrix() const { return converted(*m_renderCamera->WorldMatrix()); }

ProjMatrix QVRCamera::getViewMatrix() const { return converted(*m_renderCamera->ViewMatrix()); }

ProjMatrix QVRCamera::getProjectionMatrix() const {
  return converted(*m_renderCamera->ProjMatrix());
}

void QVRCamera::setOverwriteCameraMatricesFromCurrent(float eyeDistance) {
  // Must come first: otherwise the getters below, and the copy, would deliver matrices that were
  // fixed earlier.
  setOverwriteCameraMatrices(false, false);
  const kr::Reference<Camera> right = new QVRCamera(*this);
  moveToStereoEye(*right, false, eyeDistance);
  setOverwriteCameraWorldToView(getViewMatrix(), {});
  setOverwriteCameraProjection(getProjectionMatrix(), {});
  setOverwriteCameraWorldToViewRightEye(right->getViewMatrix(), {});
  setOverwriteCameraProjectionRightEye(right->getProjectionMatrix(), {});
  setOverwriteCameraMatrices(true, true);
}

}  // namespace krViewing
