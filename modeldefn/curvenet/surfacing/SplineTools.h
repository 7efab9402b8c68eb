#pragma once

#include <optional>

#include "modeldefn/nqvalues/Geometry.h"

// Small operations on kernel curves and surfaces that the stages of surfacing share. All are in
// space; surfaces are over the unit square unless told otherwise.

namespace krModeling::surfacing {

using nqv::OwnedSpline;
using nqv::OwnedSurface;
using nqv::SurfacePoint;
using nqv::Vec;

// The sine of 10 degrees: at smaller corners a side of a face runs on, or a small drag would change
// much.
inline constexpr double kSideCorner = 0.17365;

double lengthOf(const nq_spline* spline);  // 0 when it can't be measured

// A polynomial curve of one span on [0, 1].
OwnedSpline bezierOf(std::initializer_list<Vec> points);

// The piecewise cubic through points with given derivatives, at rising parameters.
OwnedSpline hermiteSpline(std::span<const double> parameters,
                          std::span<const nqv::CurvePoint> samples);

// A copy over the given interval, which may run the other way.
OwnedSpline copyOnto(const nq_spline* spline, const nqv::Interval& domain, bool reversed = false);

// One spline on [0, 1] of pieces that follow each other; each keeps its share of the parameter.
// Small gaps are closed. Null without pieces.
OwnedSpline joinSplines(std::vector<OwnedSpline> pieces);

// Adds a polynomial curve, which is mapped onto the spline's domain. For a rational spline the sum
// is exact at the parameter `at`: in the first derivative, or the value, that is not zero there.
void addCorrection(nq_spline* spline, OwnedSpline correction, double at);

// The least-squares coefficients of target = a first + b second.
struct Combination {
  double a, b;
};
std::optional<Combination> decompose(const Vec& first, const Vec& second, const Vec& target);

// The bicubic Bezier patch with the points, first partials and twists of another at its corners.
OwnedSurface cornerHermitePatch(const nq_surface* patch);

// Gordon's Boolean sum a + b - common of polynomial surfaces; null on failure.
OwnedSurface booleanSum(OwnedSurface a, OwnedSurface b, OwnedSurface common);

// How far row 1 of a side's control points lies from row 0 per unit of the partial derivative
// across the side; negative for sides 1 and 2.
double rowSpacing(const nq_surface* surface, int side);

}  // namespace krModeling::surfacing
