/*
 * Keeps positions, displacements and unit directions apart as types, so that the compiler rejects
 * mixtures such as the sum of two points. Subtracting points gives a vector, and adding a vector
 * to a point gives a point; `*` between two vectors is the dot product. Normal builds on the
 * double vector and ties its components to a validity flag: whatever it is set from goes through
 * normalize(), and the result of that becomes the flag. HPoint carries a fourth coordinate for
 * projective matrices and turns back into a point by division.
 */
#pragma once

#include <cmath>
#include <type_traits>

#include "krLinear/tolerances.h"

class ioReadContext;

// Points, vectors and normals. All are trivially copyable and start at zero. The float twins widen
// to doubles silently; narrowing has to be asked for.
namespace krLinear {

// The same type in the other precision: float for double, and double for float.
template <class T>
using Twin = std::conditional_t<std::is_same_v<T, double>, float, double>;

// True for the type that a twin converts to without loss. The converting constructors use its
// negation in `explicit`, so float to double is implicit and double to float needs a cast.
template <class T>
inline constexpr bool kWidens = std::is_same_v<T, double>;

class HPoint;
class Normal;

template <class T>
class BasicVector2 {
 public:
  T x = 0, y = 0;

  constexpr BasicVector2() = default;
  constexpr BasicVector2(T x, T y) : x(x), y(y) {}
  // Reads two consecutive values; like the other pointer constructors and setters it cannot check
  // the length.
  constexpr explicit BasicVector2(const T* v) : x(v[0]), y(v[1]) {}
  constexpr explicit(!kWidens<T>) BasicVector2(const BasicVector2<Twin<T>>& v)
      : x(T(v.x)), y(T(v.y)) {}

  static const BasicVector2 zero;

  constexpr void set(T newX, T newY) { x = newX, y = newY; }
  constexpr void set(const T* v) { set(v[0], v[1]); }
  // The index is not checked: 0 is x and everything else is y.
  constexpr T& operator[](int i) { return i ? y : x; }
  constexpr T operator[](int i) const { return i ? y : x; }

  T length() const { return std::sqrt(length2()); }
  constexpr T length2() const { return x * x + y * y; }
  constexpr void reverse() { x = -x, y = -y; }
  // A vector shorter than the tolerance stays as it is.
  bool normalize() {
    const T size = length();
    // The negated comparison also refuses a NaN length, which a plain `size < tolerance` would let
    // through. Unlike the spatial vector, this one keeps its components on failure, so the caller
    // must look at the result.
    if (!(size >= T(epsilonTol)) || !std::isfinite(size)) return false;
    x /= size, y /= size;
    return true;
  }
  // A quarter turn counterclockwise with the length kept: (1, 0) gives (0, 1).
  constexpr BasicVector2 orthogonalVector() const { return {-y, x}; }

  constexpr BasicVector2& operator+=(const BasicVector2& v) { return x += v.x, y += v.y, *this; }
  constexpr BasicVector2& operator-=(const BasicVector2& v) { return x -= v.x, y -= v.y, *this; }
  constexpr BasicVector2& operator*=(T s) { return x *= s, y *= s, *this; }
  constexpr BasicVector2& operator/=(T s) { return x /= s, y /= s, *this; }

  friend constexpr bool operator==(const BasicVector2&, const BasicVector2&) = default;
  friend constexpr BasicVector2 operator-(const BasicVector2& v) { return {-v.x, -v.y}; }
  friend constexpr BasicVector2 operator+(const BasicVector2& v, const BasicVector2& w) {
    return {v.x + w.x, v.y + w.y};
  }
  friend constexpr BasicVector2 operator-(const BasicVector2& v, const BasicVector2& w) {
    return {v.x - w.x, v.y - w.y};
  }
  friend constexpr BasicVector2 operator*(const BasicVector2& v, T s) { return {v.x * s, v.y * s}; }
  friend constexpr BasicVector2 operator*(T s, const BasicVector2& v) { return v * s; }
  friend constexpr BasicVector2 operator/(const BasicVector2& v, T s) { return {v.x / s, v.y / s}; }
  // Dot product; the overloads with a scalar scale instead, so the operand types decide what `*`
  // means.
  friend constexpr T operator*(const BasicVector2& v, const BasicVector2& w) {
    return v.x * w.x + v.y * w.y;
  }
};

template <class T>
class BasicPoint2 {
 public:
  using Vector = BasicVector2<T>;
  T x = 0, y = 0;

  constexpr BasicPoint2() = default;
  constexpr BasicPoint2(T x, T y) : x(x), y(y) {}
  constexpr explicit BasicPoint2(const T* p) : x(p[0]), y(p[1]) {}
  constexpr explicit(!kWidens<T>) BasicPoint2(const BasicPoint2<Twin<T>>& p)
      : x(T(p.x)), y(T(p.y)) {}

  static const BasicPoint2 origin;

  constexpr void set(T newX, T newY) { x = newX, y = newY; }
  constexpr void set(const T* p) { set(p[0], p[1]); }
  constexpr T& operator[](int i) { return i ? y : x; }
  constexpr T operator[](int i) const { return i ? y : x; }
  // The step from a position to its displacement from the origin has to be written out, as there
  // is no conversion between the two types.
  constexpr Vector asVector() const { return {x, y}; }

  constexpr BasicPoint2& operator+=(const Vector& v) { return x += v.x, y += v.y, *this; }
  constexpr BasicPoint2& operator-=(const Vector& v) { return x -= v.x, y -= v.y, *this; }

  friend constexpr bool operator==(const BasicPoint2&, const BasicPoint2&) = default;
  friend constexpr Vector operator-(const BasicPoint2& p, const BasicPoint2& q) {
    return {p.x - q.x, p.y - q.y};
  }
  friend constexpr BasicPoint2 operator+(const BasicPoint2& p, const Vector& v) {
    return {p.x + v.x, p.y + v.y};
  }
  friend constexpr BasicPoint2 operator-(const BasicPoint2& p, const Vector& v) {
    return {p.x - v.x, p.y - v.y};
  }
};

template <class T>
class BasicVector {
 public:
  T x = 0, y = 0, z = 0;

  constexpr BasicVector() = default;
  constexpr BasicVector(T x, T y, T z) : x(x), y(y), z(z) {}
  constexpr explicit BasicVector(const T* v) : x(v[0]), y(v[1]), z(v[2]) {}
  constexpr explicit(!kWidens<T>) BasicVector(const BasicVector<Twin<T>>& v)
      : x(T(v.x)), y(T(v.y)), z(T(v.z)) {}

  static const BasicVector zero;
  static const BasicVector xAxis, yAxis, zAxis;

  constexpr void set(T newX, T newY, T newZ) { x = newX, y = newY, z = newZ; }
  constexpr void set(const T* v) { set(v[0], v[1], v[2]); }
  // The index is not checked: anything but 0 and 1 is z.
  constexpr T& operator[](int i) { return i == 0 ? x : i == 1 ? y : z; }
  constexpr T operator[](int i) const { return i == 0 ? x : i == 1 ? y : z; }

  T length() const { return std::sqrt(length2()); }
  constexpr T length2() const { return x * x + y * y + z * z; }
  constexpr void reverse() { x = -x, y = -y, z = -z; }
  // A vector too short for a direction becomes the zero vector.
  bool normalize() {
    const T size2 = length2();
    // Tests the squared length, so its square overflowing counts as failure too: a double vector
    // of length 1e200 becomes zero. The float version has no tolerance and refuses just a squared
    // length of zero or one that is not finite.
    if (!std::isfinite(size2) || !(size2 > (kWidens<T> ? T(epsilon2Tol) : T(0)))) {
      *this = {};
      return false;
    }
    // The return value is true after the division; the comma discards the reference that `/=`
    // yields.
    return *this /= std::sqrt(size2), true;
  }
  Normal normalized() const;
  // Perpendicular to this vector, not normalised.
  constexpr BasicVector orthogonalVector() const;

  constexpr BasicVector& operator+=(const BasicVector& v) {
    return x += v.x, y += v.y, z += v.z, *this;
  }
  constexpr BasicVector& operator-=(const BasicVector& v) {
    return x -= v.x, y -= v.y, z -= v.z, *this;
  }
  constexpr BasicVector& operator*=(T s) { return x *= s, y *= s, z *= s, *this; }
  constexpr BasicVector& operator/=(T s) { return x /= s, y /= s, z /= s, *this; }

  friend constexpr bool operator==(const BasicVector&, const BasicVector&) = default;
  friend constexpr BasicVector operator-(const BasicVector& v) { return {-v.x, -v.y, -v.z}; }
  friend constexpr BasicVector operator+(const BasicVector& v, const BasicVector& w) {
    return {v.x + w.x, v.y + w.y, v.z + w.z};
  }
  friend constexpr BasicVector operator-(const BasicVector& v, const BasicVector& w) {
    return {v.x - w.x, v.y - w.y, v.z - w.z};
  }
  friend constexpr BasicVector operator*(const BasicVector& v, T s) {
    return {v.x * s, v.y * s, v.z * s};
  }
  friend constexpr BasicVector operator*(T s, const BasicVector& v) { return v * s; }
  friend constexpr BasicVector operator/(const BasicVector& v, T s) {
    return {v.x / s, v.y / s, v.z / s};
  }
  friend constexpr T operator*(const BasicVector& v, const BasicVector& w) {
    return v.x * w.x + v.y * w.y + v.z * w.z;
  }
};

template <class T>
class BasicPoint {
 public:
  using Vector = BasicVector<T>;
  T x = 0, y = 0, z = 0;

  constexpr BasicPoint() = default;
  constexpr BasicPoint(T x, T y, T z) : x(x), y(y), z(z) {}
  constexpr explicit BasicPoint(const T* p) : x(p[0]), y(p[1]), z(p[2]) {}
  // Places the plane point at z = 0. It is implicit, so a plane point can be passed where a
  // spatial one is expected.
  constexpr BasicPoint(const BasicPoint2<T>& p) : x(p.x), y(p.y) {}
  constexpr explicit BasicPoint(const HPoint& p);  // divided by w
  constexpr explicit(!kWidens<T>) BasicPoint(const BasicPoint<Twin<T>>& p)
      : x(T(p.x)), y(T(p.y)), z(T(p.z)) {}

  static const BasicPoint origin;

  constexpr void set(T newX, T newY, T newZ) { x = newX, y = newY, z = newZ; }
  constexpr void set(const T* p) { set(p[0], p[1], p[2]); }
  // Lets a double point be set from a float one without a cast.
  constexpr void set(const BasicPoint<float>& p) { set(p.x, p.y, p.z); }
  constexpr T& operator[](int i) { return i == 0 ? x : i == 1 ? y : z; }
  constexpr T operator[](int i) const { return i == 0 ? x : i == 1 ? y : z; }
  constexpr Vector asVector() const { return {x, y, z}; }

  constexpr BasicPoint& operator+=(const Vector& v) { return x += v.x, y += v.y, z += v.z, *this; }
  constexpr BasicPoint& operator-=(const Vector& v) { return x -= v.x, y -= v.y, z -= v.z, *this; }

  friend constexpr bool operator==(const BasicPoint&, const BasicPoint&) = default;
  friend constexpr Vector operator-(const BasicPoint& p, const BasicPoint& q) {
    return {p.x - q.x, p.y - q.y, p.z - q.z};
  }
  friend constexpr BasicPoint operator+(const BasicPoint& p, const Vector& v) {
    return {p.x + v.x, p.y + v.y, p.z + v.z};
  }
  friend constexpr BasicPoint operator-(const BasicPoint& p, const Vector& v) {
    return {p.x - v.x, p.y - v.y, p.z - v.z};
  }
};

using Vector2 = BasicVector2<double>;
using Vector2Flt = BasicVector2<float>;
using Point2 = BasicPoint2<double>;
using Point2Flt = BasicPoint2<float>;
using Vector = BasicVector<double>;
using VectorFlt = BasicVector<float>;
using Point = BasicPoint<double>;
using PointFlt = BasicPoint<float>;

// The constants are defined after their classes, since a class is incomplete inside its own body
// and cannot hold an initialised constant of its own type there.
template <class T>
inline constexpr BasicVector2<T> BasicVector2<T>::zero{};
template <class T>
inline constexpr BasicPoint2<T> BasicPoint2<T>::origin{};
template <class T>
inline constexpr BasicVector<T> BasicVector<T>::zero{};
template <class T>
inline constexpr BasicVector<T> BasicVector<T>::xAxis{1, 0, 0};
template <class T>
inline constexpr BasicVector<T> BasicVector<T>::yAxis{0, 1, 0};
template <class T>
inline constexpr BasicVector<T> BasicVector<T>::zAxis{0, 0, 1};
template <class T>
inline constexpr BasicPoint<T> BasicPoint<T>::origin{};

// Right-handed cross products; of two plane vectors the z coordinate.
template <class T>
constexpr BasicVector<T> crossOf(const BasicVector<T>& v, const BasicVector<T>& w) {
  return {v.y * w.z - v.z * w.y, v.z * w.x - v.x * w.z, v.x * w.y - v.y * w.x};
}
constexpr Vector cross(const Vector& v, const Vector& w) { return crossOf(v, w); }
constexpr VectorFlt cross(const VectorFlt& v, const VectorFlt& w) { return crossOf(v, w); }
// Positive when w lies counterclockwise from v, zero when they are parallel, and in size the area
// of the parallelogram they span: (1, 0) and (0, 1) give 1.
constexpr double cross(const Vector2& v, const Vector2& w) { return v.x * w.y - v.y * w.x; }
constexpr float cross(const Vector2Flt& v, const Vector2Flt& w) { return v.x * w.y - v.y * w.x; }

template <class T>
constexpr BasicVector<T> BasicVector<T>::orthogonalVector() const {
  // The cross product needs a second vector that is not parallel to this one. Shifting the
  // coordinates to (z, x, y) fails just when all three are equal, so for coordinates of one sign z
  // is negated: (1, 1, 1) takes (-1, 1, 1) and gives (0, 2, -2). A zero vector still gives zero.
  const BasicVector other = x * y > 0 && z * y > 0 ? BasicVector{-z, x, y} : BasicVector{z, x, y};
  return crossOf(other, *this);
}

// A direction: of unit length and valid, or all zeros and not valid. Every way to give it
// components normalises them; x, y and z are for reading. In arithmetic it is a vector. A function
// that writes to a `Vector&` or steps through a `Vector*` must delete its overload for normals.
class Normal : public Vector {
 public:
  static const Normal xAxis, yAxis, zAxis;

  constexpr Normal() = default;
  Normal(double x, double y, double z) { set(x, y, z); }
  explicit Normal(const double* v) { set(v); }
  explicit Normal(const Vector& v) { set(v); }

  // Normalises its argument, whereas assignment from another Normal is the implicit copy, which
  // takes the components and the flag as they are.
  Normal& operator=(const Vector& v) { return set(v), *this; }
  void set(double x, double y, double z) { set(Vector(x, y, z)); }
  void set(const double* v) { set(Vector(v)); }
  void set(const Vector& v) {
    Vector::operator=(v);
    // normalize() zeroes the components when it fails, so an invalid normal is all zeros and the
    // flag and the components agree.
    m_valid = Vector::normalize();
  }
  constexpr bool isValid() const { return m_valid; }
  // Hides the writable operator of the base class, so that an index cannot be used to change one
  // component and spoil the unit length.
  constexpr double operator[](int i) const { return Vector::operator[](i); }

  // Each of these would change the length. Without the deletion the inherited operators would do
  // so and leave m_valid as it was.
  void operator+=(const Vector&) = delete;
  void operator-=(const Vector&) = delete;
  void operator*=(double) = delete;
  void operator/=(double) = delete;

  friend constexpr bool operator==(const Normal&, const Normal&) = default;
  // Flipping the signs keeps the length, so there is no second normalisation, no rounding, and the
  // flag is carried over.
  friend constexpr Normal operator-(Normal n) { return n.reverse(), n; }

 private:
  friend void readNormal(ioReadContext& context, Normal& normal);  // keeps every bit

  struct Unit {};  // for the constants, whose length needs no test
  // Skips set(), which is not constexpr because it takes a square root; this is what allows the
  // axes below to be compile-time constants.
  constexpr Normal(Unit, double x, double y, double z) : Vector(x, y, z), m_valid(true) {}

  bool m_valid = false;
};

inline constexpr Normal Normal::xAxis{Unit{}, 1, 0, 0};
inline constexpr Normal Normal::yAxis{Unit{}, 0, 1, 0};
inline constexpr Normal Normal::zAxis{Unit{}, 0, 0, 1};

// Goes through the double vector, so a float vector is judged by the double tolerance here. A
// vector that is too short gives an invalid normal.
template <class T>
Normal BasicVector<T>::normalized() const {
  return Normal(Vector(*this));
}

// Homogeneous point.
class HPoint {
 public:
  // By default w is 0 as well, so a default HPoint is not the origin; one made from a Point has w
  // = 1.
  double x = 0, y = 0, z = 0, w = 0;

  constexpr HPoint() = default;
  constexpr HPoint(double x, double y, double z, double w) : x(x), y(y), z(z), w(w) {}
  constexpr HPoint(const Point& p) : x(p.x), y(p.y), z(p.z), w(1) {}

  // Inside the view volume; its far plane counts only when asked for.
  constexpr bool insideView(bool far) const {
    // Compares with w instead of dividing by it, so w = 0 does no harm and a negative w fails the
    // x test. The point (1, 0, 3, 2) is inside while `far` is false, and outside when it is true,
    // as 3 > 2.
    return -w <= x && x <= w && -w <= y && y <= w && -w <= z && (!far || z <= w);
  }
  friend constexpr bool operator==(const HPoint&, const HPoint&) = default;
};

// Requires a w other than 0: (2, 4, 6, 2) becomes (1, 2, 3). The division is done in double before
// any narrowing to T.
template <class T>
constexpr BasicPoint<T>::BasicPoint(const HPoint& p)
    : x(T(p.x / p.w)), y(T(p.y / p.w)), z(T(p.z / p.w)) {}

}  // namespace krLinear
