#pragma once

#include <array>

#include "modeldefn/curves/curve.h"
#include "modeldefn/surfaces/surface.h"

namespace krModelDefn {

// Walks along the intersection of two surfaces in steps of the classical Runge-Kutta method. Start,
// step length and end are the caller's, and nothing pulls the location back onto the curve.
class surface_surface_intersection_tracer {
 public:
  // Parameters, and their velocities, on the first and the second surface.
  struct Vector22 : std::array<krLinear::Vector2, 2> {
    Vector22 operator*(double s) const { return {{at(0) * s, at(1) * s}}; }
  };
  struct Point22 : std::array<krLinear::Point2, 2> {
    Point22 operator+(const Vector22& v) const { return {{at(0) + v[0], at(1) + v[1]}}; }
    Point22& operator+=(const Vector22& v) { return *this = *this + v; }
  };

  surface_surface_intersection_tracer(kr::Reference<surface> first, kr::Reference<surface> second,
                                      const krLinear::Point2& onFirst,
                                      const krLinear::Point2& onSecond)
      : m_surfaces{std::move(first), std::move(second)}, m_location{{onFirst, onSecond}} {}

  void getLocation(krLinear::Point2& onFirst, krLinear::Point2& onSecond) const {
    onFirst = m_location[0], onSecond = m_location[1];
  }
  // The direction of the way: at first the second surface's su x sv times the first's. Not valid
  // where `eval` fails.
  void getHeading(krLinear::Normal& heading) const;
  void flipHeading() { m_sign = -m_sign; }
  // Moves on by that length in space; not at all if `eval` fails on the way.
  void moveBy(double length);

  bool canEvalAt(const Point22& at) const;  // within both domains
  // The velocity that gives unit speed in space. False outside a domain and where the surfaces
  // touch.
  bool eval(const Point22& at, Vector22& velocity) const;

 private:
  kr::Reference<surface> m_surfaces[2];
  Point22 m_location;
  double m_sign = 1;
};

// The cubic through traced points, periodic if the last is the first; null if there is none. The
// surfaces and the tolerance are not consulted.
kr::Reference<curve> surfaceSurfaceIntersection(const surface& first, const surface& second,
                                                const kr::vector<krLinear::Point>& points,
                                                double tolerance);

}  // namespace krModelDefn
