#include "viewing/orbitor/operations/RollOperation.h"

namespace Orbitor {

double RollOperation::GetRollAngle() const {
  return (IsControllerDriven() ? m_rotation.z : MotionSincePress().x) *
         Parameters().OrbitMultiplier;
}

void RollOperation::Perform(double, CameraParameters& camera) {
  m_angle = GetRollAngle();
  const CameraParameters source = IsIncremental() ? camera : m_startCamera;
  const Matrix3 roll = Math::Rotation(m_angle, source.ToTarget().Normalized());
  camera.up = Math::Rotate(roll, source.up);
  // Who walks or flies only tilts the head.
  if (IsControllerDriven() && Parameters().Cam3DControllerMode != Cam3DNavigationMode::Object)
    return;
  camera.position = source.pivot - Math::Rotate(roll, source.ToPivot());
  camera.target = camera.position + source.ToTarget();
}

}  // namespace Orbitor
