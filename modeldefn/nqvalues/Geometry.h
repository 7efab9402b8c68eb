#pragma once

#include <algorithm>
#include <cmath>
#include <initializer_list>
#include <optional>
#include <span>
#include <vector>

#include "krLinear/Point.h"
#include "krNQ/Owned.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"

// The kernel's points, curves and surfaces as values: the terms in which fillets, alignment and
// curve networks are written. Curves and surfaces have at most three dimensions here; coordinates
// that they lack are 0. `a * b` is the dot product of two vectors.

namespace nqv {

using krLinear::cross;
using krLinear::Vector;
using Vec = Vector;  // points as well: they are blended more often than not
using krNQ::OwnedCurve;
using krNQ::OwnedSpline;
using krNQ::OwnedSurface;

// Nothing is written to a null pointer.
inline void store(const Vec& v, double* out) {
  if (out) out[0] = v.x, out[1] = v.y, out[2] = v.z;
}
// The k-th point of a row of points.
inline Vec pointOf(const double* points, int k) { return Vec(points + 3 * k); }

// For functions that read or write three doubles: nq_box_pt_eps2(box, Triple(P), eps2).
struct Triple {
  double xyz[3];
  explicit Triple(const Vec& v = {}) : xyz{v.x, v.y, v.z} {}
  operator double*() { return xyz; }
  operator const double*() const { return xyz; }
};

inline bool isFinite(const Vec& v) { return std::isfinite(v.x + v.y + v.z); }
inline double distance(const Vec& a, const Vec& b) { return (a - b).length(); }
inline Vec mix(const Vec& a, const Vec& b, double f) { return (1 - f) * a + f * b; }
// False, and v is zero, when it is not longer than `least`.
inline bool makeUnit(Vec& v, double least = NQ_tol_mach10) {
  const double length = v.length();
  v = length > least ? v / length : Vec();
  return length > least;
}
// The zero vector when v is too short for a direction.
inline Vec unit(Vec v) {
  makeUnit(v);
  return v;
}
// What is left of v without its part along a unit vector.
inline Vec across(const Vec& v, const Vec& direction) { return v - (v * direction) * direction; }
// The sine of the angle between two unit vectors, whichever way they point. The root of 1 - cos²
// would be noise below 1e-8.
inline double sineBetween(const Vec& a, const Vec& b) { return cross(a, b).length(); }
// For directions that may be missing: a zero vector counts as standing upright on any other.
inline double sineOrUpright(const Vec& a, const Vec& b) {
  return a == Vec() || b == Vec() ? 1 : sineBetween(a, b);
}
inline double radiansBetween(const Vec& a, const Vec& b) {
  return std::acos(std::clamp(a * b, -1.0, 1.0));
}

// Parameters from t0 to t1, which may fall.
struct Interval {
  double t0 = 0, t1 = 1;

  double length() const { return t1 - t0; }
  double at(double fraction) const { return (1 - fraction) * t0 + fraction * t1; }  // exact ends
  double middle() const { return at(0.5); }
  double at(int step, int steps) const { return at(double(step) / steps); }
  double fractionOf(double t) const { return (t - t0) / (t1 - t0); }
  double clamp(double t) const { return std::clamp(t, std::min(t0, t1), std::max(t0, t1)); }
  std::vector<double> divide(int steps) const;  // steps + 1 values
};

// `steps` equal steps between each two neighbouring breaks.
std::vector<double> divideSpans(std::span<const double> breaks, int steps);

// The parameter itself or, where the curve with these derivatives stands still, one beside it.
// Curves from drawing programs do so at corners, where they have no handles.
template <class DerivativeAt>
double besideStandstill(const Interval& domain, double t, const DerivativeAt& derivativeAt) {
  constexpr double kStep = 1e-5;  // of the domain; directions are off by about as much
  constexpr double kStill = 0.1;  // of the speed beside it
  const double step = kStep * domain.length(), beside = t + step < domain.t1 ? t + step : t - step;
  return derivativeAt(t).length() > kStill * derivativeAt(beside).length() ? t : beside;
}

// ---- Splines and kernel curves

struct CurvePoint {
  Vec point, derivative;
};

Interval domainOf(const nq_ob* curve);
Vec pointAt(const nq_ob* curve, double t);
CurvePoint evaluate(const nq_ob* curve, double t);
double besideStandstill(const nq_ob* curve, double t);
// Where a curve stands still, the line along which it leaves, with the same parameter; else null.
OwnedSpline lineFromStandstill(const nq_spline* curve, double t);
double closestParameter(const nq_ob* curve, const Vec& point);  // the start when the search fails

// Whether the spline is there and has at most three dimensions, a domain with a length and finite
// control points.
bool isSound(const nq_spline* spline);
inline int pointCount(const nq_spline* spline) { return spline->n + spline->deg; }
std::vector<Vec> controlPoints(const nq_spline* spline);
void setControlPoints(nq_spline* spline, std::span<const Vec> points);  // the weights stay
double polygonLength(std::span<const Vec> polygon);
// The distinct knots of the domain, its ends included.
std::vector<double> breaksOf(const nq_spline* spline);
OwnedSpline copyOnUnitInterval(const nq_spline* spline);
// Clamped, in space, with equal spans and all points 0. Counts below 1 count as 1.
OwnedSpline uniformSpline(int degree, int spans, const Interval& domain = {});
// Moves the control points by c0 + c1 s + c2 s² ..., s running from 0 to 1 over the domain; that is
// exact for a polynomial spline. There must be at most degree + 1 coefficients.
void addPolynomial(nq_spline* spline, std::initializer_list<Vec> coefficients);

// ---- Surfaces; `dir` is 0 for u, 1 for v

struct SurfaceDomain {
  Interval u, v;
};
SurfaceDomain surfaceDomainOf(const nq_ob* surfaceOrFace);  // from 0 to 0 without one
Interval domainOf(const nq_surface* surface, int dir);
void setDomain(nq_surface* surface, const Interval& u, const Interval& v);

// A point with its partial derivatives; those of an order not asked for are 0.
struct SurfacePoint {
  Vec P, Su, Sv, Suu, Suv, Svv;

  Vec along(double du, double dv) const { return du * Su + dv * Sv; }
  // The second differential, applied to the steps a and b in (u, v).
  Vec bend(const double* a, const double* b) const {
    return a[0] * b[0] * Suu + (a[0] * b[1] + a[1] * b[0]) * Suv + a[1] * b[1] * Svv;
  }
  // The step in (u, v) that goes along V's part in the tangent plane; false without that plane.
  bool stepFor(const Vec& V, double* duv) const;
  // The curvature along V's part in the tangent plane, positive towards Nref.
  std::optional<double> normalCurvature(const Vec& V, const Vec& Nref) const;
};
// The point as the kernel has it: beyond the domain its last spans go on. `order` is 0 to 2.
std::optional<SurfacePoint> evalSurface(const nq_ob* surfaceOrFace, const double* uv, int order);

// The finest tolerance, from `tol` on, that an iteration for a point with these partials can meet.
// The kernel takes a parameter close to a knot for the knot, which moves points of large surfaces.
inline double attainable(double tol, const Vec& Su, const Vec& Sv) {
  return std::max(tol, NQ_tol_knot * (Su.length() + Sv.length()));
}

// The functions from here on let a closed surface go round again beyond its seam.

// The same place within the domain, for a path that runs on over the seam of a closed surface.
Vec withinSeams(const nq_surface* surface, Vec place);
Vec pointAt(const nq_surface* surface, double u, double v);
SurfacePoint evaluate(const nq_surface* surface, double u, double v, int order);  // 1 or 2
Vec normalAt(const nq_surface* surface, double u, double v);  // unit, or 0 where there is none
// The place itself or, at a pole, one a little farther inside. One of the partials is 0 at a pole,
// though the parameter lines arrive there with a direction and a curvature. So it is along an edge
// where the curves that meet it have no handles.
Vec besidePole(const nq_surface* surface, Vec place, const Vec& Su, const Vec& Sv);
bool isSound(const nq_surface* surface);
OwnedSurface copyOnUnitSquare(const nq_surface* surface);
// Finds anew what the surface knows of itself (box, closed directions, poles).
void reclassify(nq_surface* surface);

// Edges 0 and 2 run in u, 1 and 3 in v.
inline bool isEdge(int edge) { return edge >= 0 && edge <= 3; }
inline int directionOf(int edge) { return edge % 2; }

// The control points of a surface in space by their indices, i in u and j in v. It is good until
// the surface gets other knots. Whoever writes points drops the surface's box.
class ControlNet {
 public:
  explicit ControlNet(const nq_surface* surface);

  int count(int dir) const { return m_count[dir]; }
  double* at(int i, int j) const { return m_points[size_t(i) * m_count[1] + j]; }
  Vec point(int i, int j) const { return Vec(at(i, j)); }
  double weight(int i, int j) const { return m_rational ? at(i, j)[3] : 1; }
  // Point k, counted as the parameter rises, of the row that lies `depth` rows behind an edge.
  double* inRow(int edge, int depth, int k) const;

  std::vector<Vec> points() const;  // (i, j) at i count(1) + j
  void setPoints(std::span<const Vec> points) const;

 private:
  int m_count[2];
  bool m_rational;
  std::vector<double*> m_points;
};

// Points as the rows of three numbers that the solvers take, and back.
std::vector<double> flatten(std::span<const Vec> points);
std::vector<Vec> unflatten(std::span<const double> numbers);

}  // namespace nqv
