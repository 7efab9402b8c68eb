/*
 * Works out how much a camera sees at a depth, mixes two cameras and tests whether one can be
 * used. blendCameras derives the eye from the blended target, orientation and distance, and leaves
 * the lens values to blendLens.
 */
#include "viewing/orbitor/camera/lens.h"

#include <algorithm>

#include "viewing/orbitor/camera/frames.h"

namespace Orbitor {
namespace {

constexpr double CameraParameters::*kLensValues[] = {
    &CameraParameters::leftFov,   &CameraParameters::rightFov,   &CameraParameters::topFov,
    &CameraParameters::bottomFov, &CameraParameters::orthoWidth, &CameraParameters::orthoHeight,
    &CameraParameters::extra1,    &CameraParameters::extra2,     &CameraParameters::extra3};

}  // namespace

Vector2 perspectiveSize(const CameraParameters& camera, double depth) {
  // The two sides are added one by one because their angles may differ. With 45 degrees on both,
  // depth 10 gives a width of 20.
  return Vector2(tanDegrees(camera.leftFov) + tanDegrees(camera.rightFov),
                 tanDegrees(camera.topFov) + tanDegrees(camera.bottomFov)) *
         depth;
}

Vector2 viewSize(const CameraParameters& camera, double depth) {
  if (camera.IsOrthographic()) return {camera.orthoWidth, camera.orthoHeight};
  return perspectiveSize(camera, depth);
}

Vector2 viewHalfExtents(const CameraParameters& camera, double depth, const Vector2& viewportSize) {
  Vector2 half(camera.orthoWidth / 2, camera.orthoHeight / 2);
  if (!camera.IsOrthographic())
    half =
        Vector2(tanDegrees(camera.GetHorizontalFOV()), tanDegrees(camera.GetVerticalFOV())) * depth;
  AdjustForAspectRatio(camera, int(viewportSize.x), int(viewportSize.y), half.x, half.y);
  return half;
}

void scaleWindow(CameraParameters& camera, const CameraParameters& start, double factor) {
  // The factor applies to the window of `start`, so repeated calls do not compound.
  camera.orthoWidth = start.orthoWidth * factor;
  camera.orthoHeight = start.orthoHeight * factor;
}

void blendLens(CameraParameters& camera, double t, const CameraParameters& a,
               const CameraParameters& b) {
  for (const auto value : kLensValues) camera.*value = std::lerp(a.*value, b.*value, t);
}

void blendCameras(CameraParameters& camera, double t, const CameraParameters& a,
                  const CameraParameters& b) {
  const Matrix3 axes =
      Math::QuaternionToMatrix(Math::QuaternionSlerp(t, orientationOf(a), orientationOf(b)));
  const double distance = Math::LinearInterp(t, a.ToTarget().Length(), b.ToTarget().Length());
  // All results gather in a copy, so `camera` may be the same object as `a` or `b`.
  CameraParameters blend = camera;
  blend.target = Math::LinearInterp(t, a.target, b.target);
  blend.pivot = Math::LinearInterp(t, a.pivot, b.pivot);
  // Row 0 is forward, so the eye lies `distance` behind the target. Blending the positions instead
  // would cut the corner: two eyes 10 away at right angles would meet at about 7.
  blend.position = blend.target - axes[0] * distance;
  blend.up = axes[1];
  blendLens(blend, t, a, b);
  if (t == 0 || t == 1) {  // the very camera, without the rounding of the way there
    const CameraParameters& end = t == 0 ? a : b;
    blend.position = end.position;
    // An end whose up is not a unit vector square to its view keeps the squared one.
    if ((blend.up - end.up).Length() < kEpsilon) blend.up = end.up;
  }
  camera = blend;
}

bool isUsable(const CameraParameters& camera) {
  const Vector3 view = camera.ToTarget();
  const double viewSquared = view.LengthSquared();
  // This is the squared length of up times the squared sine of its angle to the view. It is 0 for
  // an up that is zero or lies along the view, and 0/0 for a zero view.
  const double sineSquared = view.Cross(camera.up).LengthSquared() / viewSquared;
  // What is no number, or so large that its square is none, fails these comparisons too.
  return viewSquared > kEpsilon * kEpsilon && sineSquared > kEpsilon * kEpsilon &&
         std::isfinite(sineSquared) && std::isfinite(camera.ToPivot().LengthSquared()) &&
         std::isfinite(camera.projectionBlend) &&
         std::ranges::all_of(kLensValues, [&](auto value) { return std::isfinite(camera.*value); });
}

}  // namespace Orbitor
