#include "nqInternal/fitting/HeldEndsFit.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "krNQ/SplineBasis.h"
#include "nq/nq_curve.h"

// Banded normal equations. An end tangent ties the coordinates together, but only through one
// number, the length of its arm: the inner points are solved for arms of length 0 and for their
// response to each arm, which leaves two equations for the lengths (the Schur complement).

namespace nqi {
namespace {

bool allFinite(const double* x, size_t n) {
  return std::all_of(x, x + n, [](double value) { return std::isfinite(value); });
}

}  // namespace

bool solve(const HeldEndsFit& fit, nq_spline* s) {
  const int dim = s->dim, count = s->n + s->deg;
  // The points lo to hi - 1 are free; arm[end] is the point next to them.
  const int lo = fit.tangents[0] ? 2 : 1, hi = fit.tangents[1] ? count - 2 : count - 1;
  const int arm[] = {lo - 1, hi};
  if (s->rat || hi < lo || !nq_q_bs_mek(s) || !allFinite(fit.t, fit.n) ||
      !(*s->first->kn < *s->end->kn))
    return false;
  const krNQ::BandedFit banded(krNQ::SplineBasis(s), {fit.t, size_t(fit.n)},
                               {lo, count - hi, fit.fairing[0], fit.fairing[1]});

  // Columns: the coordinates, from the first end so that far-off models keep their digits; then
  // the response to a move of either arm's point.
  const int columns = dim + 2;
  std::vector<double> samples(size_t(fit.n) * columns), x(size_t(count) * columns);
  for (int i = 0; i < fit.n; ++i)
    nq_V_AmB(fit.points[i], fit.ends[0], &samples[size_t(i) * columns], dim);
  const auto row = [&](int i) { return &x[size_t(i) * columns]; };
  for (int i = hi; i < count; ++i) nq_V_AmB(fit.ends[1], fit.ends[0], row(i), dim);
  for (int end : {0, 1}) row(arm[end])[dim + end] = 1;
  if (!banded.solve(samples.data(), columns, x.data())) return false;

  // Along its tangent, nothing may pull on an arm's point.
  double A[2][2] = {{1, 0}, {0, 1}}, b[2] = {}, length[2];
  std::vector<double> left(columns);
  for (int end : {0, 1}) {
    const double* T = fit.tangents[end];
    if (!T) continue;
    banded.pull(arm[end], samples.data(), columns, x.data(), left.data());
    // Less than this share of its weight is rounding: the data does not decide the arm.
    if (!(-left[dim + end] > 1e-10 * banded.stiffness(arm[end]))) return false;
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
