#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <numbers>

#include "krNQ/SplineBasis.h"
#include "modeldefn/surfalign/Values.h"
#include "nq/TestShapes.h"

// Smooth shapes for the tests of alignment and fitting, and measures that use the kernel alone.

namespace surfalign::test {

inline constexpr double kPi = std::numbers::pi;
using CurveFunction = std::function<Vec(double)>;
using SurfaceFunction = std::function<Vec(double, double)>;

// Shapes on [0, 1] whose control points are samples of a function; linear ones are met exactly.
inline OwnedSpline curveLike(const CurveFunction& f, int degree, int spans) {
  OwnedSpline spline = uniformSpline(degree, spans);
  const krNQ::SplineBasis basis(spline);
  std::vector<Vec> points;
  for (int i = 0; i < basis.count(); ++i) points.push_back(f(basis.greville(i)));
  setControlPoints(spline, points);
  return spline;
}
inline OwnedSurface surfaceLike(const SurfaceFunction& f, int degree = 3, int spansU = 4,
                                int spansV = 3) {
  OwnedSurface surface(
      nq_bld_srf_uv_bs(3, uniformSpline(degree, spansU), uniformSpline(degree, spansV)));
  const krNQ::SplineBasis u(surface, 0), v(surface, 1);
  const ControlNet net(surface);
  for (int i = 0; i < u.count(); ++i)
    for (int j = 0; j < v.count(); ++j) store(f(u.greville(i), v.greville(j)), net.at(i, j));
  reclassify(surface);
  return surface;
}

inline Vec wave(double t) { return {100 * t, 10 * std::sin(5 * t), 8 * std::cos(3 * t)}; }
inline Vec hill(double u, double v) {
  return {100 * u, 80 * v, 10 * std::sin(3 * u) * std::cos(2 * v)};
}
inline Vec plane(double u, double v) { return {100 * u, 80 * v, 0}; }

// An exact arc about the z axis from the x axis on, and the cylinder above it; u runs round.
inline OwnedSpline arc(double radius, double angle) {
  const double centre[3] = {}, z[3] = {0, 0, 1}, start[3] = {radius, 0, 0};
  return OwnedSpline(nq_bs_carc_ang(centre, z, radius, start, 0, angle, 3));
}
inline OwnedSurface cylinder(double radius, double angle, double height) {
  const double z[3] = {0, 0, 1};
  return OwnedSurface(nq_srf_extr_bs(arc(radius, angle), z, height, 0, height));
}

// A surface on the unit square as a black box.
inline int evaluateSurface(void* surface, double u, double v, double* P, double* Pu, double* Pv,
                           double* Puv) {
  return nq_eval2_2(u, v, static_cast<nq_surface*>(surface), P, Pu, Pv, nullptr, Puv, nullptr);
}

inline OwnedCurve uvLine(double u0, double v0, double u1, double v1) {
  const double start[2] = {u0, v0}, end[2] = {u1, v1};
  return OwnedCurve(nq_crv_line_t2pt(0, 1, start, end, 2));
}

// The largest value of a function at dense samples of [0, 1], or of the unit square.
inline double largestAlong(const std::function<double(double)>& f) {
  double largest = 0;
  for (double t : Interval{}.divide(331))
    if (const double value = f(t); !(value <= largest)) largest = std::isnan(value) ? 1e300 : value;
  return largest;
}
inline double largestOver(const std::function<double(double, double)>& f) {
  double largest = 0;
  for (double u : Interval{}.divide(29))
    for (double v : Interval{}.divide(23))
      if (const double value = f(u, v); !(value <= largest))
        largest = std::isnan(value) ? 1e300 : value;
  return largest;
}

// Points by fractions of the domain.
inline Vec at(const nq_spline* curve, double f) { return pointAt(curve, domainOf(curve).at(f)); }
inline Vec at(const nq_surface* surface, double f, double g) {
  return pointAt(surface, domainOf(surface, 0).at(f), domainOf(surface, 1).at(g));
}

inline double distanceTo(const nq_spline* curve, const Vec& point) {
  return distance(point, pointAt(curve, closestParameter(curve, point)));
}
inline double distanceTo(const nq_surface* surface, const Vec& point) {
  double P[3], uv[2] = {};
  store(point, P);
  rma_clspt_srf(surface, P, 0, uv);
  return distance(point, pointAt(surface, uv[0], uv[1]));
}
// How far a strays from b.
inline double gap(const nq_spline* a, const nq_spline* b) {
  return largestAlong([&](double f) { return distanceTo(b, at(a, f)); });
}
inline double gap(const nq_surface* a, const nq_surface* b) {
  return largestOver([&](double f, double g) { return distanceTo(b, at(a, f, g)); });
}

}  // namespace surfalign::test
