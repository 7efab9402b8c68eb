#pragma once

#include <array>

#include "viewing/orbitor/values/Vector3.h"

namespace Orbitor {

using Quaternion = std::array<double, 4>;  // w, x, y, z
using Matrix3 = std::array<Vector3, 3>;    // rows

// Easing, clamping and rotations. Vectors are rows, so a rotation "by a about u" turns by -a in
// the right-hand sense: clockwise seen from the tip of u. Angles are radians.
class Math {
 public:
  static double GaussianSample(double x, double mean, double sigma);
  // The same bell with height 1.
  static double GaussianSampleUnit(double x, double mean, double sigma);

  static double Clamp(double x, double lo, double hi) { return lo >= x ? lo : x >= hi ? hi : x; }
  // How far x has come from lo to hi, 0 to 1: evenly, or along half a sine wave.
  static double LinearClamp(double x, double lo, double hi) {
    return lo >= x ? 0 : x >= hi ? 1 : (x - lo) / (hi - lo);
  }
  static double EaseClamp(double x, double lo, double hi);
  // Exactly a at t = 0 and exactly b at t = 1.
  static double LinearInterp(double t, double a, double b) { return (1 - t) * a + t * b; }
  static Vector3 LinearInterp(double t, const Vector3& a, const Vector3& b) {
    return a * (1 - t) + b * t;
  }
  static double Min(double a, double b) { return b > a ? a : b; }
  static double Max(double a, double b) { return a > b ? a : b; }

  // `axis` has length 1.
  static Quaternion QuaternionFromAxisAngle(const Vector3& axis, double angle);
  static Quaternion QuaternionFromMatrix(const Matrix3& rotation);
  // The shortest turn that takes the unit vector `from` onto `to`.
  static Quaternion QuaternionFromTo(const Vector3& from, const Vector3& to);
  static Matrix3 QuaternionToMatrix(const Quaternion& q);
  // The Hamilton product: first the turn a, then b.
  static Quaternion QuaternionMultiply(const Quaternion& a, const Quaternion& b);
  static Quaternion QuaternionInverse(const Quaternion& q);
  // Along the shorter arc.
  static Quaternion QuaternionSlerp(double t, const Quaternion& a, const Quaternion& b);
  // Returns the length it had. One of next to no length becomes zero.
  static double QuaternionNormalize(Quaternion& q);

  static Vector3 RotateByQuaternion(const Quaternion& q, const Vector3& v) {
    return Rotate(QuaternionToMatrix(q), v);
  }
  static Vector3 Rotate(const Matrix3& rotation, const Vector3& v) {
    return rotation[0] * v.x + rotation[1] * v.y + rotation[2] * v.z;
  }
  // The rotation about a unit axis; a zero axis turns nothing.
  static Matrix3 Rotation(double angle, const Vector3& axis) {
    return QuaternionToMatrix(QuaternionFromAxisAngle(axis, angle));
  }
  static Vector3 Turn(const Vector3& v, double angle, const Vector3& axis) {
    return Rotate(Rotation(angle, axis), v);
  }
};

}  // namespace Orbitor
