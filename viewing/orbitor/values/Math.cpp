/*
 * Implements the bell curves, the sine easing and the quaternion arithmetic. Quaternions hold w
 * first, and their matrices are applied to row vectors, which reverses the usual sense of a turn;
 * the order of factors in the cross products depends on that. Inversion and normalisation answer a
 * zero quaternion with zero instead of dividing by its length.
 */
#include "viewing/orbitor/values/Math.h"

namespace Orbitor {
namespace {

// Lengths and angles below this are too small to divide by.
constexpr double kSmallDivisor = 1e-5;

double dot(const Quaternion& a, const Quaternion& b) {
  return a[0] * b[0] + a[1] * b[1] + a[2] * b[2] + a[3] * b[3];
}

Quaternion scaled(const Quaternion& q, double factor) {
  return {q[0] * factor, q[1] * factor, q[2] * factor, q[3] * factor};
}

}  // namespace

double Math::GaussianSample(double x, double mean, double sigma) {
  // Dividing by this factor makes the area under the curve 1.
  return GaussianSampleUnit(x, mean, sigma) / (std::sqrt(2 * kPi) * sigma);
}

double Math::GaussianSampleUnit(double x, double mean, double sigma) {
  return std::exp(-(x - mean) * (x - mean) / (2 * sigma * sigma));
}

double Math::EaseClamp(double x, double lo, double hi) {
  // These two tests also catch lo == hi, so the division below never sees an empty range. A
  // quarter of the way along gives (sin(-pi / 4) + 1) / 2, about 0.146.
  if (lo >= x) return 0;
  if (x >= hi) return 1;
  return (std::sin(((x - lo) / (hi - lo) - 0.5) * kPi) + 1) / 2;
}

Quaternion Math::QuaternionFromAxisAngle(const Vector3& axis, double angle) {
  const Vector3 v = axis * std::sin(angle / 2);
  return {std::cos(angle / 2), v.x, v.y, v.z};
}

// Shepperd's method: the root is taken of a component that is known to be large.
Quaternion Math::QuaternionFromMatrix(const Matrix3& m) {
  const double trace = m[0].x + m[1].y + m[2].z;
  if (trace > 0) {
    // For a rotation the trace is 4w² - 1, so s is twice w and greater than 1 here.
    const double s = std::sqrt(trace + 1), f = 0.5 / s;
    return {s / 2, (m[2].y - m[1].z) * f, (m[0].z - m[2].x) * f, (m[1].x - m[0].y) * f};
  }
  // Otherwise the largest diagonal element picks the largest of x, y and z. Half a turn about z
  // has the diagonal -1, -1, 1: i becomes 2, s is 2 and the result is (0, 0, 0, 1).
  int i = m[1].y > m[0].x ? 1 : 0;
  if (m[2].z > m[i][i]) i = 2;
  const int j = (i + 1) % 3, k = (j + 1) % 3;
  const double s = std::sqrt(m[i][i] - m[j][j] - m[k][k] + 1), f = 0.5 / s;
  Quaternion q;
  q[0] = (m[k][j] - m[j][k]) * f;
  q[1 + i] = s / 2;
  q[1 + j] = (m[i][j] + m[j][i]) * f;
  q[1 + k] = (m[i][k] + m[k][i]) * f;
  return q;
}

Quaternion Math::QuaternionFromTo(const Vector3& from, const Vector3& to) {
  // Both inputs need length 1: the dot and cross products with the halfway vector then give the
  // cosine and sine of half the angle. For opposite vectors Normalized returns exactly zero, so
  // the test of w against 0 holds.
  const Vector3 half = (from + to).Normalized();
  const double w = from.Dot(half);
  Vector3 axis = half.Cross(from);
  if (w == 0) {  // opposite: half a turn about any axis across
    const bool mostlyX = std::abs(from.x) >= std::abs(from.y);
    axis = (mostlyX ? Vector3(-from.z, 0, from.x) : Vector3(0, from.z, -from.y)).Normalized();
  }
  return {w, axis.x, axis.y, axis.z};
}

Matrix3 Math::QuaternionToMatrix(const Quaternion& q) {
  const auto [w, x, y, z] = q;
  return {{{1 - 2 * (y * y + z * z), 2 * (x * y - w * z), 2 * (x * z + w * y)},
           {2 * (x * y + w * z), 1 - 2 * (x * x + z * z), 2 * (y * z - w * x)},
           {2 * (x * z - w * y), 2 * (y * z + w * x), 1 - 2 * (x * x + y * y)}}};
}

Quaternion Math::QuaternionMultiply(const Quaternion& a, const Quaternion& b) {
  const Vector3 u(&a[1]), v(&b[1]);
  const Vector3 product = v * a[0] + u * b[0] + u.Cross(v);
  return {a[0] * b[0] - u.Dot(v), product.x, product.y, product.z};
}

Quaternion Math::QuaternionInverse(const Quaternion& q) {
  const double squared = dot(q, q);
  // The zero quaternion has no inverse and yields zero.
  if (squared <= 0) return {};
  return scaled({q[0], -q[1], -q[2], -q[3]}, 1 / squared);
}

Quaternion Math::QuaternionSlerp(double t, const Quaternion& a, const Quaternion& b) {
  // Rounding can push the dot product of unit quaternions past 1, where acos would return NaN.
  const double cosine = Clamp(dot(a, b), -1, 1);
  const double angle = std::acos(std::abs(cosine));
  double weightA = 1 - t, weightB = t;
  // For nearly equal rotations the sine is too small to divide by, so the plain linear weights
  // stay.
  if (angle >= kSmallDivisor) {
    weightA = std::sin((1 - t) * angle) / std::sin(angle);
    weightB = std::sin(t * angle) / std::sin(angle);
  }
  // q and -q are the same rotation; flipping b takes the shorter way round.
  if (cosine < 0) weightB = -weightB;
  Quaternion q;
  for (int i = 0; i < 4; ++i) q[i] = a[i] * weightA + b[i] * weightB;
  return q;
}

double Math::QuaternionNormalize(Quaternion& q) {
  const double length = std::sqrt(dot(q, q));
  // Written as a negation so that a NaN length also ends up here.
  if (!(length > kSmallDivisor)) {
    q = {};
    return 0;
  }
  q = scaled(q, 1 / length);
  return length;
}

}  // namespace Orbitor
