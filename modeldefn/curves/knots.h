#pragma once

#include <span>

#include "kr/vector.h"
#include "krNQ/nqCompactSpline.h"
#include "krNQ/nqCompactSurface.h"
#include "modeldefn/curves/forms.h"

// Knot vectors and weights. A full vector has spans + 2 degree + 1 values.
namespace krModelDefn {

// The full vector whose domain begins at `knots`, as compact splines and surfaces point to it.
template <class T>
std::span<T> full_knot_vector(T* knots, int degree, int spans) {
  return spans ? std::span<T>(knots - degree, spans + 2 * degree + 1) : std::span<T>();
}

inline std::span<double> uKnotsOf(const krNQ::nqCompactSurface& s) {
  return full_knot_vector(s.knotsU, s.degU, s.nU);
}
inline std::span<double> vKnotsOf(const krNQ::nqCompactSurface& s) {
  return full_knot_vector(s.knotsV, s.degV, s.nV);
}

// Whole numbers from 0 on, for the three regular types; other types leave the vector alone.
void create_knot_array(std::span<double> knots, knot_type type, int degree);
// Each value as often as it says, as far as there is room.
void create_knot_array(const kr::vector<int>& multiplicities, const kr::vector<double>& values,
                       std::span<double> knots);
// Whether a full vector is finite, never falls and has a domain.
bool are_knots_valid(std::span<const double> knots, int degree);
// Whether the spacing around the domain's end repeats that around its start, which `knots` points
// to.
bool are_knots_periodic(const double* knots, int degree, int spans);
// Whether there is a positive multiplicity for each value and all add up to `numKnots`.
bool do_multiplicities_fit(const kr::vector<int>& multiplicities, const kr::vector<double>& values,
                           int numKnots);

knot_type determine_knot_type(const double* fullVector, int degree, int spans);
knot_type determine_knot_type(const krNQ::nqCompactSpline& spline);
knot_type determine_knot_type(const krNQ::nqCompactSurface& patch);

// No special shape is recognised.
inline b_spline_curve_form determine_spline_form(const krNQ::nqCompactSpline&) {
  return GeneralSpline;
}
inline b_spline_surface_form determine_spline_form(const krNQ::nqCompactSurface&) {
  return GeneralSurface;
}

// Both take rising knots, and give t itself where there is no such knot.
// The nearest knot, if it is nearer than the tolerance.
double adjust_param_if_close_to_knot(const double* knots, int count, double t, double tolerance);
// The next knot from t on, upward or downward.
double adjust_param_close_to_knot(const double* knots, int count, double t, bool up);

bool are_weights_rational(const kr::vector<double>& weights);  // not all are equal
bool curve_weights_positive(const double* weights, int count);

}  // namespace krModelDefn
