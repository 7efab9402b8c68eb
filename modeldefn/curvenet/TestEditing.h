#pragma once

#include "krNQ/functions.h"
#include "modeldefn/surfalign/TestShapes.h"

// The shapes and measures of the alignment tests, and the same for compact splines.

namespace krModeling::test {

using namespace surfalign::test;
using krLinear::Point;
using krLinear::Vector;
using krNQ::nqCompactSpline;
using krNQ::OwnedSpline;
using krNQ::OwnedSurface;
using nqv::distance;

inline Point asPoint(const Vector& v) { return Point() + v; }

inline Vector pointOf(const nqCompactSpline& curve, double t) {
  Point point;
  krNQ::evaluate(curve, t, point);
  return point.asVector();
}
inline Vector slopeOf(const nqCompactSpline& curve, double t) {
  Point point;
  Vector slope;
  krNQ::evaluate(curve, t, point, slope);
  return slope;
}
inline double endOf(const nqCompactSpline& curve) { return curve.knots[curve.n]; }

inline double degreesBetween(const Vector& a, const Vector& b) {
  return std::atan2(cross(a, b).length(), a * b) * 180 / kPi;
}

// Of a function at equal steps of [0, 1].
inline kr::vector<Point> samplesOf(const CurveFunction& f, int count) {
  kr::vector<Point> points;
  for (int i = 0; i < count; ++i) points.append(asPoint(f(double(i) / (count - 1))));
  return points;
}

// A closed curve, to the last bit.
inline Vector saddleRing(double t) {
  const double angle = t < 1 ? 2 * kPi * t : 0;
  return {30 * std::cos(angle), 20 * std::sin(angle), 4 * std::cos(2 * angle)};
}

}  // namespace krModeling::test
