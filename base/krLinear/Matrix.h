/*
 * Transforms points and vectors with affine matrices in space and in the plane, with projective
 * 4x4 matrices, and with rotations given as a quaternion. The affine class is built on two private
 * steps: apply(), which sends a vector through the axis rows and adds the translation for points,
 * and setRow(), which writes a row. Products, translations and rotations about free axes all come
 * down to these. Chained calls such as rotateX() and translate() put their step in front of what
 * the matrix holds, so the call written last is the first to reach a point.
 */
#pragma once

#include <algorithm>
#include <cmath>
#include <concepts>

#include "krLinear/Point.h"

// Points are row vectors: p' = p * M. In a product the left factor acts first.
namespace krLinear {

// Names are enough here, since the members below take these by reference. Line.h defines the
// bodies that use Line and Plane.
class Line;
class Plane;
class Range3d;

// Three axis rows, then the translation row. "Before" means: applied to a point before what the
// matrix already does.
template <class T>
class BasicAffineMatrix {
 public:
  using Point = BasicPoint<T>;
  using Vector = BasicVector<T>;

  constexpr BasicAffineMatrix() : BasicAffineMatrix(T(1)) {}
  constexpr explicit BasicAffineMatrix(T s) : m_m{s, 0, 0, 0, s, 0, 0, 0, s, 0, 0, 0} {}
  // Without this overload a literal 0 would be ambiguous, since it converts equally well to T and
  // to a null `const T*`.
  constexpr explicit BasicAffineMatrix(std::integral auto s) : BasicAffineMatrix(T(s)) {}
  constexpr explicit BasicAffineMatrix(const T* m) { set(m); }
  constexpr explicit(!kWidens<T>) BasicAffineMatrix(const BasicAffineMatrix<Twin<T>>& m) {
    for (int i = 0; i < 12; ++i) m_m[i] = T(m.data()[i]);
  }
  static const BasicAffineMatrix Identity;

  // Assigning may narrow; constructing has to ask for it.
  template <std::same_as<Twin<T>> U>
  constexpr BasicAffineMatrix& operator=(const BasicAffineMatrix<U>& m) {
    // U is deduced, so `*this = {}` cannot choose this overload; a plain one for the twin type
    // would make that assignment ambiguous.
    return *this = BasicAffineMatrix(m);
  }

  constexpr void identity() { *this = {}; }
  constexpr void zero() { *this = BasicAffineMatrix(T(0)); }
  constexpr void set(const T* m) { std::copy_n(m, 12, m_m); }
  constexpr T* data() { return m_m; }
  constexpr const T* data() const { return m_m; }
  constexpr T& operator()(int row, int column) { return m_m[3 * row + column]; }
  constexpr T operator()(int row, int column) const { return m_m[3 * row + column]; }

  // Each works before the matrix and returns it.
  BasicAffineMatrix& translate(const Vector& v) { return setRow(3, Vector(row(3) + apply(v))); }
  BasicAffineMatrix& translate(const Point& p) { return translate(p.asVector()); }
  BasicAffineMatrix& translate(T x, T y, T z) { return translate(Vector(x, y, z)); }
  BasicAffineMatrix& scale(T s) { return scale(s, s, s); }
  BasicAffineMatrix& scale(T sx, T sy, T sz) {
    // The translation row stays untouched, because the scaling happens before it: a matrix that
    // moves the origin to (5, 0, 0) still does so afterwards.
    return setRow(0, row(0) * sx), setRow(1, row(1) * sy), setRow(2, row(2) * sz);
  }
  BasicAffineMatrix& rotateX(T radians) { return turnRows(1, 2, radians); }
  // The order is 2, 0 and not 0, 2: by the right-hand rule a positive turn about y takes z towards
  // x. Swapping the rows would reverse the turn.
  BasicAffineMatrix& rotateY(T radians) { return turnRows(2, 0, radians); }
  BasicAffineMatrix& rotateZ(T radians) { return turnRows(0, 1, radians); }
  // Right-hand rule; an invalid axis changes nothing.
  BasicAffineMatrix& rotate(double angle, const Normal& axis) {
    return preMult(rotation(axis, std::cos(angle), std::sin(angle)));
  }
  BasicAffineMatrix& rotate(double angle, const Line& axis);
  // Turns one direction onto the other, the short way.
  BasicAffineMatrix& rotate(const Normal& from, const Normal& to);
  BasicAffineMatrix& mirror(const Plane& plane);

  BasicAffineMatrix& preMult(const BasicAffineMatrix& m) { return *this = m * *this; }
  // Unlike preMult(), this puts m behind the matrix, so m acts last.
  BasicAffineMatrix& operator*=(const BasicAffineMatrix& m) { return *this = *this * m; }

  // out = in * this; `out` may be the argument.
  void preMult(BasicAffineMatrix& out, const BasicAffineMatrix& in) const { out = in * *this; }
  void preMult(Point& out, const Point& in) const { out = apply(in); }
  void preMult(Vector& out, const Vector& in) const { out = apply(in); }
  // A Normal would otherwise bind to the `Vector&` overload as its base class, and could take on
  // another length while still calling itself valid.
  void preMult(Normal& out, const Vector& in) const = delete;  // see normalMatrix()
  void preMult(Plane& out, const Plane& in) const;
  void preMult(Range3d& out, const Range3d& in) const;

  void setFrame(const Point& origin, const Vector& x, const Vector& y, const Vector& z) {
    setRow(0, x), setRow(1, y), setRow(2, z), setRow(3, origin.asVector());
  }
  void getFrame(Point& origin, Vector& x, Vector& y, Vector& z) const {
    x = row(0), y = row(1), z = row(2), getTranslate(origin);
  }
  void getTranslate(Point& p) const { p.set(m_m + 9); }
  void getTranslate(Vector& v) const { v.set(m_m + 9); }
  void getTranslate(Normal&) const = delete;
  // With three Vector axes the plain overload wins over this template; with a Normal among them
  // this one fits better, and the call is refused.
  void getFrame(Point&, auto& x, auto& y, auto& z) const = delete;  // the axes may have any length

  // The signed volume spanned by the axis rows; it is negative when the matrix mirrors.
  T det3x3() const { return crossOf(row(0), row(1)) * row(2); }
  // Compares the determinant with the axes' lengths, so that small models stay invertible.
  bool isInvertible() const {
    const T det = det3x3();
    const T size = row(0).length() * row(1).length() * row(2).length();
    // The ratio of the two is at most 1 in size and does not depend on scale: a uniform scale of
    // 0.001 gives 1e-9 for both. A zero axis makes both sides 0, and the strict comparison then
    // reports a singular matrix.
    return std::isfinite(det) && std::abs(det) > T(kWidens<T> ? 1e-15 : 1e-7) * size;
  }
  // A singular matrix stays as it is.
  bool invert() {
    if (!isInvertible()) return false;
    // Copies, because the rows are overwritten below while these values are still needed.
    const Vector x = row(0), y = row(1), z = row(2), t = row(3);
    const T det = det3x3();
    // These are the columns of the inverse: a gives 1 with x and 0 with y and z, and likewise for
    // b and c.
    const Vector a = crossOf(y, z) / det, b = crossOf(z, x) / det, c = crossOf(x, y) / det;
    setRow(0, {a.x, b.x, c.x}), setRow(1, {a.y, b.y, c.y}), setRow(2, {a.z, b.z, c.z});
    // The old translation is sent through the inverse and negated. With scale 2 and translation
    // (6, 0, 0) this gives (-3, 0, 0): 1 goes to 8, and back to 4 - 3 = 1.
    return setRow(3, {-(t * a), -(t * b), -(t * c)}), true;
  }
  BasicAffineMatrix inverse() const {
    BasicAffineMatrix m = *this;
    // The outcome of invert() is dropped, so a singular matrix comes back unchanged;
    // isInvertible() tells the cases apart.
    return m.invert(), m;
  }
  // For normals, also of a mirrored frame: inverse transposed, without translation.
  BasicAffineMatrix normalMatrix(bool& ok) const {
    BasicAffineMatrix inverse = *this, m;
    ok = inverse.invert();
    // The sign keeps a normal in step with the cross product of transformed edges. Under scale(-1,
    // 1, 1) the x and y axes become (-1, 0, 0) and (0, 1, 0), whose cross product is -z, and the
    // normal z also goes to -z.
    const T sign = ok && det3x3() < 0 ? -1 : 1;
    for (int i = 0; i < 3; ++i)
      for (int j = 0; j < 3; ++j) m(i, j) = sign * inverse(j, i);
    return m;
  }

  friend constexpr bool operator==(const BasicAffineMatrix& a, const BasicAffineMatrix& b) {
    return std::equal(a.m_m, a.m_m + 12, b.m_m);
  }
  friend BasicAffineMatrix operator*(const BasicAffineMatrix& a, const BasicAffineMatrix& b) {
    BasicAffineMatrix m;
    // Axis rows are directions and go through b without its translation; the translation row is a
    // position and gets b's added. The result is a separate matrix, so either factor may be the
    // one assigned to.
    for (int i = 0; i < 3; ++i) m.setRow(i, b.apply(a.row(i)));
    return m.setRow(3, b.apply(a.row(3)) + b.row(3));
  }
  friend Point operator*(const Point& p, const BasicAffineMatrix& m) { return m.apply(p); }
  friend Vector operator*(const Vector& v, const BasicAffineMatrix& m) { return m.apply(v); }

 private:
  Vector row(int i) const { return Vector(m_m + 3 * i); }
  BasicAffineMatrix& setRow(int i, const Vector& v) {
    m_m[3 * i] = v.x, m_m[3 * i + 1] = v.y, m_m[3 * i + 2] = v.z;
    return *this;
  }
  Vector apply(const Vector& v) const {
    return {v.x * m_m[0] + v.y * m_m[3] + v.z * m_m[6], v.x * m_m[1] + v.y * m_m[4] + v.z * m_m[7],
            v.x * m_m[2] + v.y * m_m[5] + v.z * m_m[8]};
  }
  Point apply(const Point& p) const {
    return {p.x * m_m[0] + p.y * m_m[3] + p.z * m_m[6] + m_m[9],
            p.x * m_m[1] + p.y * m_m[4] + p.z * m_m[7] + m_m[10],
            p.x * m_m[2] + p.y * m_m[5] + p.z * m_m[8] + m_m[11]};
  }
  BasicAffineMatrix& turnRows(int i, int j, T radians) {
    const T c = std::cos(radians), s = std::sin(radians);
    // Both rows are read before either is written, since each new row mixes the two. A quarter
    // turn of the identity with rows 0 and 1 gives (0, 1, 0) and (-1, 0, 0).
    const Vector a = row(i), b = row(j);
    return setRow(i, a * c + b * s), setRow(j, b * c - a * s);
  }
  // Takes the cosine and sine instead of the angle, so that rotate(from, to) can pass them
  // straight from a dot and a cross product. An invalid axis gives the identity.
  static BasicAffineMatrix rotation(const Normal& axis, double c, double s) {
    BasicAffineMatrix m;
    if (!axis.isValid()) return m;
    for (int i = 0; i < 3; ++i) {
      krLinear::Vector e;
      e[i] = 1;
      // Row i is the image of unit vector e: its part across the axis turns, its part along the
      // axis, axis[i], is kept. For a half turn about z, c is -1 and s is 0, so x goes to -x and z
      // to -z + 2z = z.
      m.setRow(i, Vector(e * c + cross(axis, e) * s + axis * (axis[i] * (1 - c))));
    }
    return m;
  }

  T m_m[12];
};

using AffineMatrix = BasicAffineMatrix<double>;
using AffineMatrixFlt = BasicAffineMatrix<float>;

template <class T>
inline constexpr BasicAffineMatrix<T> BasicAffineMatrix<T>::Identity{};

template <class T>
BasicAffineMatrix<T>& BasicAffineMatrix<T>::rotate(const Normal& from, const Normal& to) {
  if (!from.isValid() || !to.isValid()) return *this;
  // For unit vectors the length of the cross product is the sine of the angle between them and the
  // dot product its cosine, so no angle is computed.
  const krLinear::Vector normal = cross(from, to);
  const Normal axis(normal);
  if (axis.isValid()) return preMult(rotation(axis, from * to, normal.length()));
  // No valid axis means that the directions are parallel within tolerance. Equal ones need no
  // turn; opposite ones need a half turn, for which any perpendicular axis will do.
  if (from * to > 0) return *this;
  return preMult(rotation(Normal(from.orthogonalVector()), -1, 0));
}

// Two axis rows, then the translation row.
class AffineMatrix2 {
 public:
  constexpr AffineMatrix2() = default;

  void setFrame(const Point2& origin, const Vector2& x, const Vector2& y) {
    m_x = x, m_y = y, m_origin = origin;
  }
  // A singular matrix stays as it is.
  bool invert() {
    // In the plane the determinant is the cross product of the two axis rows; the test below is
    // relative to their lengths, as in the spatial matrix.
    const double det = cross(m_x, m_y);
    if (!std::isfinite(det) || !(std::abs(det) > 1e-15 * m_x.length() * m_y.length())) return false;
    const Vector2 x(m_y.y / det, -m_x.y / det), y(-m_y.x / det, m_x.x / det);
    // Minus the old origin sent through the new axes, so that the old origin maps to zero.
    m_origin = Point2::origin - (x * m_origin.x + y * m_origin.y);
    return m_x = x, m_y = y, true;
  }
  AffineMatrix2 inverse() const {
    AffineMatrix2 m = *this;
    return m.invert(), m;
  }
  friend constexpr bool operator==(const AffineMatrix2&, const AffineMatrix2&) = default;
  friend Vector2 operator*(const Vector2& v, const AffineMatrix2& m) {
    // A direction ignores m_origin; the point version below adds it.
    return v.x * m.m_x + v.y * m.m_y;
  }
  friend Point2 operator*(const Point2& p, const AffineMatrix2& m) {
    return m.m_origin + p.asVector() * m;
  }

 private:
  Vector2 m_x{1, 0}, m_y{0, 1};
  Point2 m_origin;
};

// Four rows of four; the translation is the last row, the projective part the last column.
template <class T>
class BasicProjMatrix {
 public:
  constexpr BasicProjMatrix() : BasicProjMatrix(T(1)) {}
  constexpr explicit BasicProjMatrix(T s) : m_m{s, 0, 0, 0, 0, s, 0, 0, 0, 0, s, 0, 0, 0, 0, s} {}
  constexpr explicit BasicProjMatrix(const T* m) { set(m); }
  // The last column becomes 0, 0, 0, 1, so w passes through unchanged. The conversion is implicit,
  // which lets an affine matrix stand where a projective one is expected.
  constexpr BasicProjMatrix(const BasicAffineMatrix<T>& m) {
    for (int i = 0; i < 4; ++i) {
      for (int j = 0; j < 3; ++j) (*this)(i, j) = m(i, j);
      (*this)(i, 3) = i == 3;
    }
  }
  constexpr explicit(!kWidens<T>) BasicProjMatrix(const BasicProjMatrix<Twin<T>>& m) {
    for (int i = 0; i < 16; ++i) m_m[i] = T(m.data()[i]);
  }
  static const BasicProjMatrix Identity;

  constexpr void identity() { *this = {}; }
  constexpr void set(const T* m) { std::copy_n(m, 16, m_m); }
  constexpr T* data() { return m_m; }
  constexpr const T* data() const { return m_m; }
  constexpr T& operator()(int row, int column) { return m_m[4 * row + column]; }
  constexpr T operator()(int row, int column) const { return m_m[4 * row + column]; }

  // A singular matrix is returned as it is.
  BasicProjMatrix inverse() const {
    const T* m = m_m;
    // The a values are the 2x2 determinants of the upper two rows, the b values those of the lower
    // two. The determinant and all sixteen cofactors are put together from these twelve.
    const T a0 = m[0] * m[5] - m[1] * m[4], a1 = m[0] * m[6] - m[2] * m[4];
    const T a2 = m[0] * m[7] - m[3] * m[4], a3 = m[1] * m[6] - m[2] * m[5];
    const T a4 = m[1] * m[7] - m[3] * m[5], a5 = m[2] * m[7] - m[3] * m[6];
    const T b0 = m[8] * m[13] - m[9] * m[12], b1 = m[8] * m[14] - m[10] * m[12];
    const T b2 = m[8] * m[15] - m[11] * m[12], b3 = m[9] * m[14] - m[10] * m[13];
    const T b4 = m[9] * m[15] - m[11] * m[13], b5 = m[10] * m[15] - m[11] * m[14];
    const T det = a0 * b5 - a1 * b4 + a2 * b3 + a3 * b2 - a4 * b1 + a5 * b0;
    // Also catches a NaN determinant and one so small that its reciprocal overflows. There is no
    // relative tolerance as in the affine matrix.
    if (det == 0 || !std::isfinite(1 / det)) return *this;
    const T adjoint[16] = {
        m[5] * b5 - m[6] * b4 + m[7] * b3,     -m[1] * b5 + m[2] * b4 - m[3] * b3,
        m[13] * a5 - m[14] * a4 + m[15] * a3,  -m[9] * a5 + m[10] * a4 - m[11] * a3,
        -m[4] * b5 + m[6] * b2 - m[7] * b1,    m[0] * b5 - m[2] * b2 + m[3] * b1,
        -m[12] * a5 + m[14] * a2 - m[15] * a1, m[8] * a5 - m[10] * a2 + m[11] * a1,
        m[4] * b4 - m[5] * b2 + m[7] * b0,     -m[0] * b4 + m[1] * b2 - m[3] * b0,
        m[12] * a4 - m[13] * a2 + m[15] * a0,  -m[8] * a4 + m[9] * a2 - m[11] * a0,
        -m[4] * b3 + m[5] * b1 - m[6] * b0,    m[0] * b3 - m[1] * b1 + m[2] * b0,
        -m[12] * a3 + m[13] * a1 - m[14] * a0, m[8] * a3 - m[9] * a1 + m[10] * a0};
    BasicProjMatrix result;
    for (int i = 0; i < 16; ++i) result.m_m[i] = adjoint[i] / det;
    return result;
  }

  void preMult(HPoint& out, const HPoint& p) const {
    const T* m = m_m;
    // The braces build a whole new point before the assignment, so `out` may be the same object as
    // p.
    out = {p.x * m[0] + p.y * m[4] + p.z * m[8] + p.w * m[12],
           p.x * m[1] + p.y * m[5] + p.z * m[9] + p.w * m[13],
           p.x * m[2] + p.y * m[6] + p.z * m[10] + p.w * m[14],
           p.x * m[3] + p.y * m[7] + p.z * m[11] + p.w * m[15]};
  }
  void preMult(HPoint& out, const Point& p) const { preMult(out, HPoint(p)); }

  friend constexpr bool operator==(const BasicProjMatrix& a, const BasicProjMatrix& b) {
    return std::equal(a.m_m, a.m_m + 16, b.m_m);
  }
  friend BasicProjMatrix operator*(const BasicProjMatrix& a, const BasicProjMatrix& b) {
    // Must start at zero, as the loops add to it. It is T(0) because a bare 0 would fit the
    // pointer constructor as well.
    BasicProjMatrix m(T(0));
    for (int i = 0; i < 4; ++i)
      for (int k = 0; k < 4; ++k)
        for (int j = 0; j < 4; ++j) m(i, j) += a(i, k) * b(k, j);
    return m;
  }
  friend HPoint operator*(const HPoint& p, const BasicProjMatrix& m) {
    HPoint q;
    return m.preMult(q, p), q;
  }

 private:
  T m_m[16];
};

using ProjMatrix = BasicProjMatrix<double>;
using ProjMatrixFlt = BasicProjMatrix<float>;

template <class T>
inline constexpr BasicProjMatrix<T> BasicProjMatrix<T>::Identity{};

// The rotation by an angle about an axis, right-hand rule.
class Quaternion {
 public:
  // Holds half the angle, because the formula in getMatrix() brings it in twice. An invalid axis
  // makes m_v zero, which gives the identity.
  Quaternion(double angle, const Normal& axis)
      : m_w(std::cos(angle / 2)), m_v(axis * std::sin(angle / 2)) {}
  void getMatrix(AffineMatrix& m) const {
    // Equal to turning e by the full angle without building a quaternion product. For 90 degrees
    // about z, x gets x + 2 * (-x / 2 + y / 2) = y.
    const auto image = [&](const Vector& e) { return e + 2 * cross(m_v, cross(m_v, e) + m_w * e); };
    // The images of the unit vectors are the axis rows. The whole of m is replaced, and its
    // translation becomes zero.
    m.setFrame({}, image({1, 0, 0}), image({0, 1, 0}), image({0, 0, 1}));
  }

 private:
  double m_w;
  Vector m_v;
};

}  // namespace krLinear
