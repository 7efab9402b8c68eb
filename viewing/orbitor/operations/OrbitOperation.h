#pragma once

#include "viewing/orbitor/camera/CubeDirections.h"
#include "viewing/orbitor/operations/Operation.h"

namespace Orbitor {

// Turns the camera about its pivot: as a turntable about the world's up, or, without
// PreserveOrbitUpDirection, freely about the axes of the picture. With DoSnapOrbit the view is
// drawn to the nearest of the 26 views of a cube and sticks there for a while.
class OrbitOperation : public Operation {
 public:
  void Begin(int x, int y, CameraOperations* owner) override;
  void Perform(double elapsedSeconds, CameraParameters& camera) override;

  void GetOrbitDeltas(double& horizontal, double& vertical) const;
  // The snap cube stands in the pair of directions that is not the world's at present.
  void GetSnapFrame(Vector3& front, Vector3& up) const;
  Vector3 FindNearestSnapDirection(const Vector3& view, bool facesOnly) const {
    return m_snapDirections.NearestSide(view, facesOnly);
  }
  // The turns about `axis` and then about the horizontal that lead to the nearest snap view.
  void ComputeSnapAngles(const Vector3& axis, double& horizontal, double& vertical);
  // The angle to turn for `input` about axis 0 (horizontal motion) or 1 (vertical).
  double SnapOrbitStep(int axisIndex, double targetAngle, double input);

 private:
  struct Axis {
    double totalAngle = 0;  // since the press
    bool held = false;      // on a snap view
    double heldInput = 0;   // gathered since then
  };

  void Turn(CameraParameters& camera);
  void OrbitAsTurntable(CameraParameters& camera);
  void OrbitFreely(CameraParameters& camera);

  CameraParameters m_currentCamera;
  std::array<Axis, 2> m_axes;
  bool m_snapEnabled = false;
  CubeDirections m_snapDirections;
  Vector3 m_snapTarget;  // the view direction that was nearest last
};

}  // namespace Orbitor
