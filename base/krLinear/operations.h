#pragma once

#include <algorithm>
#include <cmath>
#include <numbers>

#include "krLinear/Line.h"
#include "krLinear/Matrix.h"
#include "krLinear/Point.h"
#include "krLinear/Range.h"
#include "krLinear/solve.h"

namespace krLinear {

// Distances.

inline double distance2(const Point& p, const Point& q) { return (p - q).length2(); }
inline double distance(const Point& p, const Point& q) { return (p - q).length(); }
inline float distance2(const PointFlt& p, const PointFlt& q) { return (p - q).length2(); }
inline float distance(const PointFlt& p, const PointFlt& q) { return (p - q).length(); }
inline double distance2(const Point2& p, const Point2& q) { return (p - q).length2(); }
inline double distance(const Point2& p, const Point2& q) { return (p - q).length(); }
inline float distance2(const Point2Flt& p, const Point2Flt& q) { return (p - q).length2(); }
inline float distance(const Point2Flt& p, const Point2Flt& q) { return (p - q).length(); }

inline double distance2(const Point& p, const Line& line) {
  return cross(p - line.origin, line.direction).length2();
}
inline double distance2(const Point& p, const Plane& plane) {
  return plane.eval(p) * plane.eval(p);
}
// 0 inside, as everywhere in an unbounded range.
inline double distance2(const Point& p, const Range3d& range) {
  if (range.isUnbounded()) return 0;
  Vector gap;
  for (int i = 0; i < 3; ++i) gap[i] = max(range.min[i] - p[i], p[i] - range.max[i], 0.0);
  return gap.length2();
}
template <class Shape>
double distance(const Point& p, const Shape& shape) {
  return std::sqrt(distance2(p, shape));
}
// The gap between two ranges.
inline double distance(const Range1d& a, const Range1d& b) {
  if (a.isUnbounded() || b.isUnbounded()) return 0;
  return max(a.min - b.max, b.min - a.max, 0.0);
}

// Comparisons. Every component differs by strictly less than the tolerance, so that 0 never holds.

template <class T>
bool equivalentOf(const BasicVector<T>& d, double tol) {
  return std::abs(d.x) < tol && std::abs(d.y) < tol && std::abs(d.z) < tol;
}
template <class T>
bool equivalentOf(const BasicVector2<T>& d, double tol) {
  return std::abs(d.x) < tol && std::abs(d.y) < tol;
}
inline bool equivalent(const Point& p, const Point& q, double tol) {
  return equivalentOf(p - q, tol);
}
inline bool equivalent(const PointFlt& p, const PointFlt& q, double tol) {
  return equivalentOf(p - q, tol);
}
inline bool equivalent(const Point2& p, const Point2& q, double tol) {
  return equivalentOf(p - q, tol);
}
inline bool equivalent(const Vector& v, const Vector& w, double tol) {
  return equivalentOf(v - w, tol);
}
inline bool equivalent(const VectorFlt& v, const VectorFlt& w, double tol) {
  return equivalentOf(v - w, tol);
}
inline bool equivalent(const Vector2& v, const Vector2& w, double tol) {
  return equivalentOf(v - w, tol);
}
template <class T>
bool equivalent(const BasicAffineMatrix<T>& a, const BasicAffineMatrix<T>& b, double tol) {
  return std::equal(a.data(), a.data() + 12, b.data(),
                    [&](T x, T y) { return std::abs(x - y) < tol; });
}
template <class T>
bool equivalent(const BasicProjMatrix<T>& a, const BasicProjMatrix<T>& b, double tol) {
  return std::equal(a.data(), a.data() + 16, b.data(),
                    [&](T x, T y) { return std::abs(x - y) < tol; });
}

// False when a normal is not valid. The tolerances are cosines.
inline bool isParallel(const Normal& a, const Normal& b, double tol = parallelTol) {
  return a.isValid() && b.isValid() && std::abs(a * b) >= tol;
}
inline bool isPerpendicular(const Normal& a, const Normal& b, double tol = perpendicularTol) {
  return a.isValid() && b.isValid() && std::abs(a * b) <= tol;
}
inline bool isAbove(const Point& p, const Plane& plane, double tol) {
  return plane.eval(p) >= -tol;
}
// The point off the longest side lies within the tolerance of it.
bool areCollinear(const Point& a, const Point& b, const Point& c, double tol);

// Combinations.

template <class P>
concept LinearType = requires(P p) {
  p.x;
  p.y;
  p - p;
};

template <LinearType P>
constexpr P interpolate(const P& a, const P& b, double t) {
  return a + (b - a) * t;
}
// The midpoint, to the last bit the same in either order.
template <LinearType P>
constexpr P combine(const P& p, const P& q) {
  return P() + ((p - P()) + (q - P())) * 0.5;
}
template <LinearType P>
constexpr P combine(double a, const P& p, double b, const P& q) {
  P result;
  result += (p - P()) * a;
  result += (q - P()) * b;
  return result;
}
constexpr Vector combine(double a, const Normal& n, double b, const Normal& m) {
  return n * a + m * b;
}
template <LinearType P, class Weight>
constexpr P combine(int n, const Weight* weights, const P* p) {
  P sum;
  for (int i = 0; i < n; ++i) sum += (p[i] - P()) * weights[i];
  return sum;
}
template <class Weight>
constexpr Vector combine(int n, const Weight* weights, const Normal* normals) {
  Vector sum;
  for (int i = 0; i < n; ++i) sum += normals[i] * weights[i];
  return sum;
}
// The mean of vectors or normals; zero for none.
template <std::derived_from<Vector> V>
Vector combine(int n, const V* v) {
  Vector sum;
  for (int i = 0; i < n; ++i) sum += v[i];
  return n > 0 ? sum / n : sum;
}

// Angles, in radians.

inline double angle(const Normal& n, const Normal& m) {
  return std::acos(std::clamp(n * m, -1.0, 1.0));
}
// v turned about the axis, right-hand rule; v itself for an invalid axis.
inline Vector rotate(const Vector& v, const Normal& axis, double angle) {
  if (!axis.isValid()) return v;
  const Vector along = axis * (v * axis), across = v - along;
  return along + across * std::cos(angle) + cross(axis, across) * std::sin(angle);
}
// The angle of n in the frame of x and y, from 0 to 2 pi when `positive`; 0 for an invalid n.
inline double unitCircleRotation(const Normal& n, const Vector& x, const Vector& y, bool positive) {
  if (!n.isValid()) return 0;
  const double angle = std::atan2(n * y, n * x);
  return positive && angle < 0 ? angle + 2 * std::numbers::pi : angle;
}

// Projections: the parameter, and the foot.

inline double projectParam(const Vector& v, const Vector& d) {
  const double size2 = d.length2();
  return size2 < epsilon2Tol ? 0 : v * d / size2;
}
inline double projectParam(const Point& p, const ParamLine& line) {
  return projectParam(p - line.origin, line.vector);
}
inline double projectParam(const Point& p, const Line& line) {
  return (p - line.origin) * line.direction;
}
inline Point2 projectParam(const Point& p, const ParamPlane& plane) {
  const Vector d = p - plane.origin;
  return {projectParam(d, plane.u), projectParam(d, plane.v)};
}
inline Point project(const Point& p, const Line& line) { return line.eval(projectParam(p, line)); }
inline Point project(const Point& p, const ParamLine& line, double& t) {
  return line.eval(t = projectParam(p, line));
}
inline Point project(const Point& p, const ParamPlane& plane, Point2& uv) {
  return plane.eval(uv = projectParam(p, plane));
}
inline Point project(const Point& p, const Plane& plane) {
  return p - plane.normal * plane.eval(p);
}
inline Vector project(const Vector& v, const Normal& n) { return n * (v * n); }
inline Vector project(const Vector& v, const Plane& plane) { return v - project(v, plane.normal); }

inline Point ParamLine::projectBounded(const Point& p, double low, double high) const {
  return eval(std::clamp(projectParam(p, *this), low, high));
}

// Intersections.

// Not ok, and the line's origin, when they are parallel.
Point intersect(const Line& line, const Plane& plane, bool& ok, double tol = epsilonTol);
// The point of b nearest a. Not ok, and a's origin, when they are parallel.
Point intersect(const Line& a, const Line& b, bool& ok, double tol = epsilon2Tol);
Line intersect(const Plane& a, const Plane& b, bool& ok);
// An unbounded range gives the other. A gap below the tolerance is returned in order, a wider one
// as [0, 0]: look at the size, not at the place.
Range1d intersect(const Range1d& a, const Range1d& b, double tol);

// The parameters at which the line's distance from the axis is r, ascending, and their number.
// `roots` has room for two.
int intersectCylinder(const ParamLine& line, const Line& axis, double r, double* roots);

// Whether two segments meet. Collinear ones meet where their parameters overlap: t is the start of
// the overlap on a, and `single` holds only when the overlap is as good as one point. Others meet
// in the point p at t, `single` telling that their lines cross at all.
bool doLineSegmentsIntersect(const Point2& a0, const Point2& a1, const Point2& b0, const Point2& b1,
                             double& t, Point2& p, bool& single, double tol);
// t: the parameter along the ray, s: along the segment. `single` is false when the segment lies on
// the ray, which meets it then all along.
bool doesRayIntersectLineSegment(const Point2& origin, const Vector2& direction, const Point2& a,
                                 const Point2& b, double& t, double& s, bool& single, double tol);
// Whether origin + t * direction lies in the rectangle for a t of the interval.
bool doesRayIntersectRange2d(const Point2& origin, const Vector2& direction, const Range2d& range,
                             const Range1d& interval);
// 0: both ends beyond one same side; 1: both inside; 2: one inside; 3: beyond opposite sides of one
// axis and inside the other; 4: otherwise.
int classifySegmentRangeIntersection(const Range2d& range, const Point2& a, const Point2& b);
// In the plane; touching counts.
bool triangleBoxOverlap(const Point2Flt& centre, const Point2Flt& halfSize, const Point2Flt& a,
                        const Point2Flt& b, const Point2Flt& c);

// Splits m into scale, then shear (xy, xz, yz), then rotations about x, y and z in degrees, then
// translation. The scale is negative for a mirrored frame. False, without rotation and shear, for a
// singular matrix.
bool kanvasDecompose(const AffineMatrix& m, Point& translation, Vector& scale, Vector& rotation,
                     Vector& shear);
bool kanvasDecompose(const AffineMatrix&, Point&, auto&, auto&, auto&) = delete;  // no normals

}  // namespace krLinear
