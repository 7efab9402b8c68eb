/*
 * Turns the view direction and the up by the frame's input and puts the target back in front of
 * the eye, whose position stays as given. Direction and up are carried in the operation from one
 * frame to the next, so Begin must set them, after any levelling.
 */
#include "viewing/orbitor/operations/LookOperation.h"

#include "viewing/orbitor/camera/CameraOperations.h"

namespace Orbitor {

bool isTippedOver(const Vector3& unitUp, const Vector3& unitWorldUp,
                  const ApplicationParameters& parameters) {
  // A tolerance of 5 puts the limit at the cosine of 95 degrees, about -0.087, so an up only just
  // below the horizon is not yet tipped over.
  return unitUp.Dot(unitWorldUp) <
         std::cos((parameters.LookInvertTolerance + 90) * kRadiansPerDegree);
}

void LookOperation::Begin(int x, int y, CameraOperations* owner) {
  Operation::Begin(x, y, owner);
  if (IsUpPreserved()) AlignStartUp(m_startCamera);
  m_view = m_startCamera.ToTarget();
  m_up = m_startCamera.up;
}

void LookOperation::Perform(double, CameraParameters& camera) {
  const ApplicationParameters& parameters = Parameters();
  Vector2 angles = TurnInput() * parameters.LookMultiplier;
  if (parameters.LookInvertVerticalAxis) angles.y = -angles.y;

  const Matrix3 pitch = Math::Rotation(angles.y, ViewFrame(m_view, m_up).right);
  const Vector3 up = Math::Rotate(pitch, m_up).Normalized();
  const Vector3 axis = IsUpPreserved() ? m_owner->GetWorldUpDirection().Normalized() : up;
  const Matrix3 yaw =
      Math::Rotation(isTippedOver(up, axis, parameters) ? -angles.x : angles.x, axis);
  m_view = Math::Rotate(yaw, Math::Rotate(pitch, m_view));
  m_up = Math::Rotate(yaw, up);
  camera.target = camera.position + m_view;
  camera.up = m_up;
}

void LookOperation::GetLookDeltas(double& horizontal, double& vertical) const {
  const Vector2 input = TurnInput();
  horizontal = input.x;
  vertical = input.y;
}

bool LookOperation::IsUpPreserved() const {
  return Parameters().PreserveOrbitUpDirection && Parameters().AlignOrbitUpDirection;
}

void LookOperation::AlignStartUp(CameraParameters& camera) const {
  const Vector3 worldUp = m_owner->GetWorldUpDirection().Normalized();
  const Vector3 forward = camera.ToTarget().Normalized();
  const double upright = camera.up.Normalize().Dot(worldUp), rise = std::abs(forward.Dot(worldUp));
  // On its side with a level view, the camera simply takes the world's up. Otherwise the new up is
  // square to the view and keeps its side, so an upside-down camera stays so; a view along the
  // world's up is left alone.
  if (std::abs(upright) < kEpsilon && rise < kEpsilon)
    camera.up = worldUp;
  else if (1 - std::abs(upright) > kEpsilon && 1 - rise > kEpsilon)
    camera.up = forward.Cross(worldUp).Cross(forward) * (upright < 0 ? -1 : 1);
}

}  // namespace Orbitor
