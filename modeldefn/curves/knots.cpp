#include "modeldefn/curves/knots.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "krNQ/functions.h"

namespace krModelDefn {

using krNQ::nqCompactSpline;
using krNQ::nqCompactSurface;

void create_knot_array(std::span<double> knots, knot_type type, int degree) {
  const int count = int(knots.size()), spans = count - 2 * degree - 1;
  if (spans < 1 || degree < 1) return;
  for (int i = 0; i < count; ++i) {
    const int inDomain = std::clamp(i - degree, 0, spans);
    if (type == UniformKnots) knots[i] = i;
    if (type == QuasiUniformKnots) knots[i] = inDomain;
    if (type == PiecewiseBezierKnots) knots[i] = (inDomain + degree - 1) / degree;
  }
}

void create_knot_array(const kr::vector<int>& multiplicities, const kr::vector<double>& values,
                       std::span<double> knots) {
  size_t filled = 0;
  for (int i = 0; i < std::min(multiplicities.size(), values.size()); ++i)
    for (int k = 0; k < multiplicities[i] && filled < knots.size(); ++k)
      knots[filled++] = values[i];
}

bool are_knots_valid(std::span<const double> knots, int degree) {
  return degree >= 1 && knots.size() >= 2 * size_t(degree) + 2 &&
         std::ranges::all_of(knots, [](double t) { return std::isfinite(t); }) &&
         std::ranges::is_sorted(knots) && knots[degree] < knots[knots.size() - 1 - degree];
}

bool are_knots_periodic(const double* knots, int degree, int spans) {
  if (degree < 2 || spans < 3 || degree > spans) return false;
  for (int i = 1 - degree; i < degree; ++i)
    if (std::abs((knots[spans + i] - knots[spans]) - (knots[i] - knots[0])) >= NQ_tol_knot)
      return false;
  return true;
}

bool do_multiplicities_fit(const kr::vector<int>& multiplicities, const kr::vector<double>& values,
                           int numKnots) {
  return multiplicities.size() == values.size() &&
         std::ranges::all_of(multiplicities, [](int m) { return m > 0; }) &&
         std::accumulate(multiplicities.begin(), multiplicities.end(), 0LL) == numKnots;
}

knot_type determine_knot_type(const double* fullVector, int degree, int spans) {
  if (spans < 1) return NonUniformKnots;
  kr::vector<int> multiplicities;
  kr::vector<double> values;
  krNQ::get_knot_mult_array(fullVector, spans + 2 * degree + 1, multiplicities, values);
  const int count = values.size();
  if (count < 2) return NonUniformKnots;

  // Whether the knots from the third on keep the first spacing and have these multiplicities.
  const auto goesOnWith = [&](int inner, int last) {
    for (int i = 2; i < count; ++i) {
      const double unevenness = (values[i] - values[i - 1]) - (values[1] - values[0]);
      if (multiplicities[i] != (i == count - 1 ? last : inner) ||
          !(std::abs(unevenness) < NQ_tol_knot))
        return false;
    }
    return true;
  };
  if (multiplicities[0] == 1)
    return multiplicities[1] == 1 && goesOnWith(1, 1) ? UniformKnots : NonUniformKnots;
  if (multiplicities[0] != degree + 1) return NonUniformKnots;
  if (multiplicities[1] == degree && goesOnWith(degree, degree + 1)) return PiecewiseBezierKnots;
  return goesOnWith(1, degree + 1) ? QuasiUniformKnots : NonUniformKnots;
}

knot_type determine_knot_type(const nqCompactSpline& spline) {
  return determine_knot_type(full_knot_vector(spline.knots, spline.deg, spline.n).data(),
                             spline.deg, spline.n);
}

knot_type determine_knot_type(const nqCompactSurface& patch) {
  const auto typeOf = [](const double* knots, int degree, int spans) {
    return determine_knot_type(full_knot_vector(knots, degree, spans).data(), degree, spans);
  };
  const knot_type inU = typeOf(patch.knotsU, patch.degU, patch.nU);
  return inU == typeOf(patch.knotsV, patch.degV, patch.nV) ? inU : NonUniformKnots;
}

double adjust_param_if_close_to_knot(const double* knots, int count, double t, double tolerance) {
  if (!knots || count < 1) return t;
  const double* nearest = std::lower_bound(knots, knots + count - 1, t);
  if (nearest > knots && t - nearest[-1] <= *nearest - t) --nearest;
  return std::abs(*nearest - t) < tolerance ? *nearest : t;
}

double adjust_param_close_to_knot(const double* knots, int count, double t, bool up) {
  const double* end = knots + std::max(count, 0);
  if (up) {
    const double* above = std::lower_bound(knots, end, t);
    return above == end ? t : *above;
  }
  const double* above = std::upper_bound(knots, end, t);
  return above == knots ? t : above[-1];
}

bool are_weights_rational(const kr::vector<double>& weights) {
  return std::ranges::adjacent_find(weights, std::not_equal_to()) != weights.end();
}

bool curve_weights_positive(const double* weights, int count) {
  return std::all_of(weights, weights + std::max(count, 0), [](double w) { return w > 0; });
}

}  // namespace krModelDefn
