#include "nqInternal/fitting/HeldEndsFit.h"

#include <algorithm>
#include <cmath>

#include "nq/nq_fit.h"
#include "nqInternal/fitting/LeastSquares.h"
#include "nqInternal/splines/BasisFunctions.h"
#include "nqInternal/splines/SplineArrays.h"

// Banded normal equations. An end tangent ties the coordinates together, but only through one
// number, the length of its arm: the inner points are solved for arms of length 0 and for their
// response to each arm, which leaves two equations for the lengths (the Schur complement).

namespace nqi {
namespace {

// The normal equations of all control points, relative to the first end so that far-off models
// keep their digits.
class NormalEquations {
 public:
  NormalEquations(const HeldEndsFit& fit, const nq_spline* s)
      : m_layout(load(s)),
        m_width(s->deg + 1),
        m_band(size_t(m_layout.points()) * m_width),
        m_right(size_t(m_layout.points()) * s->dim),
        m_basis(3 * m_width) {
    std::vector<double> point(s->dim);
    for (int i = 0; i < fit.n; ++i) {
      const int first = evaluate(fit.t[i], 0);
      add(first, m_basis.data(), 1);
      nq_V_AmB(fit.points[i], fit.ends[0], point.data(), s->dim);
      for (int k = 0; k < m_width; ++k)
        nq_V_peq(m_basis[k], point.data(), right(first + k), s->dim);
    }
    for (int order = 1; order <= std::min(2, s->deg); ++order) {
      if (!(fit.fairing[order - 1] > 0)) continue;
      nq_haze haze;
      double t, weight;
      for (nq_haze_bs_init(s, s->deg, 1, &haze); nq_haze_bs(&haze, &t, &weight);)
        add(evaluate(t, order), &m_basis[order * m_width], weight * fit.fairing[order - 1]);
    }
  }

  double at(int i, int j) const {
    const int apart = std::abs(i - j);
    return apart < m_width ? m_band[size_t(std::min(i, j)) * m_width + apart] : 0;
  }
  double* right(int i) { return &m_right[size_t(i) * m_layout.dim]; }

 private:
  // Fills m_basis and returns the first control point that counts at t.
  int evaluate(double t, int order) {
    const int k = span(m_layout, t);
    basis(m_layout.deg, &m_layout.t[k], std::clamp(t, m_layout.knot(k), m_layout.knot(k + 1)),
          order, m_basis.data());
    return k;
  }
  void add(int first, const double* N, double weight) {
    for (int a = 0; a < m_width; ++a)
      for (int b = a; b < m_width; ++b)
        m_band[size_t(first + a) * m_width + b - a] += weight * N[a] * N[b];
  }

  SplineArrays m_layout;
  int m_width;
  std::vector<double> m_band, m_right, m_basis;
};

bool allFinite(const double* x, size_t n) {
  return std::all_of(x, x + n, [](double value) { return std::isfinite(value); });
}

}  // namespace

bool solve(const HeldEndsFit& fit, nq_spline* s) {
  const int m = s->deg, dim = s->dim, count = s->n + m;
  // The points lo to hi - 1 are free; arm[end] is the point next to them.
  const int lo = fit.tangents[0] ? 2 : 1, hi = fit.tangents[1] ? count - 2 : count - 1;
  const int arm[] = {lo - 1, hi};
  if (s->rat || hi < lo || !nq_q_bs_mek(s) || !allFinite(fit.t, fit.n) ||
      !(*s->first->kn < *s->end->kn))
    return false;
  NormalEquations normal(fit, s);

  // Columns: the coordinates, then the response to a move of either arm's point.
  const int columns = dim + 2;
  std::vector<double> x(size_t(count) * columns);
  const auto row = [&](int i) { return &x[size_t(i) * columns]; };
  for (int i = hi; i < count; ++i) nq_V_AmB(fit.ends[1], fit.ends[0], row(i), dim);
  for (int end : {0, 1}) row(arm[end])[dim + end] = 1;
  const auto residual = [&](int i, double* out) {
    std::fill_n(out, columns, 0.0);
    nq_V_copy(normal.right(i), out, dim);
    for (int j = std::max(i - m, 0); j <= std::min(i + m, count - 1); ++j)
      nq_V_peq(-normal.at(i, j), row(j), out, columns);
  };

  std::vector<int> first(hi - lo);
  for (int i = 0; i < hi - lo; ++i) first[i] = std::max(i - m, 0);
  Envelope matrix(first);
  std::vector<double> free(size_t(hi - lo) * columns);
  for (int i = 0; i < hi - lo; ++i) {
    for (int j = first[i]; j <= i; ++j) matrix.at(i, j) = normal.at(lo + i, lo + j);
    residual(lo + i, &free[size_t(i) * columns]);
  }
  if (!matrix.factorise()) return false;
  matrix.solve(free.data(), columns);
  std::ranges::copy(free, row(lo));

  // Along its tangent, no residual may be left at an arm's point.
  double A[2][2] = {{1, 0}, {0, 1}}, b[2] = {}, length[2];
  std::vector<double> left(columns);
  for (int end : {0, 1}) {
    const double* T = fit.tangents[end];
    if (!T) continue;
    residual(arm[end], left.data());
    // Less than this share of its weight is rounding: the data does not decide the arm.
    if (!(-left[dim + end] > 1e-10 * normal.at(arm[end], arm[end]))) return false;
    b[end] = nq_v_dot(left.data(), T, dim);
    for (int other : {0, 1})
      if (fit.tangents[other])
        A[end][other] = -left[dim + other] * nq_v_dot(T, fit.tangents[other], dim);
  }
  if (!nq_slv_2x2(A[0][0], A[0][1], A[1][0], A[1][1], b[0], b[1], &length[0], &length[1]))
    return false;
  for (int i = 0; i < count; ++i) {
    for (int end : {0, 1})
      if (fit.tangents[end])
        nq_V_peq(length[end] * row(i)[dim + end], fit.tangents[end], row(i), dim);
    nq_V_ApB(row(i), fit.ends[0], row(i), dim);
  }
  nq_V_copy(fit.ends[1], row(count - 1), dim);
  if (!allFinite(x.data(), x.size())) return false;

  int i = 0;
  for (nq_cnd* node = s->first; node; node = node->next) nq_V_copy(row(i++), node->crd, dim);
  nq_boxdel(s);
  if (s->form > 0) nq_set_form_bs_invalid(s);
  return true;
}

}  // namespace nqi
