#pragma once

#include <algorithm>
#include <cmath>

// Value types and their operations, shared by the ray tracer and its shader modules. All are
// trivially copyable and without padding. Matrices are kept row by row.
namespace zbq {

struct Vec2f {
  float x = 0, y = 0;

  constexpr Vec2f() = default;
  constexpr Vec2f(float x, float y) : x(x), y(y) {}
  constexpr bool operator==(const Vec2f&) const = default;
};

struct Vec3f {
  float x = 0, y = 0, z = 0;

  constexpr Vec3f() = default;
  constexpr explicit Vec3f(float s) : x(s), y(s), z(s) {}
  constexpr Vec3f(float x, float y, float z) : x(x), y(y), z(z) {}
  constexpr bool operator==(const Vec3f&) const = default;
};

struct Vec4f {
  float x = 0, y = 0, z = 0, w = 0;

  constexpr Vec4f() = default;
  constexpr explicit Vec4f(float s) : x(s), y(s), z(s), w(s) {}
  constexpr Vec4f(float x, float y, float z, float w) : x(x), y(y), z(z), w(w) {}
  constexpr Vec4f(const Vec3f& v, float w) : x(v.x), y(v.y), z(v.z), w(w) {}
  constexpr Vec3f rgb() const { return {x, y, z}; }
  constexpr bool operator==(const Vec4f&) const = default;
};

struct Mat3f {
  float m[9] = {1, 0, 0, 0, 1, 0, 0, 0, 1};
  constexpr bool operator==(const Mat3f&) const = default;
};

struct Mat4f {
  float m[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
  constexpr bool operator==(const Mat4f&) const = default;
};

// Numbers. std::min and std::max would take references and so keep values out of registers.
constexpr float max(float a, float b) { return a < b ? b : a; }
constexpr float min(float a, float b) { return b < a ? b : a; }
constexpr float sign(float x) { return x < 0 ? -1.f : x > 0 ? 1.f : 0.f; }
constexpr float clamp(float x, float low, float high) {  // NaN gives the lower end
  return x > low ? min(x, high) : low;
}
constexpr float clampUnit(float x) { return clamp(x, 0, 1); }
constexpr float lerp(float a, float b, float t) { return (1 - t) * a + t * b; }
constexpr float smoothstep(float edge0, float edge1, float x) {
  const float t = clampUnit((x - edge0) / (edge1 - edge0));
  return t * t * (3 - 2 * t);
}

constexpr Vec2f operator+(Vec2f a, Vec2f b) { return {a.x + b.x, a.y + b.y}; }
constexpr Vec2f operator-(Vec2f a, Vec2f b) { return {a.x - b.x, a.y - b.y}; }
constexpr Vec2f operator*(Vec2f a, Vec2f b) { return {a.x * b.x, a.y * b.y}; }
constexpr Vec2f operator/(Vec2f a, Vec2f b) { return {a.x / b.x, a.y / b.y}; }
constexpr Vec2f operator*(Vec2f a, float s) { return {a.x * s, a.y * s}; }
constexpr Vec2f operator*(float s, Vec2f a) { return a * s; }
constexpr Vec2f operator/(Vec2f a, float s) { return a * (1 / s); }

constexpr Vec3f operator-(const Vec3f& a) { return {-a.x, -a.y, -a.z}; }
constexpr Vec3f operator+(const Vec3f& a, const Vec3f& b) {
  return {a.x + b.x, a.y + b.y, a.z + b.z};
}
constexpr Vec3f operator-(const Vec3f& a, const Vec3f& b) {
  return {a.x - b.x, a.y - b.y, a.z - b.z};
}
constexpr Vec3f operator*(const Vec3f& a, const Vec3f& b) {
  return {a.x * b.x, a.y * b.y, a.z * b.z};
}
constexpr Vec3f operator/(const Vec3f& a, const Vec3f& b) {
  return {a.x / b.x, a.y / b.y, a.z / b.z};
}
constexpr Vec3f operator*(const Vec3f& a, float s) { return {a.x * s, a.y * s, a.z * s}; }
constexpr Vec3f operator*(float s, const Vec3f& a) { return a * s; }
constexpr Vec3f operator/(const Vec3f& a, float s) { return a * (1 / s); }
constexpr Vec3f& operator+=(Vec3f& a, const Vec3f& b) { return a = a + b; }
constexpr Vec3f& operator-=(Vec3f& a, const Vec3f& b) { return a = a - b; }
constexpr Vec3f& operator*=(Vec3f& a, const Vec3f& b) { return a = a * b; }
constexpr Vec3f& operator*=(Vec3f& a, float s) { return a = a * s; }

constexpr float dot(const Vec3f& a, const Vec3f& b) { return a.x * b.x + a.y * b.y + a.z * b.z; }
constexpr Vec3f cross(const Vec3f& a, const Vec3f& b) {
  return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}
inline float length(const Vec3f& a) { return std::sqrt(dot(a, a)); }
inline Vec3f normalize(const Vec3f& a) {  // a vector without length stays as it is
  const float l = length(a);
  return l > 0 ? a / l : a;
}
inline Vec3f abs(const Vec3f& a) { return {std::fabs(a.x), std::fabs(a.y), std::fabs(a.z)}; }
constexpr float maxComponent(const Vec3f& a) { return max(max(a.x, a.y), a.z); }
constexpr float minComponent(const Vec3f& a) { return min(min(a.x, a.y), a.z); }
constexpr Vec3f lerp(const Vec3f& a, const Vec3f& b, float t) { return (1 - t) * a + t * b; }
constexpr Vec3f lerp(const Vec3f& a, const Vec3f& b, const Vec3f& t) {
  return {lerp(a.x, b.x, t.x), lerp(a.y, b.y, t.y), lerp(a.z, b.z, t.z)};
}
constexpr Vec3f clamp(const Vec3f& a, float low, float high) {
  return {clamp(a.x, low, high), clamp(a.y, low, high), clamp(a.z, low, high)};
}
// v or -v: against the side of a that b lies on; zero when a and b are perpendicular.
constexpr Vec3f flipToward(const Vec3f& v, const Vec3f& a, const Vec3f& b) {
  return -sign(dot(a, b)) * v;
}
// A unit normal, bent so far that it meets a ray with a cosine of at least 0.01. Where interpolated
// or bumped normals look away from the ray, surfaces would be black.
inline Vec3f turnToRay(const Vec3f& normal, const Vec3f& ray) {
  constexpr float kLeast = 0.01f;
  const float cosine = -dot(normal, ray);
  if (cosine >= kLeast) return normal;
  const Vec3f across = normalize(normal + ray * cosine);
  return normalize(across * std::sqrt(1 - kLeast * kLeast) - ray * kLeast);
}

constexpr Vec4f operator+(const Vec4f& a, const Vec4f& b) {
  return {a.x + b.x, a.y + b.y, a.z + b.z, a.w + b.w};
}
constexpr Vec4f operator*(const Vec4f& a, float s) { return {a.x * s, a.y * s, a.z * s, a.w * s}; }
constexpr Vec4f operator*(float s, const Vec4f& a) { return a * s; }
constexpr Vec4f lerp(const Vec4f& a, const Vec4f& b, float t) { return (1 - t) * a + t * b; }

// Vectors before a matrix are rows, vectors behind it are columns.
constexpr Vec3f operator*(const Vec3f& a, const Mat3f& b) {
  const float* m = b.m;
  return {a.x * m[0] + a.y * m[3] + a.z * m[6], a.x * m[1] + a.y * m[4] + a.z * m[7],
          a.x * m[2] + a.y * m[5] + a.z * m[8]};
}
constexpr Vec3f operator*(const Mat3f& a, const Vec3f& b) {
  const float* m = a.m;
  return {m[0] * b.x + m[1] * b.y + m[2] * b.z, m[3] * b.x + m[4] * b.y + m[5] * b.z,
          m[6] * b.x + m[7] * b.y + m[8] * b.z};
}
constexpr Vec4f operator*(const Vec4f& a, const Mat4f& b) {
  const float* m = b.m;
  return {a.x * m[0] + a.y * m[4] + a.z * m[8] + a.w * m[12],
          a.x * m[1] + a.y * m[5] + a.z * m[9] + a.w * m[13],
          a.x * m[2] + a.y * m[6] + a.z * m[10] + a.w * m[14],
          a.x * m[3] + a.y * m[7] + a.z * m[11] + a.w * m[15]};
}
constexpr Mat3f operator*(const Mat3f& a, const Mat3f& b) {
  Mat3f product;
  for (int i = 0; i < 3; ++i)
    for (int j = 0; j < 3; ++j)
      product.m[3 * i + j] =
          a.m[3 * i] * b.m[j] + a.m[3 * i + 1] * b.m[3 + j] + a.m[3 * i + 2] * b.m[6 + j];
  return product;
}
constexpr Mat3f& operator*=(Mat3f& a, const Mat3f& b) { return a = a * b; }
constexpr Mat3f upperLeft(const Mat4f& a) {
  const float* m = a.m;
  return {{m[0], m[1], m[2], m[4], m[5], m[6], m[8], m[9], m[10]}};
}
constexpr Vec3f transformPoint(const Vec3f& p, const Mat4f& a) { return (Vec4f(p, 1) * a).rgb(); }
constexpr Vec3f transformVector(const Vec3f& v, const Mat4f& a) { return (Vec4f(v, 0) * a).rgb(); }
constexpr Vec2f transformTexture(Vec2f uv, const Mat3f& a) {
  const Vec3f p = Vec3f(uv.x, uv.y, 1) * a;
  return {p.x, p.y};
}
// From slopes along the sides of a texture that is laid so to those along u and v. Heights are in
// sizes of the texture, for which the mean of its sides counts.
inline Vec2f transformSlope(Vec2f slope, const Mat3f& a) {
  const float* m = a.m;
  const float size = 2 / max(std::hypot(m[0], m[3]) + std::hypot(m[1], m[4]), 1e-20f);
  return Vec2f(slope.x * m[0] + slope.y * m[1], slope.x * m[3] + slope.y * m[4]) * size;
}

// Where a latitude-longitude image shows a unit direction; u = 0.25 looks along +x. Rounding
// makes dz larger than 1 near the poles.
inline Vec2f directionToLatLong(const Vec3f& d) {
  return {std::atan2(-d.y, d.x) * 0.1591549f + 0.25f,
          std::asin(clamp(d.z, -1, 1)) * 0.3183099f + 0.5f};
}

// The direction of length 1 that such an image shows there.
inline Vec3f latLongToDirection(const Vec2f& uv) {
  const float around = (uv.x - 0.25f) * 6.2831853f, up = (uv.y - 0.5f) * 3.1415927f;
  return {std::cos(up) * std::cos(around), -std::cos(up) * std::sin(around), std::sin(up)};
}

}  // namespace zbq
