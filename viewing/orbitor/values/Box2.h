#pragma once

#include <array>

#include "viewing/orbitor/values/Vector2.h"

namespace Orbitor {

// A rectangle on the screen. Its lower edges belong to it, its upper edges don't.
class Box2 {
 public:
  Vector2 center, halfSize;

  constexpr Box2() = default;
  constexpr explicit Box2(const Vector2& center) : center(center) {}
  constexpr Box2(const Vector2& center, const Vector2& halfSize)
      : center(center), halfSize(halfSize) {}

  constexpr Vector2 Min() const { return center - halfSize; }
  constexpr Vector2 Max() const { return center + halfSize; }

  constexpr bool IsPointInside(const Vector2& point) const {
    return Min().x <= point.x && point.x < Max().x && Min().y <= point.y && point.y < Max().y;
  }
  // `local` runs from -1 to 1 across the box. Answers whether the point is inside.
  constexpr bool GetLocalCoords(const Vector2& point, Vector2& local) const {
    const bool inside = IsPointInside(point);
    local = {(point.x - center.x) / halfSize.x, (point.y - center.y) / halfSize.y};
    return inside;
  }

  // Clockwise from the lower left: 8 floats, or 12 with z.
  constexpr void ToArray(float* values) const {
    for (int i = 0; i < 4; ++i) Corners()[i].ToArray(values + 2 * i);
  }
  constexpr void ToArray(float* values, float z) const {
    for (int i = 0; i < 4; ++i) {
      Corners()[i].ToArray(values + 3 * i);
      values[3 * i + 2] = z;
    }
  }

 private:
  constexpr std::array<Vector2, 4> Corners() const {
    return {Min(), Vector2(Min().x, Max().y), Max(), Vector2(Max().x, Min().y)};
  }
};

}  // namespace Orbitor
