#pragma once

#include "viewing/orbitor/operations/Operation.h"

namespace Orbitor {

// Turns the view about the eye, the way the pointer goes.
class LookOperation : public Operation {
 public:
  void Begin(int x, int y, CameraOperations* owner) override;
  void Perform(double elapsedSeconds, CameraParameters& camera) override;

  void GetLookDeltas(double& horizontal, double& vertical) const;
  // If the up is preserved, the camera is levelled at the press and turns about the world's up, not
  // about its own.
  bool IsUpPreserved() const;
  // Unlike AlignCameraToUpDirection it also levels a horizontal view and a camera on its side.
  void AlignStartUp(CameraParameters& camera) const;

 private:
  Vector3 m_view, m_up;  // as the last frame left them
};

// Whether an up leans so far below the horizon that a walker's controls are turned round.
bool isTippedOver(const Vector3& unitUp, const Vector3& unitWorldUp,
                  const ApplicationParameters& parameters);

}  // namespace Orbitor
