/*
 * Keeps axis-aligned extents in one, two and three dimensions as a low and a high end per axis.
 * Points widen an extent through include and whole parts through unite, while size, contains and
 * intersects look for the unbounded state before they use the stored ends. The types of two and
 * three dimensions take their storage and loops from one template and add overloads with separate
 * coordinates. Multiplying a box by a matrix yields the box around the transformed one, and
 * preMult passes its work to that operator.
 */
#pragma once

#include <algorithm>

#include "krLinear/Matrix.h"
#include "krLinear/Point.h"

// Ranges and boxes. A minimum (in x) above the maximum marks an unbounded one; a new range is
// unbounded. `include` leaves an unbounded range as it is, so a union of points begins with `set`.
namespace krLinear {

class Range1d {
 public:
  double min = 1, max = 0;

  constexpr Range1d() = default;
  constexpr explicit Range1d(double value) : min(value), max(value) {}
  constexpr Range1d(double low, double high) : min(low), max(high) {}

  constexpr void setUnbounded() { *this = {}; }
  constexpr bool isUnbounded() const { return min > max; }
  constexpr void set(double value) { set(value, value); }
  constexpr void set(int value) { set(value, value); }                    // a bare 0 is no pointer
  // Ends given the wrong way round, as in set(5, 2), make the range unbounded.
  constexpr void set(double low, double high) { min = low, max = high; }  // never ordered
  constexpr void set(const double* range) { set(range[0], range[1]); }
  constexpr void get(double& low, double& high) const { low = min, high = max; }

  constexpr void include(double value) {
    if (!isUnbounded()) min = std::min(min, value), max = std::max(max, value);
  }
  constexpr void include(const Range1d& other) {
    // An unbounded range covers everything, so including one makes the result unbounded too; unite
    // is the call that skips it instead.
    if (other.isUnbounded())
      setUnbounded();
    else
      include(other.min), include(other.max);
  }
  // The union for parts that may be empty: an unbounded range has nothing to add.
  constexpr void unite(const Range1d& other) {
    if (isUnbounded())
      *this = other;
    else if (!other.isUnbounded())
      include(other);
  }

  // The -1 tells an unbounded range from one that holds a single value, whose size is 0.
  constexpr double size() const { return isUnbounded() ? -1 : max - min; }
  constexpr double mid() const { return (min + max) / 2; }
  constexpr bool contains(double value, double tol = 0) const {
    return isUnbounded() || (min - tol <= value && value <= max + tol);
  }
  constexpr bool intersects(const Range1d& other, double tol = 0) const {
    // Ranges that merely touch do not intersect: [0, 1] and [1, 2] are apart at tolerance 0, since
    // 1 >= 1, and meet at 0.1.
    return isUnbounded() || other.isUnbounded() ||
           !(min - tol >= other.max || other.min >= max + tol);
  }
  friend constexpr bool operator==(const Range1d&, const Range1d&) = default;
};

// What the boxes of two and three dimensions share. P is the point type.
template <class P, int N>
class BasicBox {
 public:
  P min, max;

  constexpr BasicBox() { setUnbounded(); }
  constexpr explicit BasicBox(const P& p) : min(p), max(p) {}
  constexpr BasicBox(const P& low, const P& high) : min(low), max(high) {}

  constexpr void setUnbounded() {
    for (int i = 0; i < N; ++i) min[i] = 1, max[i] = 0;
  }
  // Reversed ends in y or z alone leave the box bounded.
  constexpr bool isUnbounded() const { return min.x > max.x; }

  constexpr void set(const P& p) { min = max = p; }
  constexpr void set(const P& low, const P& high) { min = low, max = high; }  // never ordered
  constexpr void set(const double* p) { set(P(p)); }
  constexpr void set(const double* low, const double* high) { set(P(low), P(high)); }
  constexpr void get(P& low, P& high) const { low = min, high = max; }
  constexpr void get(double* low, double* high) const {
    for (int i = 0; i < N; ++i) low[i] = min[i], high[i] = max[i];
  }

  constexpr void include(const P& p) {
    if (isUnbounded()) return;
    for (int i = 0; i < N; ++i) min[i] = std::min(min[i], p[i]), max[i] = std::max(max[i], p[i]);
  }
  constexpr void include(const double* p) { include(P(p)); }
  constexpr void include(const BasicBox& other) {
    if (other.isUnbounded())
      setUnbounded();
    else
      include(other.min), include(other.max);
  }
  // The union for boxes of parts: an unbounded one has nothing to add.
  constexpr void unite(const BasicBox& other) {
    if (isUnbounded())
      *this = other;
    else if (!other.isUnbounded())
      include(other);
  }

  // -1 on every axis when unbounded.
  constexpr P size() const {
    P size;
    for (int i = 0; i < N; ++i) size[i] = isUnbounded() ? -1 : max[i] - min[i];
    return size;
  }
  constexpr P mid() const {
    P mid;
    for (int i = 0; i < N; ++i) mid[i] = (min[i] + max[i]) / 2;
    return mid;
  }
  constexpr bool contains(const P& p, double tol = 0) const {
    if (isUnbounded()) return true;
    // The test is negated so that a NaN coordinate, which fails both comparisons, counts as
    // outside.
    for (int i = 0; i < N; ++i)
      if (!(min[i] - tol <= p[i] && p[i] <= max[i] + tol)) return false;
    return true;
  }
  constexpr bool contains(const double* p, double tol = 0) const { return contains(P(p), tol); }
  constexpr bool contains(const BasicBox& other, double tol = 0) const {
    // The axes are independent, so two corners inside mean that the whole box is; an unbounded box
    // fits only in another unbounded one.
    return isUnbounded() ||
           (!other.isUnbounded() && contains(other.min, tol) && contains(other.max, tol));
  }
  constexpr bool intersects(const BasicBox& other, double tol = 0) const {
    if (isUnbounded() || other.isUnbounded()) return true;
    for (int i = 0; i < N; ++i)
      if (min[i] - tol >= other.max[i] || other.min[i] >= max[i] + tol) return false;
    return true;
  }
  friend constexpr bool operator==(const BasicBox&, const BasicBox&) = default;
};

// The using lines are needed because the set and include declared here would hide the inherited
// overloads.
class Range2d : public BasicBox<Point2, 2> {
 public:
  using BasicBox::BasicBox;
  using BasicBox::include;
  using BasicBox::set;
  static const Range2d unitSquare;  // (0, 0) to (1, 1)

  constexpr void set(double x, double y) { set(Point2(x, y)); }
  constexpr void include(double x, double y) { include(Point2(x, y)); }
  constexpr double area() const { return isUnbounded() ? -1 : size().x * size().y; }
};
// Defined after the class, since a constexpr object needs its type to be complete.
inline constexpr Range2d Range2d::unitSquare{Point2(0, 0), Point2(1, 1)};

class Range3d : public BasicBox<Point, 3> {
 public:
  using BasicBox::BasicBox;
  using BasicBox::include;
  using BasicBox::set;

  constexpr void set(double x, double y, double z) { set(Point(x, y, z)); }
  constexpr void include(double x, double y, double z) { include(Point(x, y, z)); }
};

// The box of the eight transformed corners; an unbounded one stays as it is.
inline Range3d operator*(const Range3d& range, const AffineMatrix& m) {
  // Without this exit the sorting below would put the ends 1 and 0 in order and return a bounded
  // box.
  if (range.isUnbounded()) return range;
  Range3d result;
  m.getTranslate(result.min);
  result.max = result.min;
  for (int i = 0; i < 3; ++i)
    for (int j = 0; j < 3; ++j) {
      // Row i carries input axis i to output axis j, and each product is extreme at an end of the
      // range. For x from 1 to 2 and an element of -3 the products are -3 and -6, so -6 goes to
      // the low end and -3 to the high one.
      const double a = range.min[i] * m(i, j), b = range.max[i] * m(i, j);
      result.min[j] += std::min(a, b);
      result.max[j] += std::max(a, b);
    }
  return result;
}

template <class T>
void BasicAffineMatrix<T>::preMult(Range3d& out, const Range3d& in) const {
  // The operator returns a new box, so in and out may be the same object.
  out = in * AffineMatrix(*this);
}

}  // namespace krLinear
