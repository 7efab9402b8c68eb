#pragma once

#include "viewing/orbitor/values/CameraParameters.h"
#include "viewing/orbitor/values/Vector2.h"

// How much a camera sees, and cameras in between two others.
namespace Orbitor {

inline double tanDegrees(double degrees) { return std::tan(degrees * kRadiansPerDegree); }

// Width and height of what the view angles cover at a depth.
Vector2 perspectiveSize(const CameraParameters& camera, double depth);
// The same, or the window of an orthographic camera.
Vector2 viewSize(const CameraParameters& camera, double depth);
// From the view axis to the farther edges, as the host's aspect-ratio adjuster corrects it.
Vector2 viewHalfExtents(const CameraParameters& camera, double depth, const Vector2& viewportSize);

// The orthographic window becomes that of `start` times `factor`.
void scaleWindow(CameraParameters& camera, const CameraParameters& start, double factor);

// The view angles, the window and the extra values, from `a` at t = 0 to `b` at t = 1.
void blendLens(CameraParameters& camera, double t, const CameraParameters& a,
               const CameraParameters& b);
// Those, the target and the pivot. The eye swings about the target: the orientation turns evenly
// and the distance changes evenly. Projection, its blend and `inShot` stay.
void blendCameras(CameraParameters& camera, double t, const CameraParameters& a,
                  const CameraParameters& b);

// All its values are numbers, and it has a view direction and an up across it.
bool isUsable(const CameraParameters& camera);

}  // namespace Orbitor
