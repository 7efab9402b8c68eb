#pragma once

#include <cmath>
#include <concepts>

#include "viewing/orbitor/values/constants.h"

namespace Orbitor {

class Vector3 {
 public:
  double x = 0, y = 0, z = 0;

  static const Vector3 Zero;

  constexpr Vector3() = default;
  constexpr explicit Vector3(double all) : x(all), y(all), z(all) {}
  constexpr Vector3(double x, double y, double z) : x(x), y(y), z(z) {}
  template <std::floating_point Number>
  constexpr explicit Vector3(const Number* values) : x(values[0]), y(values[1]), z(values[2]) {}

  constexpr double Dot(const Vector3& other) const {
    return x * other.x + y * other.y + z * other.z;
  }
  constexpr Vector3 Cross(const Vector3& other) const {
    return {y * other.z - z * other.y, z * other.x - x * other.z, x * other.y - y * other.x};
  }
  constexpr double LengthSquared() const { return Dot(*this); }
  double Length() const { return std::sqrt(LengthSquared()); }
  bool IsFinite() const { return std::isfinite(x) && std::isfinite(y) && std::isfinite(z); }

  // A vector no longer than kEpsilon becomes zero.
  Vector3 Normalized() const {
    const double length = Length();
    return length > kEpsilon ? Vector3(x / length, y / length, z / length) : Vector3();
  }
  Vector3& Normalize() { return *this = Normalized(); }
  // Normalises a vector that is shorter than kRootEpsilon and leaves any other as it is.
  Vector3& preventCollapse() { return Length() < kRootEpsilon ? Normalize() : *this; }

  // The angle to `other` in radians, negative when that turn is counter-clockwise seen from the tip
  // of `reference`: the angle that Math::Turn wants. Opposite and zero vectors give +pi.
  // Normalises this vector.
  double FindAngleWith(Vector3 other, Vector3 reference);

  constexpr Vector3 operator-() const { return {-x, -y, -z}; }
  constexpr Vector3 operator+(const Vector3& other) const {
    return {x + other.x, y + other.y, z + other.z};
  }
  constexpr Vector3 operator-(const Vector3& other) const {
    return {x - other.x, y - other.y, z - other.z};
  }
  constexpr Vector3 operator*(double factor) const { return {x * factor, y * factor, z * factor}; }
  constexpr Vector3& operator+=(const Vector3& other) { return *this = *this + other; }
  constexpr Vector3& operator-=(const Vector3& other) { return *this = *this - other; }
  constexpr bool operator==(const Vector3&) const = default;

  constexpr double& operator[](int index) { return index == 0 ? x : index == 1 ? y : z; }
  constexpr double operator[](int index) const { return index == 0 ? x : index == 1 ? y : z; }

  template <std::floating_point Number>
  constexpr void ToArray(Number* values) const {
    for (int i = 0; i < 3; ++i) values[i] = static_cast<Number>((*this)[i]);
  }
};

inline constexpr Vector3 Vector3::Zero;

}  // namespace Orbitor
