#include <cmath>
#include <utility>

#include "nq/nq_curve.h"
#include "nqInternal/fitting/KnotReduction.h"
#include "nqInternal/records/Allocation.h"

// Fewer knots, lower degrees.

using nqi::KnotRun;
using nqi::SplineArrays;

int nq_bs_rem_kn_red(nq_spline* s, double tol) {
  if (!s || !s->first) return 0;
  SplineArrays b = nqi::load(s);
  const int removed = nqi::removeKnots(b, tol);
  if (removed) {
    if (b.form == 2) b.form = -2;
    nqi::store(s, b);
  }
  return removed;
}

namespace {

// Simple knots where the source has any.
bool refit(const SplineArrays& source, int deg, double tol, int most, SplineArrays& result) {
  if (!(source.start() < source.end())) return false;
  std::vector<KnotRun> runs = nqi::knotRuns(source);
  for (KnotRun& run : runs) run.mult = 1;
  return nqi::approximate(source, deg, std::move(runs), tol, most, result);
}

}  // namespace

nq_spline* nq_bs_refit_simple_kn(const nq_spline* s, int deg, double tol, int* err) {
  SplineArrays fitted;
  const bool done = s && s->first && deg >= 1 && refit(nqi::load(s), deg, tol, 200, fitted);
  if (err) *err = done ? 0 : -1;
  return done ? nqi::make(fitted) : nullptr;
}

int nq_set_deg_bs(nq_spline* s, int deg) {
  if (!s || !s->first || deg < 1) return -1;
  SplineArrays b = nqi::load(s);
  if (deg >= b.deg) {
    nqi::elevate(b, deg);
    nqi::store(s, b);
    return 0;
  }
  SplineArrays lower;
  refit(b, deg, NQ_tol_dist, 64, lower);
  if (lower.P.empty()) return -1;
  lower.form = -2;
  nqi::store(s, lower);
  return 0;
}

int nq_mono_poly_multi_internal_knot(const nq_cnd* node, const nq_spline* s) {
  if (!node || !s || !s->first) return 0;
  const SplineArrays b = nqi::load(s);
  const double t = *node->kn;
  if (!(t > b.start() + NQ_tol_knot && t < b.end() - NQ_tol_knot)) return 0;
  // How far the polynomials of both sides, continued, part within the neighbouring spans.
  const int m = b.deg, width = b.stride();
  nqi::Scratch<128> left((m + 1) * width), right((m + 1) * width);
  nqi::eval(b, t, -1, m, left);
  nqi::eval(b, t, 1, m, right);
  const int before = nqi::span(b, t, -1), behind = nqi::span(b, t, 1);
  const double h = std::max(t - b.knot(before), b.knot(behind + 1) - t);
  double size = 0;
  for (int i = before; i <= behind + m; ++i)
    for (int c = 0; c < width; ++c) size = std::max(size, std::abs(b.point(i)[c]));
  double reach = 1;
  for (int k = 1; k <= m; ++k) {
    reach *= h / k;
    for (int c = 0; c < width; ++c)
      if (std::abs(left[k * width + c] - right[k * width + c]) * reach > 1e-9 * size) return 0;
  }
  return 1;
}
