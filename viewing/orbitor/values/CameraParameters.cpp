/*
 * Compares cameras, casts rays through pixels, levels a rolled camera and passes view extents to
 * an optional adjuster. Rays and levelling both build their directions from cross products of the
 * view and an up vector. The adjuster is a single pointer shared by the whole process; while it is
 * null, extents stay as they were.
 */
#include "viewing/orbitor/values/CameraParameters.h"

namespace Orbitor {
namespace {

AspectRatioAdjuster* sAdjuster = nullptr;

// Compares the squared distance, so points may differ by about 3.45e-4, whereas the numbers below
// may differ by only about 1.2e-7.
bool near(const Vector3& a, const Vector3& b) { return (a - b).LengthSquared() <= kEpsilon; }
bool near(double a, double b) { return std::abs(a - b) <= kEpsilon; }

// Where a pixel lies between the two edges of the view, at distance 1.
double slopeAt(int pixel, int size, double lowDegrees, double highDegrees) {
  // Pixel 0 gives -low and pixel `size` gives high. With 45 degrees on both sides, pixel 75 of 100
  // gives 2 * 0.75 - 1 = 0.5.
  const double low = std::tan(lowDegrees * kRadiansPerDegree);
  const double high = std::tan(highDegrees * kRadiansPerDegree);
  return (low + high) * pixel / size - low;
}

// Rejects directions that are square to each other as well as those that are parallel or opposite.
bool isOblique(double cosine) {
  return std::abs(cosine) > kEpsilon && std::abs(cosine) < 1 - kEpsilon;
}

}  // namespace

bool CameraCheckEqual(const CameraParameters* a, const CameraParameters* b) {
  return a && b && near(a->position, b->position) && near(a->target, b->target) &&
         near(a->up, b->up) && near(a->pivot, b->pivot) && near(a->leftFov, b->leftFov) &&
         near(a->rightFov, b->rightFov) && near(a->topFov, b->topFov) &&
         near(a->bottomFov, b->bottomFov) && near(a->orthoWidth, b->orthoWidth) &&
         near(a->orthoHeight, b->orthoHeight) && a->projection == b->projection &&
         a->projectionBlend == b->projectionBlend && near(a->extra1, b->extra1) &&
         near(a->extra2, b->extra2) && near(a->extra3, b->extra3);
}

void GetScreenRay(int x, int y, int width, int height, const CameraParameters& camera,
                  Vector3& origin, Vector3& direction) {
  const Vector3 view = camera.ToTarget(), forward = view.Normalized();
  // Crossing twice makes `up` square to the view even when the camera's own up leans into it.
  const Vector3 right = forward.Cross(camera.up).Normalized(), up = right.Cross(forward);
  double across = slopeAt(x, width, camera.leftFov, camera.rightFov) * view.Length();
  double above = slopeAt(y, height, camera.bottomFov, camera.topFov) * view.Length();
  if (camera.IsOrthographic() && camera.orthoWidth > 0 && camera.orthoHeight > 0) {
    across = (double(x) / width - 0.5) * camera.orthoWidth;
    above = (double(y) / height - 0.5) * camera.orthoHeight;
  }
  const Vector3 offset = right * across + up * above;
  // Orthographic rays are parallel, so the offset moves the origin; perspective rays share the
  // eye, so it bends the direction.
  origin = camera.IsOrthographic() ? camera.position + offset : camera.position;
  direction = camera.IsOrthographic() ? view : view + offset;
}

bool AlignCameraToUpDirection(CameraParameters& camera, const Vector3& worldUp) {
  const Vector3 up = worldUp.Normalized(), forward = camera.ToTarget().Normalized();
  const double upright = camera.up.Normalized().Dot(up);
  if (!isOblique(upright) || !isOblique(forward.Dot(up))) return false;
  // This is the world's up without its part along the view. Its length is the sine of the angle
  // between them, so the new up is generally shorter than 1.
  const Vector3 level = forward.Cross(up).Cross(forward);
  camera.up = upright < 0 ? -level : level;
  return true;
}

void SetAspectRatioAdjuster(AspectRatioAdjuster* adjuster) { sAdjuster = adjuster; }

void AdjustForAspectRatio(const CameraParameters& camera, int width, int height, double& horizontal,
                          double& vertical) {
  if (sAdjuster) sAdjuster->Adjust(camera, width, height, horizontal, vertical);
}

}  // namespace Orbitor
