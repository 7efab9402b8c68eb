#pragma once

#include "modeldefn/curves/b_spline_curve.h"
#include "modeldefn/items/point.h"

// B-spline curves from lists, as files hold them. Each gives null for lists that don't fit
// together: no more points than the degree, points that are null or differ in dimension, weights
// that are not one positive number for each point, knots that fall or are too many or few. Weights
// that are all equal count as none. Whether a curve is closed is found from its shape, whatever
// `closed` claims.
namespace krModelDefn {

using control_points = kr::vector<kr::Reference<cartesian_point>>;

// Whether there are points, all finite and of one dimension, and no weights or a positive one for
// each.
bool are_control_points_valid(const control_points& points, const kr::vector<double>& weights);

kr::Reference<b_spline_curve> create_uniform_b_spline_curve(const control_points& points,
                                                            const kr::vector<double>& weights,
                                                            int degree, bool closed,
                                                            logical selfIntersect);
kr::Reference<b_spline_curve> create_quasi_uniform_b_spline_curve(const control_points& points,
                                                                  const kr::vector<double>& weights,
                                                                  int degree, bool closed,
                                                                  logical selfIntersect);
kr::Reference<b_spline_curve> create_bezier_b_spline_curve(const control_points& points,
                                                           const kr::vector<double>& weights,
                                                           int degree, bool closed,
                                                           logical selfIntersect);
kr::Reference<b_spline_curve> create_b_spline_curve_with_knots(
    const control_points& points, const kr::vector<double>& weights,
    const kr::vector<int>& multiplicities, const kr::vector<double>& knots, int degree, bool closed,
    logical selfIntersect);

inline kr::Reference<b_spline_curve> create_uniform_b_spline_curve(const control_points& points,
                                                                   int degree, bool closed,
                                                                   logical selfIntersect) {
  return create_uniform_b_spline_curve(points, {}, degree, closed, selfIntersect);
}
inline kr::Reference<b_spline_curve> create_quasi_uniform_b_spline_curve(
    const control_points& points, int degree, bool closed, logical selfIntersect) {
  return create_quasi_uniform_b_spline_curve(points, {}, degree, closed, selfIntersect);
}
inline kr::Reference<b_spline_curve> create_bezier_b_spline_curve(const control_points& points,
                                                                  int degree, bool closed,
                                                                  logical selfIntersect) {
  return create_bezier_b_spline_curve(points, {}, degree, closed, selfIntersect);
}
inline kr::Reference<b_spline_curve> create_b_spline_curve_with_knots(
    const control_points& points, const kr::vector<int>& multiplicities,
    const kr::vector<double>& knots, int degree, bool closed, logical selfIntersect) {
  return create_b_spline_curve_with_knots(points, {}, multiplicities, knots, degree, closed,
                                          selfIntersect);
}

// See fit_interpolating_bspline; here `closed` counts.
kr::Reference<b_spline_curve> create_b_spline_curve_interpolating_points_derivatives(
    int degree, bool closed, int dim, const kr::vector<krLinear::Point>& points,
    const kr::vector<krLinear::Vector>& firstDerivatives,
    const kr::vector<krLinear::Vector>& secondDerivatives, const kr::vector<double>& parameters,
    logical selfIntersect);

// One span over [t0, t1], from degree + 1 coefficients for each coordinate: those of the powers of
// (t - t0) / (t1 - t0), the constant one first.
kr::Reference<b_spline_curve> create_b_spline_curve_from_power_basis(
    int degree, const kr::vector<double>& x, const kr::vector<double>& y,
    const kr::vector<double>& z, double t0, double t1, logical selfIntersect);
kr::Reference<b_spline_curve> create_b_spline_curve_from_power_basis(int degree,
                                                                     const kr::vector<double>& x,
                                                                     const kr::vector<double>& y,
                                                                     double t0, double t1,
                                                                     logical selfIntersect);

}  // namespace krModelDefn
