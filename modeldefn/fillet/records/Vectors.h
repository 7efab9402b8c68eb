#pragma once

#include <algorithm>
#include <cmath>
#include <numbers>

#include "krLinear/Point.h"
#include "nq/nq_records.h"

// Points and directions of the fillet engine as values; records and exported functions hold them
// as three doubles. `a * b` is the dot product.

namespace msf {

using krLinear::cross;
using krLinear::Vector;

constexpr double kDegree = std::numbers::pi / 180;

// The k-th point of a row of points.
inline Vector pointOf(const double* points, int k) { return Vector(points + 3 * k); }

// `out` may be null.
inline void put(const Vector& v, double* out) {
  if (out) out[0] = v.x, out[1] = v.y, out[2] = v.z;
}

// For functions that read three doubles: nq_box_pt_eps2(box, Triple(P), eps2).
struct Triple {
  double xyz[3];
  explicit Triple(const Vector& v = {}) : xyz{v.x, v.y, v.z} {}
  operator double*() { return xyz; }
  operator const double*() const { return xyz; }
};

// False, and v is zero, when it is not longer than `least`.
inline bool makeUnit(Vector& v, double least = NQ_tol_mach10) {
  const double length = v.length();
  v = length > least ? v / length : Vector();
  return length > least;
}
inline Vector unit(Vector v) {
  makeUnit(v);
  return v;
}

inline double distance(const Vector& a, const Vector& b) { return (a - b).length(); }
// The part of v across the unit direction.
inline Vector across(const Vector& v, const Vector& direction) {
  return v - (v * direction) * direction;
}
// Of unit directions; parallel and opposite ones give 0.
inline double sineBetween(const Vector& a, const Vector& b) { return cross(a, b).length(); }
inline double radiansBetween(const Vector& a, const Vector& b) {
  return std::acos(std::clamp(a * b, -1.0, 1.0));
}

// Whether an input has changed; what is not a number always has.
inline bool differs(double a, double b) { return !(std::abs(a - b) <= NQ_tol_mach10); }

struct Interval {
  double lo = 0, hi = 0;

  double length() const { return hi - lo; }
  double at(double fraction) const { return (1 - fraction) * lo + fraction * hi; }
  double fractionOf(double t) const { return (t - lo) / length(); }
  double middle() const { return at(0.5); }
  double clamp(double t) const { return std::min(std::max(t, lo), hi); }
};

}  // namespace msf
