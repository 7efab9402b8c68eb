#include "viewing/orbitor/shots/turnShots.h"

#include "viewing/orbitor/camera/CameraOperations.h"
#include "viewing/orbitor/camera/lens.h"

namespace Orbitor {
namespace {

bool areParallel(const Vector3& a, const Vector3& b) {
  return a.Normalized().Cross(b).Length() <= kEpsilon;
}

}  // namespace

void OrbitShot::Prepare(CameraOperations& owner) {
  m_axis = owner.GetWorldUpDirection().Normalized();
  if (areParallel(m_start.ToTarget(), m_axis)) m_axis = m_start.up.Normalized();
}

bool OrbitShot::WriteFrame(double progress, CameraParameters& camera) {
  if (!IsValid(m_parameters.anchor)) return false;
  const double radians = (progress - ProgressAt(m_parameters.anchor)) * kRadiansPerDegree;
  const Vector3 view = Math::Turn(m_start.ToTarget(), radians * m_parameters.yaw, m_axis);
  const Matrix3 pitch = Math::Rotation(radians * m_parameters.pitch, ViewFrame(view, m_axis).right);
  camera = m_start;
  camera.position = m_start.target - Math::Rotate(pitch, view);
  camera.up = Math::Rotate(pitch, m_axis);
  camera.pivot = m_start.target;
  return true;
}

void SpinShot::Prepare(CameraOperations& owner) {
  m_worldUp = owner.GetWorldUpDirection().Normalized();
}

bool SpinShot::WriteFrame(double progress, CameraParameters& camera) {
  if (!IsValid(m_parameters.anchor) || unsigned(m_parameters.axis) > SpinShotParameters::Horizontal)
    return false;
  const ViewFrame frame(m_start.ToTarget(), m_worldUp);
  const Vector3 axis = m_parameters.axis == SpinShotParameters::WorldUp ? m_worldUp : frame.right;
  const double degrees = (progress - ProgressAt(m_parameters.anchor)) * m_parameters.angle;
  camera = m_start;
  camera.target = m_start.position + Math::Turn(frame.forward, degrees * kRadiansPerDegree, axis);
  camera.pivot = camera.target;
  camera.up = m_worldUp;
  return true;
}

void LookShot::Prepare(CameraOperations& owner) { m_world = owner.GetWorldFrame(); }

bool LookShot::WriteFrame(double progress, CameraParameters& camera) {
  if (!IsValid(m_parameters.anchor)) return false;
  const double radians = (progress - ProgressAt(m_parameters.anchor)) * kRadiansPerDegree;
  const double sense = turnsAppearReversed(m_start, m_world.up) ? -1 : 1;
  const Matrix3 yaw = Math::Rotation(sense * radians * m_parameters.yaw, m_world.up);
  const Matrix3 pitch =
      Math::Rotation(radians * m_parameters.pitch,
                     m_world.Horizontal(Math::Rotate(yaw, ViewFrame(m_start).right)));
  camera = m_start;
  camera.target = m_start.position + Math::Rotate(pitch, Math::Rotate(yaw, m_start.ToTarget()));
  camera.up = Math::Rotate(pitch, Math::Rotate(yaw, m_start.up)).Normalized();
  return true;
}

// The turn is split into a yaw about the world's up and a pitch, so that the horizon stays level.
void LookAtShot::Prepare(CameraOperations& owner) {
  m_start.up.Normalize();
  m_worldUp = owner.GetWorldUpDirection().Normalized();
  const Vector3 from = m_start.ToTarget().Normalized(), to = -m_parameters.normal.Normalized();
  m_translation = m_parameters.point - to * m_parameters.distance - m_start.position;
  m_endWindow = perspectiveSize(m_start, m_parameters.distance);

  // A vertical view has no heading, but its camera's up shows one.
  m_startVertical = areParallel(from, m_worldUp);
  Vector3 right = from.Cross(m_startVertical ? m_start.up : m_worldUp).Normalized();
  if (!areParallel(to, m_worldUp)) {
    const Vector3 endRight = to.Cross(m_worldUp).Normalized();
    m_yawAngle = right.FindAngleWith(endRight, m_worldUp);
    right = endRight;
  }
  m_pitchAngle = Math::Turn(from, m_yawAngle, m_worldUp).FindAngleWith(to, right);
  if (m_translation.Length() < kEpsilon && std::abs(m_yawAngle) < kEpsilon &&
      std::abs(m_pitchAngle) < kEpsilon)
    SkipToEnd();
}

bool LookAtShot::WriteFrame(double progress, CameraParameters& camera) {
  const Matrix3 yaw = Math::Rotation(progress * m_yawAngle, m_worldUp);
  const Vector3 view = Math::Rotate(yaw, m_start.ToTarget().Normalized());
  const Vector3 up = Math::Rotate(yaw, m_start.up);
  const Vector3 right = view.Cross(m_startVertical ? up : m_worldUp).Normalized();
  const Matrix3 pitch = Math::Rotation(progress * m_pitchAngle, right);
  const Vector3 forward =
      view == Vector3::Zero ? -m_parameters.normal.Normalized() : Math::Rotate(pitch, view);
  camera.position = m_start.position + m_translation * progress;
  camera.target = progress == 1 ? m_parameters.point : camera.position + forward;
  camera.up = Math::Rotate(pitch, up);
  camera.orthoWidth = Math::LinearInterp(progress, m_start.orthoWidth, m_endWindow.x);
  camera.orthoHeight = Math::LinearInterp(progress, m_start.orthoHeight, m_endWindow.y);
  return true;
}

}  // namespace Orbitor
