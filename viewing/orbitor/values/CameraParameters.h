#pragma once

#include "viewing/orbitor/values/Math.h"
#include "viewing/orbitor/values/Vector3.h"

namespace Orbitor {

// A camera as it travels between navigation and its host.
struct CameraParameters {
  enum Projection { Perspective = 0, Orthographic = 1 };

  Vector3 position;  // the eye
  Vector3 target;    // looked at; its distance is the viewing distance
  Vector3 up;
  Vector3 pivot;  // orbited about
  // Half-angles beside the view direction, in degrees.
  double leftFov = 0, rightFov = 0, topFov = 0, bottomFov = 0;
  // The whole window of an orthographic view, in world units.
  double orthoWidth = 0, orthoHeight = 0;
  int projection = Perspective;
  // While it is set, `projection` is what navigation proposes for the view direction: a host takes
  // the projection over only from records in which it is clear.
  bool inShot = false;
  double projectionBlend = -1;  // from perspective (0) to orthographic (1); -1: none
  // The host's own values; they are compared and blended along with the rest.
  double extra1 = 1, extra2 = 0, extra3 = 0;

  void SetHorizontalFOV(double degrees) { leftFov = rightFov = degrees; }
  void SetVerticalFOV(double degrees) { topFov = bottomFov = degrees; }
  double GetHorizontalFOV() const { return Math::Max(leftFov, rightFov); }
  double GetVerticalFOV() const { return Math::Max(topFov, bottomFov); }

  bool IsOrthographic() const { return projection == Orthographic; }
  Vector3 ToTarget() const { return target - position; }
  Vector3 ToPivot() const { return pivot - position; }

  bool operator==(const CameraParameters&) const = default;  // exact
};

// Equal but for `inShot` and for points less than kRootEpsilon apart. False with a null pointer.
bool CameraCheckEqual(const CameraParameters* a, const CameraParameters* b);

// The ray through a viewport position, y counted from the bottom. `direction` reaches the plane of
// the target. An orthographic camera without a window takes what its view angles cover there.
void GetScreenRay(int x, int y, int width, int height, const CameraParameters& camera,
                  Vector3& origin, Vector3& direction);

// Takes the roll out of a camera; one that is upside down stays so. False, with nothing changed,
// when its up or its view lies along or square to the world's up.
bool AlignCameraToUpDirection(CameraParameters& camera, const Vector3& worldUp);

// Lets a host whose picture is wider or higher than its camera says correct the extents of a view.
class AspectRatioAdjuster {
 public:
  virtual ~AspectRatioAdjuster() = default;
  virtual void Adjust(const CameraParameters& camera, int width, int height, double& horizontal,
                      double& vertical) = 0;
};

// One for the process, borrowed; null removes it. Install it before navigation starts.
void SetAspectRatioAdjuster(AspectRatioAdjuster* adjuster);
void AdjustForAspectRatio(const CameraParameters& camera, int width, int height, double& horizontal,
                          double& vertical);

}  // namespace Orbitor
