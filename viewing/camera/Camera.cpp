/*
 * Keeps a camera's position, center of interest, axes and window, and rebuilds its matrices as
 * they change. Each change of orientation ends in setUpVector, which squares the axes to the
 * direction of view and updates the view matrix. Most setters of the projection ignore unusable or
 * unchanged values and otherwise update the projection matrix. The window is measured at distance
 * 1, which ties it to the angles of view.
 */
#include "viewing/camera/Camera.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

#include "krLinear/operations.h"
#include "viewing/camera/ViewState.h"

namespace krViewing {
namespace {

using krLinear::Normal;

// NaN fails the comparison, so it is refused along with zero, negative and infinite values.
bool isPositive(double value) { return value > 0 && std::isfinite(value); }

// True when the member has changed.
template <class T>
bool store(T& member, T value) {
  return std::exchange(member, value) != value;
}

}  // namespace

Camera& Camera::operator=(const Camera& other) {
  assign(&other);
  return *this;
}

void Camera::assign(const Camera* other) {
  if (!other) return;
  // The list of view states is not part of the values: each camera keeps its own.
  m_values = other->m_values;
  update();
}

void Camera::registerViewState(ViewState* state) {
  if (state && std::ranges::count(m_viewStates, state) == 0) m_viewStates.push_back(state);
}

void Camera::unregisterViewState(ViewState* state) { std::erase(m_viewStates, state); }

// By index, because a view state may answer by taking another camera.
void Camera::synchronizeViewStates() {
  // The check guards against a list that shrinks during a call. With three states, if the call for
  // index 2 removes two, index 1 is passed over and index 0 still gets its call.
  for (std::size_t i = m_viewStates.size(); i-- > 0;)
    if (i < m_viewStates.size()) m_viewStates[i]->synchronizeCamera();
}

void Camera::update() {
  updateViewMatrix();
  updateProjectionMatrix();
}

Camera::ProjMatrix Camera::getViewProjectionMatrix() const {
  // Points are row vectors on the left of the matrix, so the view comes first and the projection
  // second.
  return getViewMatrix() * getProjectionMatrix();
}

Camera::Point Camera::pointInNDSpace(const Point& point) const {
  return Point(krLinear::HPoint(point) * getViewProjectionMatrix());
}

void Camera::setView(const Point& position, const Point& coi, const Vector& up) {
  m_values.position = position;
  m_values.coi = coi;
  // Must come last, because it takes the direction from the position and center just stored.
  setUpVector(up);
}

void Camera::getView(Point& position, Point& coi, Vector& up) const {
  position = m_values.position;
  coi = m_values.coi;
  up = m_values.up;
}

void Camera::setCameraTransform(const Point& position, const Point& coi, double roll) {
  m_values.position = position;
  m_values.coi = coi;
  setUpVector(computeUpVector(roll));
}

void Camera::setPosition(const Point& position) { setView(position, getCOI(), getUpVector()); }

void Camera::setCOI(const Point& coi) { setView(getPosition(), coi, getUpVector()); }

void Camera::setUpVector(const Vector& up) {
  const Vector ahead = getDirection();
  // With ahead (0, 1, 0) and up (0, 0.6, 0.8) the product is (0.8, 0, 0), so right becomes (1, 0,
  // 0) and up is straightened to (0, 0, 1).
  Normal right(cross(ahead, Normal(up)));
  // When up lies along the view, the old right is kept, less its part along the view. If that
  // leaves nothing either, the up vector of roll 0 decides.
  if (!right.isValid()) right = m_values.right - ahead * (m_values.right * ahead);
  if (!right.isValid()) right = cross(ahead, computeUpVector(0));
  m_values.up = Normal(cross(right, ahead));
  m_values.right = cross(ahead, m_values.up);  // square even where the first product was tiny
  updateViewMatrix();
}

void Camera::setRightVector(const Vector& right) {
  // A right vector along the view gives no up, and then the present one stays.
  const Normal up(cross(Normal(right), getDirection()));
  setUpVector(up.isValid() ? Vector(up) : getUpVector());
}

Camera::Vector Camera::getDirection() const {
  const Normal ahead(m_values.coi - m_values.position);
  // When center and position coincide, the stored axes still tell the direction: up (0, 0, 1) and
  // right (1, 0, 0) give (0, 1, 0).
  return ahead.isValid() ? Vector(ahead) : cross(m_values.up, m_values.right);
}

Camera::Vector Camera::computeUpVector(double roll) const {
  const Normal ahead(getDirection());
  Vector up = krLinear::rotate(Normal::zAxis, ahead, roll);
  // Looking along the z axis, z cannot serve as up, so a vector square to the view takes its
  // place. Its sign depends on whether the view goes up or down.
  if (krLinear::isParallel(ahead, Normal(up), krLinear::parallelTol)) {
    const Normal level(ahead.orthogonalVector());
    up = krLinear::rotate(ahead * up < 0 ? -level : level, ahead, roll);
  }
  // Removes the part of up that lies along the view.
  return cross(Normal(cross(ahead, up)), ahead);
}

void Camera::swingCOI(const Vector& axis, double angle) {
  // The position stays, and so does the distance to the center.
  m_values.coi = getPosition() + krLinear::rotate(getCOI() - getPosition(), Normal(axis), angle);
}

void Camera::pitch(double angle) {
  if (std::abs(angle) < krLinear::epsilonTol) return;
  swingCOI(getRightVector(), angle);
  // The turn is about the right vector, so that is what holds. The old up would not do: after a
  // quarter turn it lies along the view.
  setRightVector(getRightVector());
}

void Camera::yaw(double angle) {
  if (std::abs(angle) < krLinear::epsilonTol) return;
  swingCOI(getUpVector(), angle);
  // Here the turn is about up, so up holds and right is found anew.
  setUpVector(getUpVector());
}

void Camera::roll(double angle) {
  if (std::abs(angle) < krLinear::epsilonTol) return;
  setView(getPosition(), getCOI(), krLinear::rotate(getUpVector(), Normal(getDirection()), angle));
}

void Camera::setOrthographic(bool on) {
  if (store(m_values.orthographic, on)) updateProjectionMatrix();
}

void Camera::setWindow(double width, double height) {
  if (!isPositive(width) || !isPositive(height)) return;
  if (width == m_values.windowWidth && height == m_values.windowHeight) return;
  m_values.windowWidth = width;
  m_values.windowHeight = height;
  updateProjectionMatrix();
}

void Camera::setVerticalFov(double angle) {
  // Written as a negation so that NaN is refused too. At pi the tangent below would have no usable
  // value.
  if (!(angle > 0 && angle < std::numbers::pi)) return;
  // An angle of pi / 2 gives 2 * tan(pi / 4) = 2, and getVerticalFov turns that back into 2 *
  // atan(1) = pi / 2.
  const double height = 2 * std::tan(angle / 2);
  setWindow(height * getAspectRatio(), height);
}

double Camera::getVerticalFov() const { return 2 * std::atan(m_values.windowHeight / 2); }

double Camera::getHorizontalFov() const { return 2 * std::atan(m_values.windowWidth / 2); }

void Camera::setAspectRatio(double ratio, bool keepWidth) {
  // For a window of 4 by 2 and a ratio of 1, keeping the width gives 4 by 4, and keeping the
  // height 2 by 2. A ratio of zero or less is refused by setWindow.
  if (keepWidth)
    setWindow(m_values.windowWidth, m_values.windowWidth / ratio);
  else
    setWindow(m_values.windowHeight * ratio, m_values.windowHeight);
}

void Camera::setAspectRatioScale(double scale) {
  if (isPositive(scale) && store(m_values.aspectRatioScale, scale)) updateProjectionMatrix();
}

void Camera::setZoomFactor(double zoom) {
  if (isPositive(zoom) && store(m_values.zoomFactor, zoom)) updateProjectionMatrix();
}

void Camera::setNearFarClip(double near, double far) {
  // Just the distance between the planes must be positive; near itself may be zero or negative.
  if (!isPositive(far - near) || (near == m_values.nearClip && far == m_values.farClip)) return;
  m_values.nearClip = near;
  m_values.farClip = far;
  updateProjectionMatrix();
}

void Camera::setOrthoWindow(double x, double y, double width, double height) {
  if (!isPositive(width) || !isPositive(height)) return;
  // For x = 0, y = 0, width 4 and height 2 the center is (2, 1, 0). The camera sits at (2, 1, 1)
  // and looks along -z, with x to the right and y up.
  const Point center(x + width / 2, y + height / 2, 0);
  setView(center + Vector::zAxis, center, Vector::yAxis);
  setWindow(width, height);
}

void Camera::setWindowOffset(double x, double y) {
  m_values.windowOffset = {x, y};
  updateProjectionMatrix();
}

void Camera::getWindowOffset(double& x, double& y) const {
  x = m_values.windowOffset.x;
  y = m_values.windowOffset.y;
}

void Camera::setWindowRegion(const krLinear::Range2d& region) {
  if (!isPositive(region.size().x) || !isPositive(region.size().y)) return;
  m_values.windowRegion = region;
  updateProjectionMatrix();
}

void Camera::setWindowRegion(double x, double y, double width, double height) {
  setWindowRegion(krLinear::Range2d({x, y}, {x + width, y + height}));
}

void Camera::getWindowRegion(double& x, double& y, double& width, double& height) const {
  const krLinear::Range2d& region = m_values.windowRegion;
  x = region.min.x;
  y = region.min.y;
  width = region.size().x;
  height = region.size().y;
}

void Camera::setActiveEye(StereoActiveEye eye) {
  // Both matrices are renewed, since either may be overridden with one matrix per eye.
  if (store(m_values.activeEye, eye)) update();
}

void Camera::setOverwriteCameraMatrices(bool worldToView, bool projection) {
  if (store(m_values.worldToView.enabled, worldToView)) updateViewMatrix();
  if (store(m_values.projection.enabled, projection)) updateProjectionMatrix();
}

void Camera::setOverwriteCameraWorldToView(const ProjMatrix& matrix, const ProjMatrix&) {
  m_values.worldToView.monoOrLeft = matrix;
  // The matrix is stored even while the override is off, so it can be set first and enabled later.
  // The mono view and the left eye share it, hence the test for the right eye.
  if (fixedWorldToView() && getActiveEye() != kRightEye) updateViewMatrix();
}

void Camera::setOverwriteCameraProjection(const ProjMatrix& matrix, const ProjMatrix&) {
  m_values.projection.monoOrLeft = matrix;
  if (fixedProjection() && getActiveEye() != kRightEye) updateProjectionMatrix();
}

void Camera::setOverwriteCameraWorldToViewRightEye(const ProjMatrix& matrix, const ProjMatrix&) {
  m_values.worldToView.right = matrix;
  // Rebuilds just when the right eye is the active one; otherwise the matrix waits for
  // setActiveEye.
  if (fixedWorldToView() && getActiveEye() == kRightEye) updateViewMatrix();
}

void Camera::setOverwriteCameraProjectionRightEye(const ProjMatrix& matrix, const ProjMatrix&) {
  m_values.projection.right = matrix;
  if (fixedProjection() && getActiveEye() == kRightEye) updateProjectionMatrix();
}

}  // namespace krViewing
