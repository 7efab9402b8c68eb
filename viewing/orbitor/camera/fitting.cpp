// Each pair of opposite edges of the view is a wedge in a plane. It is pushed towards the object
// until both edges touch; the eye takes the depth of the wedge that stays farther back, and the
// other wedge retreats along its bisector to that depth.
#include "viewing/orbitor/camera/fitting.h"

#include <algorithm>
#include <limits>

#include "viewing/orbitor/camera/lens.h"

namespace Orbitor {
namespace {

constexpr double kLargest = std::numeric_limits<double>::max();

// The half-angles in degrees towards the low and the high end of one axis of the view.
struct Wedge {
  double low, high;

  double halfAngle() const { return (low + high) / 2 * kRadiansPerDegree; }
  double bisector() const { return (high - low) / 2 * kRadiansPerDegree; }
};

// Where a wedge has its tip, relative to the object's centre.
struct Tip {
  double across, depth;
};

// Left to right, and bottom to top.
std::array<Wedge, 2> wedgesOf(const CameraParameters& camera) {
  return {{{camera.leftFov, camera.rightFov}, {camera.bottomFov, camera.topFov}}};
}

Vector3 eyeBehindBoth(const std::array<Wedge, 2>& wedges, const std::array<Tip, 2>& tips) {
  Vector3 eye(0, 0, std::min(tips[0].depth, tips[1].depth));
  for (int axis : {0, 1})
    eye[axis] = tips[axis].across + (eye.z - tips[axis].depth) * std::tan(wedges[axis].bisector());
  return eye;
}

Tip tipAtSphere(const Wedge& wedge, double radius) {
  const double distance = std::abs(radius / std::sin(wedge.halfAngle()));
  return {-distance * std::sin(wedge.bisector()), -distance * std::cos(wedge.bisector())};
}

// An edge is the line depth = slope * across + offset; this is the offset at which it touches.
double touchingOffset(const std::array<Vector3, 8>& corners, int axis, double slope,
                      double degrees) {
  double offset = degrees < 0 ? -kLargest : kLargest;
  for (const Vector3& corner : corners) {
    const double through = corner.z - corner[axis] * slope;
    offset = degrees < 0 ? std::max(offset, through) : std::min(offset, through);
  }
  return offset;
}

Tip tipAtCorners(const Wedge& wedge, const std::array<Vector3, 8>& corners, int axis) {
  const double lowSlope = -1 / tanDegrees(wedge.low), highSlope = 1 / tanDegrees(wedge.high);
  const double low = touchingOffset(corners, axis, lowSlope, wedge.low);
  const double high = touchingOffset(corners, axis, highSlope, wedge.high);
  const double across = (high - low) / (lowSlope - highSlope);
  return {across, across * lowSlope + low};
}

// The smallest window of the camera's shape that holds `size`. A camera without a window takes the
// shape of its view angles.
void fitWindow(CameraParameters& camera, const Vector2& size) {
  Vector2 shape(camera.orthoWidth, camera.orthoHeight);
  if (!(shape.x > 0 && shape.y > 0)) shape = perspectiveSize(camera, 1);
  const double factor = std::max(size.x / shape.x, size.y / shape.y);
  camera.orthoWidth = shape.x * factor;
  camera.orthoHeight = shape.y * factor;
}

}  // namespace

void fitSphere(CameraParameters& camera, const ViewFrame& frame, bool orthographic,
               const Vector3& center, double radius) {
  const auto wedges = wedgesOf(camera);
  fitWindow(camera, Vector2(2 * radius));
  if (orthographic) {
    const double narrower = std::min(wedges[0].halfAngle(), wedges[1].halfAngle());
    camera.position = center - frame.forward * std::abs(radius / std::sin(narrower));
    camera.target = center;
  } else {
    const Vector3 eye =
        eyeBehindBoth(wedges, {tipAtSphere(wedges[0], radius), tipAtSphere(wedges[1], radius)});
    camera.position = center + frame.ToWorld(eye);
    camera.target = camera.position + frame.forward * eye.Length();
  }
  camera.pivot = camera.target;
}

void fitBox(CameraParameters& camera, const ViewFrame& frame, bool orthographic, const Box3& box) {
  std::array<Vector3, 8> corners;
  Vector2 half;  // a box is symmetric about its centre
  for (int i = 0; i < 8; ++i) {
    corners[i] = frame.ToLocal(box.GetCorner(i) - box.GetCenter());
    half = {std::max(half.x, corners[i].x), std::max(half.y, corners[i].y)};
  }
  fitWindow(camera, half * 2);
  const auto wedges = wedgesOf(camera);
  Vector3 eye = eyeBehindBoth(
      wedges, {tipAtCorners(wedges[0], corners, 0), tipAtCorners(wedges[1], corners, 1)});
  if (orthographic) eye.x = eye.y = 0;
  camera.position = box.GetCenter() + frame.ToWorld(eye);
  camera.target = box.GetCenter() + frame.ToWorld({eye.x, eye.y, 0});
  camera.pivot = box.GetCenter();
}

}  // namespace Orbitor
