#pragma once

#include "viewing/orbitor/operations/Operation.h"

namespace Orbitor {

// Turns the camera about the line through its pivot along the view direction.
class RollOperation : public Operation {
 public:
  void Perform(double elapsedSeconds, CameraParameters& camera) override;

  // What the input since the press asks for, in radians.
  double GetRollAngle() const;
  // The roll of the last frame, from 0 for a whole turn back to 1 for a whole turn on.
  double GetRollFraction() const { return Math::LinearClamp(m_angle, -2 * kPi, 2 * kPi); }
  Vector3 GetStartCameraVector() const { return m_startCamera.up; }

 private:
  double m_angle = 0;
};

}  // namespace Orbitor
