/*
 * Builds B-spline curves from control points with various knot rules, from points and derivatives
 * to interpolate, and from power-basis coefficients. The control-point routes share one path:
 * splineOf checks the lists and copies them into a compact spline, the knots are written into that
 * spline's own storage, and finish checks them and settles closure before making the curve. A
 * spline without spans signals failure between these steps, and callers receive it as null. The
 * power-basis route fills a linked spline with coefficients and converts it to Bezier form in
 * place.
 */
#include "modeldefn/curves/create_b_spline_curve.h"

#include "krNQ/Owned.h"
#include "modeldefn/curves/knots.h"
#include "modeldefn/curves/splines.h"
#include "modeldefn/fit/point_fitter.h"
#include "nq/nq_curve.h"

namespace krModelDefn {

using krLinear::Point;
using krLinear::Vector;
using krNQ::nqCompactSpline;

namespace {

// True for a count of 0, so an empty list of weights passes.
bool allFinite(const double* values, size_t count) {
  return std::all_of(values, values + count, [](double x) { return std::isfinite(x); });
}

// A spline with all knots 0; without spans if the lists don't fit.
nqCompactSpline splineOf(const control_points& points, const kr::vector<double>& weights,
                         int degree) {
  // The degree is tested before the sizes are compared, and the points are checked before
  // points[0] is used below.
  if (degree < 1 || points.size() <= degree || !are_control_points_valid(points, weights))
    return {};
  // The spans number the points less the degree: 7 points of degree 3 give 4.
  nqCompactSpline spline(points.size() - degree, degree, 0, points[0]->dim(),
                         are_weights_rational(weights));
  for (int i = 0; i < points.size(); ++i) {
    // Control vertices lie one after another, cvSize doubles apart; the wider type keeps the
    // offset from overflowing an int.
    double* cv = spline.cvs + size_t(i) * spline.cvSize;
    const Point p = points[i]->evalPoint();
    nq_V_copy(&p.x, cv, spline.dim);
    // The weight follows the coordinates, which are stored as given and not multiplied by it.
    if (spline.rational) cv[spline.dim] = weights[i];
  }
  return spline;
}

// A view of the spline's own knots, not a copy: writing to it fills the spline, and it must not
// outlive it.
std::span<double> knotsOf(nqCompactSpline& spline) {
  return full_knot_vector(spline.knots, spline.deg, spline.n);
}

kr::Reference<b_spline_curve> finish(nqCompactSpline& spline, knot_type type, bool closed,
                                     logical selfIntersect) {
  // Closure is looked at after this test because the shape of the curve depends on its knots.
  if (!are_knots_valid(knotsOf(spline), spline.deg)) return nullptr;
  verify_b_spline_closed(spline, closed);
  return new b_spline_curve(spline, GeneralSpline, type, selfIntersect);
}

kr::Reference<b_spline_curve> withRegularKnots(nqCompactSpline spline, knot_type type, bool closed,
                                               logical selfIntersect) {
  // The test for no spans comes first, so an empty spline never reaches the division by its
  // degree. Bezier pieces share end points, so they need a multiple of the degree plus one point:
  // 7 points of degree 3 give 3 % 3 = 0 and fit, while 8 give 4 % 3 = 1 and don't.
  if (!spline.n || (type == PiecewiseBezierKnots && (spline.n - 1) % spline.deg != 0))
    return nullptr;
  create_knot_array(knotsOf(spline), type, spline.deg);
  return finish(spline, type, closed, selfIntersect);
}

kr::Reference<b_spline_curve> fromPowerBasis(
    int degree, const std::vector<const kr::vector<double>*>& coordinates, double t0, double t1,
    logical selfIntersect) {
  // Written so that NaN fails as well; the difference also catches infinite ends and an
  // overflowing length.
  if (degree < 1 || !(t0 < t1) || !std::isfinite(t1 - t0)) return nullptr;
  // Coefficients beyond degree + 1 are neither checked nor read.
  for (const kr::vector<double>* coefficients : coordinates)
    if (coefficients->size() <= degree || !allFinite(coefficients->data(), degree + 1))
      return nullptr;
  const int dim = int(coordinates.size());
  // The owner releases the spline on each of the returns below.
  const krNQ::OwnedSpline span(nq_bld_bs(dim, nullptr, nullptr, 0, degree, 1, 0));
  if (!span) return nullptr;
  nq_set_bs_unif_kn(span, t0, t1);
  nq_cnd* node = span->first;
  // Node i first holds the coefficients of power i, not a control point.
  for (int i = 0; i <= degree; ++i, node = node->next)
    for (int c = 0; c < dim; ++c) node->crd[c] = (*coordinates[c])[i];
  // Turns the coefficients into control points in place. For degree 2, the coordinate 1 + 2u +
  // 3u^2 goes from (1, 2, 3) to (1, 2, 6).
  if (nq_bs_pow_to_Bez(span) != 0) return nullptr;
  // Has to follow the conversion, since the form depends on real control points.
  nq_set_form_bs(span);
  return create_b_spline_curve(nqCompactSpline(span), UnspecifiedSplineForm, selfIntersect);
}

}  // namespace

bool are_control_points_valid(const control_points& points, const kr::vector<double>& weights) {
  if (points.isEmpty() || (!weights.isEmpty() && weights.size() != points.size())) return false;
  for (const auto& vertex : points) {
    // The loop starts with points[0], so a null there is caught before its dimension is read.
    if (!vertex || vertex->dim() != points[0]->dim()) return false;
    const Point p = vertex->evalPoint();
    // All three coordinates are tested, even for points of dimension 2.
    if (!allFinite(&p.x, 3)) return false;
  }
  // Infinity counts as positive, so finiteness needs its own test.
  return curve_weights_positive(weights.data(), weights.size()) &&
         allFinite(weights.data(), weights.size());
}

kr::Reference<b_spline_curve> create_uniform_b_spline_curve(const control_points& points,
                                                            const kr::vector<double>& weights,
                                                            int degree, bool closed,
                                                            logical selfIntersect) {
  return withRegularKnots(splineOf(points, weights, degree), UniformKnots, closed, selfIntersect);
}

kr::Reference<b_spline_curve> create_quasi_uniform_b_spline_curve(const control_points& points,
                                                                  const kr::vector<double>& weights,
                                                                  int degree, bool closed,
                                                                  logical selfIntersect) {
  return withRegularKnots(splineOf(points, weights, degree), QuasiUniformKnots, closed,
                          selfIntersect);
}

kr::Reference<b_spline_curve> create_bezier_b_spline_curve(const control_points& points,
                                                           const kr::vector<double>& weights,
                                                           int degree, bool closed,
                                                           logical selfIntersect) {
  return withRegularKnots(splineOf(points, weights, degree), PiecewiseBezierKnots, closed,
                          selfIntersect);
}

kr::Reference<b_spline_curve> create_b_spline_curve_with_knots(
    const control_points& points, const kr::vector<double>& weights,
    const kr::vector<int>& multiplicities, const kr::vector<double>& knots, int degree, bool closed,
    logical selfIntersect) {
  nqCompactSpline spline = splineOf(points, weights, degree);
  // The lists must match the spline's knot count before they are expanded into its fixed storage.
  if (!spline.n || !do_multiplicities_fit(multiplicities, knots, spline.getNumKnots()))
    return nullptr;
  create_knot_array(multiplicities, knots, knotsOf(spline));
  return finish(spline, UnspecifiedKnotType, closed, selfIntersect);
}

kr::Reference<b_spline_curve> create_b_spline_curve_interpolating_points_derivatives(
    int degree, bool closed, int dim, const kr::vector<Point>& points,
    const kr::vector<Vector>& firstDerivatives, const kr::vector<Vector>& secondDerivatives,
    const kr::vector<double>& parameters, logical selfIntersect) {
  nqCompactSpline spline;
  if (!fit_interpolating_bspline(degree, closed, dim, points, firstDerivatives, secondDerivatives,
                                 parameters, spline))
    return nullptr;
  return create_b_spline_curve(spline, UnspecifiedSplineForm, selfIntersect);
}

kr::Reference<b_spline_curve> create_b_spline_curve_from_power_basis(
    int degree, const kr::vector<double>& x, const kr::vector<double>& y,
    const kr::vector<double>& z, double t0, double t1, logical selfIntersect) {
  // The number of lists sets the dimension, 3 here and 2 in the overload below.
  return fromPowerBasis(degree, {&x, &y, &z}, t0, t1, selfIntersect);
}

kr::Reference<b_spline_curve> create_b_spline_curve_from_power_basis(int degree,
                                                                     const kr::vector<double>& x,
                                                                     const kr::vector<double>& y,
                                                                     double t0, double t1,
                                                                     logical selfIntersect) {
  return fromPowerBasis(degree, {&x, &y}, t0, t1, selfIntersect);
}

}  // namespace krModelDefn
