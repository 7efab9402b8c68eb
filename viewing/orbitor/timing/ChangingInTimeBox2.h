/*
 * Pairs animated numbers into a point and a box that can be read as a plain Vector2 or Box2 at any
 * moment. Reading advances an animation, so the const methods work on copies and leave the
 * original's progress alone.
 */
#pragma once

#include "viewing/orbitor/timing/ChangingInTimeValueChain.h"
#include "viewing/orbitor/values/Box2.h"

namespace Orbitor {

class ChangingInTimeVector2 : public AnimatedArithmetic<ChangingInTimeVector2> {
 public:
  ChangingInTimeValueChain x, y;

  ChangingInTimeVector2() = default;
  explicit ChangingInTimeVector2(double both) : x(both), y(both) {}
  ChangingInTimeVector2(double x, double y) : x(x), y(y) {}
  explicit ChangingInTimeVector2(const ChangingInTimeValueChain& both) : x(both), y(both) {}
  ChangingInTimeVector2(const ChangingInTimeValueChain& x, const ChangingInTimeValueChain& y)
      : x(x), y(y) {}

  bool IsChangingInTime() { return x.IsChangingInTime() || y.IsChangingInTime(); }
  operator Vector2() { return {x.GetValue(), y.GetValue()}; }

  // This animation, shifted by where `other` is now.
  ChangingInTimeVector2 operator+(ChangingInTimeVector2& other) const { return Shifted(other); }
  // `other` is not const, because reading its present value advances it.
  ChangingInTimeVector2 operator-(ChangingInTimeVector2& other) const {
    return Shifted(-Vector2(other));
  }

  // Passes x and then y, so adding or scaling by a number acts on both axes.
  void ForEachEnd(auto function) {
    x.ForEachEnd(function);
    y.ForEachEnd(function);
  }

 private:
  ChangingInTimeVector2 Shifted(const Vector2& by) const { return {x + by.x, y + by.y}; }
};

// A Box2 that moves and grows. Only the conversion to Box2 advances it.
class ChangingInTimeBox2 {
 public:
  ChangingInTimeVector2 center, halfSize;

  // The corners follow the centre's animation, at the present size.
  ChangingInTimeVector2 Min() const {
    // A copy that may be advanced. With the centre at (100, 50) and half sizes (40, 10), Min is
    // (60, 40) and Max is (140, 60).
    ChangingInTimeVector2 size = halfSize;
    return center - size;
  }
  ChangingInTimeVector2 Max() const {
    ChangingInTimeVector2 size = halfSize;
    return center + size;
  }
  bool IsPointInside(const Vector2& point) const {
    ChangingInTimeBox2 copy = *this;
    return copy.operator Box2().IsPointInside(point);
  }

  bool IsChangingInTime() { return center.IsChangingInTime() || halfSize.IsChangingInTime(); }
  operator Box2() { return {center, halfSize}; }
};

}  // namespace Orbitor
