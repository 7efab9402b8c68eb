#pragma once

#include <algorithm>
#include <cmath>

#include "QVR/Counting.h"

namespace QVR {

// Vectors and matrices are plain values. Points are row vectors: a matrix holds four rows, its
// translation in the last, and transforms a point by `point * matrix`.
template <class T>
struct vec2 {
  T x = 0, y = 0;
  T& operator[](int i) { return (&x)[i]; }
  const T& operator[](int i) const { return (&x)[i]; }
  bool operator==(const vec2&) const = default;
};

template <class T>
struct vec3 {
  T x = 0, y = 0, z = 0;
  T& operator[](int i) { return (&x)[i]; }
  const T& operator[](int i) const { return (&x)[i]; }
  bool operator==(const vec3&) const = default;
};

template <class T>
struct vec4 {
  T x = 0, y = 0, z = 0, w = 0;
  T& operator[](int i) { return (&x)[i]; }
  const T& operator[](int i) const { return (&x)[i]; }
  bool operator==(const vec4&) const = default;
};

template <class T>
struct mat4 {
  T m[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
  T& operator[](int i) { return m[i]; }
  const T& operator[](int i) const { return m[i]; }
  bool operator==(const mat4&) const = default;
};

// clang-format off
template <class T> vec2<T> operator+(vec2<T> a, vec2<T> b) { return {a.x + b.x, a.y + b.y}; }
template <class T> vec2<T> operator-(vec2<T> a, vec2<T> b) { return {a.x - b.x, a.y - b.y}; }
template <class T> vec2<T> operator*(vec2<T> a, T s) { return {a.x * s, a.y * s}; }
template <class T> vec3<T> operator+(vec3<T> a, vec3<T> b) { return {a.x + b.x, a.y + b.y, a.z + b.z}; }
template <class T> vec3<T> operator-(vec3<T> a, vec3<T> b) { return {a.x - b.x, a.y - b.y, a.z - b.z}; }
template <class T> vec3<T> operator-(vec3<T> a) { return {-a.x, -a.y, -a.z}; }
template <class T> vec3<T> operator*(vec3<T> a, T s) { return {a.x * s, a.y * s, a.z * s}; }
template <class T> vec4<T> operator+(vec4<T> a, vec4<T> b) { return {a.x + b.x, a.y + b.y, a.z + b.z, a.w + b.w}; }
template <class T> vec4<T> operator-(vec4<T> a, vec4<T> b) { return {a.x - b.x, a.y - b.y, a.z - b.z, a.w - b.w}; }
template <class T> vec4<T> operator*(vec4<T> a, T s) { return {a.x * s, a.y * s, a.z * s, a.w * s}; }
template <class T> T dot(vec2<T> a, vec2<T> b) { return a.x * b.x + a.y * b.y; }
template <class T> T dot(vec3<T> a, vec3<T> b) { return a.x * b.x + a.y * b.y + a.z * b.z; }
template <class T> T dot(vec4<T> a, vec4<T> b) { return a.x * b.x + a.y * b.y + a.z * b.z + a.w * b.w; }
template <class T> vec3<T> cross(vec3<T> a, vec3<T> b) { return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x}; }
template <class T> T length(vec3<T> a) { return std::sqrt(dot(a, a)); }
// clang-format on

// A vector without length stays as it is.
template <class T>
vec3<T> normalize(vec3<T> a) {
  const T size = length(a);
  return size > 0 ? a * (1 / size) : a;
}

template <class T>
mat4<T> operator*(const mat4<T>& a, const mat4<T>& b) {
  mat4<T> c;
  for (int i = 0; i < 4; ++i)
    for (int j = 0; j < 4; ++j)
      c.m[4 * i + j] = a.m[4 * i] * b.m[j] + a.m[4 * i + 1] * b.m[4 + j] +
                       a.m[4 * i + 2] * b.m[8 + j] + a.m[4 * i + 3] * b.m[12 + j];
  return c;
}

template <class T>
vec4<T> operator*(vec4<T> v, const mat4<T>& m) {
  const auto column = [&](int j) {
    return v.x * m.m[j] + v.y * m.m[4 + j] + v.z * m.m[8 + j] + v.w * m.m[12 + j];
  };
  return {column(0), column(1), column(2), column(3)};
}

// A point by an affine matrix.
template <class T>
vec3<T> transformPoint(vec3<T> p, const mat4<T>& m) {
  const vec4<T> r = vec4<T>{p.x, p.y, p.z, 1} * m;
  return {r.x, r.y, r.z};
}

// A direction: the translation has no part in it.
template <class T>
vec3<T> transformVector(vec3<T> v, const mat4<T>& m) {
  const vec4<T> r = vec4<T>{v.x, v.y, v.z, 0} * m;
  return {r.x, r.y, r.z};
}

template <class T>
mat4<T> transpose(const mat4<T>& a) {
  mat4<T> t;
  for (int i = 0; i < 4; ++i)
    for (int j = 0; j < 4; ++j) t.m[4 * i + j] = a.m[4 * j + i];
  return t;
}

// A matrix without inverse gives the zero matrix.
template <class T>
mat4<T> inverse(const mat4<T>& a);
template <class T>
T determinant(const mat4<T>& a);

// Empty until something widens it.
template <class T>
struct Box2 {
  vec2<T> mMin{T(2e30), T(2e30)}, mMax{T(-2e30), T(-2e30)};
};

namespace Objects {

// M11 to M44 as pairs of getter and setter over `matrix`.
#define QVR_MATRIX_ELEMENT(row, column, matrix)                           \
  float M##row##column() const { return matrix.m[4 * row + column - 5]; } \
  void M##row##column(float value) { matrix.m[4 * row + column - 5] = value; }
#define QVR_MATRIX_ROW(row, matrix)  \
  QVR_MATRIX_ELEMENT(row, 1, matrix) \
  QVR_MATRIX_ELEMENT(row, 2, matrix) \
  QVR_MATRIX_ELEMENT(row, 3, matrix) \
  QVR_MATRIX_ELEMENT(row, 4, matrix)
#define QVR_MATRIX_ELEMENTS(matrix) \
  QVR_MATRIX_ROW(1, matrix)         \
  QVR_MATRIX_ROW(2, matrix)         \
  QVR_MATRIX_ROW(3, matrix)         \
  QVR_MATRIX_ROW(4, matrix)

class ADevMatrix {
 public:
  mat4<float> mMatrix;

  ADevMatrix() = default;
  ADevMatrix(const mat4<float>& matrix) : mMatrix(matrix) {}
  QVR_MATRIX_ELEMENTS(mMatrix)

  static ADevMatrix Identity() { return {}; }
  static ADevMatrix Translation(float x, float y, float z);
  static ADevMatrix Multiply(const ADevMatrix& a, const ADevMatrix& b) {
    return a.mMatrix * b.mMatrix;
  }
  // Both project what lies from `near` to `far` along z to the depths 0 to 1. `fov` is the
  // upright angle in radians, `aspect` width by height. The last argument has no effect.
  static ADevMatrix ComputeFOVProjection(float fov, float aspect, float near, float far, bool);
  static ADevMatrix ComputeOrthoProjection(float width, float height, float near, float far, bool);
  // The x axis is up x direction, so a right-handed world comes out mirrored.
  static ADevMatrix ComputeViewMatrix(const vec3<float>& eye, const vec3<float>& direction,
                                      const vec3<float>& up);
};

// A matrix that nodes and cameras share. Its floats are written directly; whoever holds it keeps
// what he derives from it.
class SharedMatrix : public ARefCounted {
 public:
  ADevMatrix mMatrix;

  SharedMatrix() = default;
  explicit SharedMatrix(const ADevMatrix& matrix) : mMatrix(matrix) {}
  QVR_MATRIX_ELEMENTS(mMatrix.mMatrix)

  void Offset(float x, float y, float z) {
    M41(M41() + x);
    M42(M42() + y);
    M43(M43() + z);
  }
};

#undef QVR_MATRIX_ELEMENTS
#undef QVR_MATRIX_ROW
#undef QVR_MATRIX_ELEMENT

// An axis-aligned box with its bounding sphere. An empty box has the minimum above the maximum.
struct SBox3 {
  static constexpr double mInfinity = 2e30;
  double mMin[3] = {mInfinity, mInfinity, mInfinity};
  double mMax[3] = {-mInfinity, -mInfinity, -mInfinity};
  double mRadius = -1;  // -1: not computed

  SBox3() = default;
  SBox3(const vec3<double>& lower, const vec3<double>& upper)
      : mMin{lower.x, lower.y, lower.z}, mMax{upper.x, upper.y, upper.z} {}

  bool IsEmpty() const { return !(mMin[0] <= mMax[0]); }
  vec3<double> Center() const {
    return {(mMin[0] + mMax[0]) / 2, (mMin[1] + mMax[1]) / 2, (mMin[2] + mMax[2]) / 2};
  }
  void IncludePoint(double x, double y, double z) {
    mMin[0] = std::min(mMin[0], x);
    mMin[1] = std::min(mMin[1], y);
    mMin[2] = std::min(mMin[2], z);
    mMax[0] = std::max(mMax[0], x);
    mMax[1] = std::max(mMax[1], y);
    mMax[2] = std::max(mMax[2], z);
    mRadius = -1;
  }
  void IncludeBox(const SBox3& other);
  void ValidateSphere();
  // The box of the transformed corners; an empty box stays empty.
  void TransformAndRebox(const SharedMatrix& matrix);
  void TransformAndRebox(const mat4<float>& matrix);
};

template <class T>
struct Disk {
  vec3<T> mCenter, mNormal{0, 0, 1};
  T mRadius = 0;
};

// The circle through three points, running from the first by the second to the third. Points in
// one line give radius 0 about the first.
template <class T>
struct Circle : Disk<T> {
  Circle() = default;
  Circle(const vec3<T>& p1, const vec3<T>& p2, const vec3<T>& p3);
};

}  // namespace Objects
}  // namespace QVR
