/*
 * Converts between the derivatives at the start of a clamped spline and its first four control
 * points, for curves and for the rows of a surface next to its edge 0. Both constructors gather
 * knot distances and weights for set(), whose factors pointsFor() and derivativesOf() apply in
 * opposite directions. CurveEnd edits a copy of a curve, so the original changes only in
 * writeTo().
 */
#include "modeldefn/surfalign/rows/EndFactors.h"

#include "modeldefn/surfalign/rows/ControlPointRows.h"

// A control point is the curve's blossom at its knots, which gives the factors of a polynomial
// spline. They hold for the weights and for the weighted points of a rational one, and the product
// rule leads from there to the curve itself.

namespace surfalign {

EndFactors::EndFactors(const nq_spline* spline) {
  int degree, unused;
  std::array<double, 3> knots;
  zs_bs_start_deriv_factors(spline, &degree, &unused, &unused, &knots[0], &knots[1], &knots[2]);
  std::array<double, 4> weights{1, 1, 1, 1};
  const nq_cnd* node = spline->first;
  for (int i = 0; spline->rat && node && i < 4; ++i, node = node->next)
    weights[i] = node->crd[spline->dim];
  set(degree, knots, weights);
}

EndFactors::EndFactors(const nq_surface* surface, const std::array<double, 4>& weights) {
  std::array<double, 3> knots{};
  const nq_snd* node = surface->first->nv;
  for (int i = 0; node && i < 3; ++i, node = node->nv) knots[i] = *node->kv - *surface->first->kv;
  set(surface->degv, knots, weights);
}

void EndFactors::set(int degree, const std::array<double, 3>& knots,
                     const std::array<double, 4>& weights) {
  const double m = degree;
  const auto [d1, d2, d3] = knots;
  // Only ratios to the first weight count, so four equal weights of 2 give the polynomial factors.
  const auto weight = [&](int i) { return weights[i] / weights[0]; };

  const double c11 = d1 / m;
  k11 = c11 / weight(1);
  // Leaves the higher factors at 0 and keeps m - 1 from becoming a zero divisor; the return for
  // degree 2 does the same for m - 2.
  if (degree < 2) return;

  const double c21 = (d1 + d2) / m, c22 = d1 * d2 / (m * (m - 1));
  const double slope = (weight(1) - 1) / c11;  // of the weight
  k21 = (c21 + 2 * slope * c22) / weight(2);
  k22 = c22 / weight(2);
  if (degree < 3) return;

  // A cubic with one span on [0, 1] has d1 = d2 = d3 = 1, so equal weights give k31 = 1, k32 = 1/2
  // and k33 = 1/6, the Taylor coefficients for the far end.
  const double c31 = (d1 + d2 + d3) / m, c32 = (d1 * d2 + d1 * d3 + d2 * d3) / (m * (m - 1));
  const double c33 = c22 * d3 / (m - 2);
  const double bend = (weight(2) - 1 - c21 * slope) / c22;
  k31 = (c31 + 2 * slope * c32 + 3 * bend * c33) / weight(3);
  k32 = (c32 + 3 * slope * c33) / weight(3);
  k33 = c33 / weight(3);
}

Column EndFactors::pointsFor(const Derivatives& d) const {
  return {{d[0], d[0] + k11 * d[1], d[0] + k21 * d[1] + k22 * d[2],
           d[0] + k31 * d[1] + k32 * d[2] + k33 * d[3]}};
}

// Solves the arm equations from the first to the third, since each derivative needs those of lower
// order.
Derivatives EndFactors::derivativesOf(const Column& column) const {
  Derivatives d{column[0], column.arm(1) / k11};
  if (k22 != 0) d[2] = (column.arm(2) - k21 * d[1]) / k22;
  if (k33 != 0) d[3] = (column.arm(3) - k31 * d[1] - k32 * d[2]) / k33;
  return d;
}

Column firstColumnOf(const nq_spline* spline) {
  Column column;
  const nq_cnd* node = spline->first;
  for (Vec& point : column) {
    point = Vec(node->crd);
    if (node->next) node = node->next;
  }
  return column;
}

Column columnOf(const ControlNet& net, int i) {
  Column column;
  for (int j = 0; j < 4; ++j) column[j] = net.point(i, std::min(j, net.count(1) - 1));
  return column;
}

EndFactors factorsOf(const nq_surface* surface, const ControlNet& net, int i) {
  std::array<double, 4> weights;
  for (int j = 0; j < 4; ++j) weights[j] = net.weight(i, std::min(j, net.count(1) - 1));
  return {surface, weights};
}

// Stops at the net's last row, so the repeated points of a short column are not written.
void setColumn(const ControlNet& net, int i, const Column& column, int lastDepth) {
  for (int j = 0; j <= lastDepth && j < net.count(1); ++j) store(column[j], net.at(i, j));
}

CurveEnd::CurveEnd(const nq_spline* curve, int end) : m_curve(nq_bs_copy(curve)), m_reversed(end) {
  if (!nq_q_bs_mek(m_curve)) nq_bs_mek(m_curve, 0);
  if (m_reversed) nq_bs_rev_dir(m_curve);
  nq_bs_chv_ln01(m_curve);
}

void CurveEnd::setPoints(const Column& column, int lastDepth) {
  setControlPoints(m_curve, std::span(column).first(lastDepth + 1));
}

// Clamps the original as the copy was, so that their points correspond one to one. With end 1 the
// copy's first point is the original's last. Only points go back, not the copy's knots.
void CurveEnd::writeTo(nq_spline* original) const {
  if (!nq_q_bs_mek(original)) nq_bs_mek(original, 0);
  std::vector<Vec> points = controlPoints(m_curve);
  if (m_reversed) std::ranges::reverse(points);
  setControlPoints(original, points);
}

}  // namespace surfalign
