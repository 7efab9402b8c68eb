/*
 * Describes lines and planes in two forms: ParamLine and ParamPlane keep the lengths of their
 * vectors as the scale of their parameters, while Line and Plane reduce them to unit directions,
 * so that parameters and distances are true lengths. It also defines the matrix members that look
 * inside a Line or Plane. Matrix.h can just declare those, because this header includes it, so
 * code that calls them needs this header.
 */
#pragma once

#include <algorithm>

#include "krLinear/Matrix.h"
#include "krLinear/Point.h"

namespace krLinear {

// An origin and a vector of any length: parameter 0 at the origin, 1 at its end.
class ParamLine {
 public:
  Point origin;
  Vector vector;

  ParamLine() = default;
  ParamLine(const Point& origin, const Vector& vector) : origin(origin), vector(vector) {}
  ParamLine(const Point& from, const Point& to) : origin(from), vector(to - from) {}

  Point eval(double t) const { return origin + vector * t; }
  // The point nearest p whose parameter lies in [low, high].
  Point projectBounded(const Point& p, double low, double high) const;
};

class Line {
 public:
  Point origin;
  Normal direction;

  Line() = default;
  Line(const Point& origin, const Vector& direction) : origin(origin), direction(direction) {}
  Line(const Point& origin, const Normal& direction) : origin(origin), direction(direction) {}
  Line(const Point& from, const Point& to) : origin(from), direction(to - from) {}
  // Drops the vector's length, so parameters do not carry over: with vector (0, 0, 4), parameter
  // 0.5 of the ParamLine is parameter 2 here.
  Line(const ParamLine& line) : origin(line.origin), direction(line.vector) {}

  Point eval(double t) const { return origin + direction * t; }
};

class Plane {
 public:
  Point point;
  Normal normal;

  Plane() = default;
  Plane(const Point& point, const Normal& normal) : point(point), normal(normal) {}
  Plane(const Point& p0, const Point& p1, const Point& p2) : Plane(p0, p1 - p0, p2 - p0) {}
  // Parallel or zero vectors have no usable cross product and leave the plane invalid.
  Plane(const Point& point, const Vector& u, const Vector& v) : point(point), normal(cross(u, v)) {}

  bool isValid() const { return normal.isValid(); }
  double eval(const Point& p) const { return (p - point) * normal; }  // signed distance
  double calculateD() const { return -(normal * point.asVector()); }  // normal * p + d = 0
};

// A plane with two perpendicular axes u and v of any length.
class ParamPlane {
 public:
  Point origin;
  Normal normal;
  Vector u, v;

  ParamPlane() = default;
  // v is made perpendicular to u within the plane and, with `sameLength`, as long as u.
  ParamPlane(const Point& origin, const Normal& normal, const Vector& u, const Vector& v,
             bool sameLength)
      : origin(origin), normal(normal), u(u) {
    // A unit direction in the plane, a quarter turn from u. With normal z, u (2, 0, 0) and v (3,
    // 4, 0) it is (0, 1, 0), and v becomes (0, 4, 0), or (0, 2, 0) with `sameLength`.
    const Normal across(cross(normal, u));
    this->v = across * (sameLength ? u.length() : v * across);
  }
  ParamPlane(const Point& origin, const Vector& u, const Vector& v, bool sameLength)
      : ParamPlane(origin, Normal(cross(u, v)), u, v, sameLength) {}

  Point eval(double s, double t) const { return origin + u * s + v * t; }
  Point eval(const Point2& uv) const { return eval(uv.x, uv.y); }
};

template <class T>
BasicAffineMatrix<T>& BasicAffineMatrix<T>::rotate(double angle, const Line& axis) {
  const krLinear::Vector toAxis = axis.origin.asVector();
  // The last call acts first on a point: it brings the axis to the zero point, the turn happens
  // there, and the first call moves everything back.
  return translate(Vector(toAxis)).rotate(angle, axis.direction).translate(Vector(-toAxis));
}

template <class T>
BasicAffineMatrix<T>& BasicAffineMatrix<T>::mirror(const Plane& plane) {
  BasicAffineMatrix reflection;
  for (int i = 0; i < 3; ++i)
    for (int j = 0; j < 3; ++j) reflection(i, j) -= T(2 * plane.normal[i] * plane.normal[j]);
  // For the plane z = 5, d is -5 and this row is (0, 0, 10), so a point at z = 1 goes to -1 + 10 =
  // 9.
  reflection.setRow(3, Vector(plane.normal * (-2 * plane.calculateD())));
  return preMult(reflection);
}

template <class T>
void BasicAffineMatrix<T>::preMult(Plane& out, const Plane& in) const {
  bool ok;
  // Works in double for a float matrix too. The normal needs its own matrix, as a non-uniform
  // scale would tilt it off the plane.
  const AffineMatrix m(*this), normals = m.normalMatrix(ok);
  out = Plane(in.point * m, Normal(in.normal * normals));
}
inline Plane operator*(const Plane& plane, const AffineMatrix& m) {
  Plane result;
  return m.preMult(result, plane), result;
}

}  // namespace krLinear
