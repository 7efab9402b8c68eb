/*
 * Provides a pair of doubles with the arithmetic that screen positions and sizes need. The
 * compound operators go through the plain ones, so each rule of calculation stands in one place.
 * Equality is exact, without a tolerance.
 */
#pragma once

#include <cmath>
#include <concepts>

#include "viewing/orbitor/values/constants.h"

namespace Orbitor {

class Vector2 {
 public:
  double x = 0, y = 0;

  constexpr Vector2() = default;
  // Explicit, so a lone number doesn't silently turn into a vector.
  constexpr explicit Vector2(double both) : x(both), y(both) {}
  constexpr Vector2(double x, double y) : x(x), y(y) {}
  // Reads two consecutive values; the constraint admits pointers to floating-point numbers only.
  template <std::floating_point Number>
  constexpr explicit Vector2(const Number* values) : x(values[0]), y(values[1]) {}

  double Length() const { return std::sqrt(x * x + y * y); }
  double Magnitude() const { return Length(); }
  // A vector no longer than kEpsilon becomes zero.
  Vector2& Normalize() {
    // Normalises in place, unlike the operators that return a new vector. A NaN length fails the
    // comparison and gives zero too.
    const double length = Length();
    return *this = length > kEpsilon ? Vector2(x / length, y / length) : Vector2();
  }

  constexpr Vector2 operator-() const { return {-x, -y}; }
  constexpr Vector2 operator+(const Vector2& other) const { return {x + other.x, y + other.y}; }
  constexpr Vector2 operator-(const Vector2& other) const { return {x - other.x, y - other.y}; }
  constexpr Vector2 operator*(double factor) const { return {x * factor, y * factor}; }
  constexpr Vector2& operator+=(const Vector2& other) { return *this = *this + other; }
  constexpr Vector2& operator-=(const Vector2& other) { return *this = *this - other; }
  constexpr Vector2& operator*=(double factor) { return *this = *this * factor; }
  constexpr bool operator==(const Vector2&) const = default;

  // Any index other than 0 means y; there is no range check.
  constexpr double& operator[](int index) { return index == 0 ? x : y; }
  constexpr double operator[](int index) const { return index == 0 ? x : y; }

  // Writes two values, so the caller provides room for both; converting to float loses precision.
  template <std::floating_point Number>
  constexpr void ToArray(Number* values) const {
    values[0] = static_cast<Number>(x);
    values[1] = static_cast<Number>(y);
  }
};

}  // namespace Orbitor
