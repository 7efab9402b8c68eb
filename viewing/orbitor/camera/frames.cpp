/*
 * Derives up vectors and an orientation from a view direction, also where up lies along the view.
 * upSquareTo supplies the up that orientationOf needs for a full set of axes.
 */
#include "viewing/orbitor/camera/frames.h"

namespace Orbitor {

Vector3 upSquareTo(const Vector3& direction, const Vector3& up) {
  const ViewFrame frame(direction, up);
  if (frame.up != Vector3::Zero) return frame.up;
  // A simple direction gives a tidier view than just any.
  static constexpr Vector3 kSimple[] = {{0, 1, 0}, {1, 0, 0}, {0, 0, 1}, {0, 1, 1},
                                        {1, 0, 1}, {1, 1, 0}, {1, 1, 1}};
  for (const Vector3& simple : kSimple)
    if (std::abs(simple.Dot(frame.forward)) < kEpsilon) return simple.Normalized();
  // Reached only when no simple direction is square to the view, as for (1, 2, 3). The y axis
  // cannot lie along the view here, since x would then have matched.
  return ViewFrame(direction, kSimple[0]).up;
}

bool turnsAppearReversed(const CameraParameters& camera, const Vector3& unitWorldUp) {
  const double upright = unitWorldUp.Dot(camera.up);
  if (std::abs(upright) >= kEpsilon) return upright < 0;
  return unitWorldUp.Dot(camera.ToTarget().Normalized()) > kEpsilon;
}

Quaternion orientationOf(const CameraParameters& camera) {
  const Vector3 forward = camera.ToTarget().Normalized();
  const Vector3 up = upSquareTo(forward, camera.up);
  Quaternion orientation = Math::QuaternionFromMatrix({forward, up, forward.Cross(up)});
  Math::QuaternionNormalize(orientation);
  return orientation;
}

}  // namespace Orbitor
