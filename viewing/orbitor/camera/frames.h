#pragma once

#include "viewing/orbitor/values/CameraParameters.h"

// The axes of a view and of the world. Directions are normalised before they are crossed, so that
// kEpsilon means the same for a watch in metres and a town in millimetres.
namespace Orbitor {

// Three unit axes square to each other. Where `up` lies along the view, right and up are zero.
struct ViewFrame {
  Vector3 forward, right, up;

  ViewFrame(const Vector3& direction, const Vector3& roughlyUp)
      : forward(direction.Normalized()),
        right(forward.Cross(roughlyUp.Normalized()).Normalized()),
        up(right.Cross(forward)) {}
  explicit ViewFrame(const CameraParameters& camera) : ViewFrame(camera.ToTarget(), camera.up) {}

  // Local coordinates: x to the right, y up, z forward.
  Vector3 ToLocal(const Vector3& v) const { return {v.Dot(right), v.Dot(up), v.Dot(forward)}; }
  Vector3 ToWorld(const Vector3& local) const {
    return right * local.x + up * local.y + forward * local.z;
  }
};

// The unit front and up of a world, and side = front x up.
struct WorldFrame {
  Vector3 front, up, side;

  WorldFrame() = default;
  WorldFrame(const Vector3& frontDirection, const Vector3& upDirection)
      : front(frontDirection.Normalized()),
        up(upDirection.Normalized()),
        side(front.Cross(up).Normalized()) {}

  // The unit direction of v on the ground; zero for a vertical one.
  Vector3 Horizontal(const Vector3& v) const {
    return (front * v.Dot(front) + side * v.Dot(side)).Normalized();
  }
};

// The unit vector square to `direction` that is nearest to `up`; any such when they are parallel.
Vector3 upSquareTo(const Vector3& direction, const Vector3& up);

// Whether a turn about the world's up appears reversed to the camera: it hangs upside down, or it
// looks straight up.
bool turnsAppearReversed(const CameraParameters& camera, const Vector3& unitWorldUp);

// As a matrix its rows are forward, up and right.
Quaternion orientationOf(const CameraParameters& camera);

}  // namespace Orbitor
