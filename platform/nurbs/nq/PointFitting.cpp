#include <algorithm>
#include <cmath>

#include "nq/Ring.h"
#include "nq/nq_fit.h"
#include "nq/nq_surface.h"
#include "nqInternal/fitting/HeldEndsFit.h"
#include "nqInternal/fitting/KnotReduction.h"
#include "nqInternal/fitting/SampleFitting.h"

// Splines through and near to points.

namespace {

using nqi::Samples;
using nqi::SplineArrays;

constexpr int kOwnParameters = 3;
constexpr int kGiven = 2;  // an end derivative
constexpr int kMostDegree = 31;

// Parameters that grow by the distance of the points.
void byChordLength(Samples& s) {
  const int n = int(s.P.size()) / s.dim;
  s.t.assign(n, 0);
  for (int i = 1; i < n; ++i) s.t[i] = s.t[i - 1] + nq_v_dist(s.point(i - 1), s.point(i), s.dim);
}

bool read(const nq_cpl* list, int par, Samples& s) {
  if (!list || list->dim < 1) return false;
  s.dim = list->dim;
  for (const nq_cpt* p : nqi::Ring(list->first)) {
    if (!p->crd) return false;
    s.P.insert(s.P.end(), p->crd, p->crd + s.dim);
    s.t.push_back(p->t);
  }
  const size_t all = s.t.size();
  if (all < 2) return false;
  if (par != kOwnParameters) byChordLength(s);
  return tidy(s) && (par != kOwnParameters || s.t.size() == all);
}

nq_spline* finish(nq_spline* s, int* err) {
  if (err) *err = s ? 0 : -1;
  return s;
}

}  // namespace

nq_spline* nq_bs_cub_intp_cpl(const nq_cpl* points, const double* T0, int c0, const double* T1,
                              int c1, int par, int* err) {
  Samples s;
  if (!read(points, par, s)) return finish(nullptr, err);
  const double* const T[] = {c0 == kGiven ? T0 : nullptr, c1 == kGiven ? T1 : nullptr};
  return finish(nqi::make(nqi::interpolate(s, T)), err);
}

nq_spline* nq_bsp_cub_intp_cpl(const nq_cpl* points, int par, int* err) {
  Samples s;
  if (!read(points, par, s) || nq_v_dist(s.point(0), s.point(s.size() - 1), s.dim) > NQ_tol_dist)
    return finish(nullptr, err);
  std::copy_n(s.P.begin(), s.dim, s.P.end() - s.dim);
  return finish(nqi::make(nqi::interpolatePeriodic(s)), err);
}

nq_curve* nq_crv_cub_fit_cpl(const nq_cpl* points, double tol, const double* T0, int c0,
                             const double* T1, int c1, int par) {
  Samples s;
  if (!read(points, par, s)) return nullptr;
  nqi::FitOptions options;
  options.tol = tol > 0 ? tol : NQ_tol_dist;
  options.freeParameters = par != kOwnParameters;
  options.derivative[0] = c0 == kGiven ? T0 : nullptr;
  options.derivative[1] = c1 == kGiven ? T1 : nullptr;
  bool held;
  SplineArrays b = nqi::fit(s, options, &held);
  if (!held) {  // corners or noise: only the interpolant is sure to hold
    b = nqi::interpolate(s, options.derivative);
    nqi::removeKnots(b, options.tol);
  }
  b.form = -2;
  return nq_crv_bs(nqi::make(b));
}

nq_spline* nq_bs_fit_lsq_pts_dir(int dim, int deg, int n, double** pts, const double* t,
                                 double** dirs, double tol, double w, int spans, nq_spline* like,
                                 int* status) {
  const auto fail = [status] {
    if (status) *status = 1;
    return nullptr;
  };
  if (status && *status > 0) return nullptr;
  if (like && like->first) deg = like->deg;
  if (dim < 1 || deg < 1 || deg > kMostDegree || n < 2 || !pts) return fail();
  Samples s;
  s.dim = dim;
  nqi::FitOptions options;
  for (int i = 0; i < n; ++i) s.P.insert(s.P.end(), pts[i], pts[i] + dim);
  if (t)
    s.t.assign(t, t + n);
  else
    byChordLength(s);
  for (int i = 0; dirs && i < n; ++i) {
    s.T.resize(size_t(n) * dim);
    if (dirs[i]) nq_V_unit(dirs[i], &s.T[size_t(i) * dim], dim);
  }
  if (!tidy(s)) return fail();

  options.deg = deg;
  options.freeParameters = !t;
  options.tol = tol > 0 ? tol : NQ_tol_dist;
  const double t0 = s.t.front(), length = s.t.back() - t0;
  options.smooth = w > 0 ? w * 1e-4 * (n + 1) / (double(deg) * deg * length) : 0;
  if (like && like->first) {
    SplineArrays layout = nqi::load(like);
    nqi::mapTo(layout, t0, s.t.back());
    for (const nqi::KnotRun& run : nqi::knotRuns(layout)) options.breaks.push_back(run.t);
  } else {
    options.spans = std::clamp(spans, 1, n);
  }
  bool held;
  SplineArrays b = nqi::fit(s, options, &held);
  if (!held && status) *status = 1;
  b.form = -2;
  return nqi::make(b);
}

// ---- Refitting given splines

namespace {

constexpr int kFirst = 1, kSecond = 2;

// An end tangent that came out reversed is turned by moving its point to the middle of its
// neighbours, unless the next one lies behind as well.
void turnTangent(double* P0, double* P1, const double* P2, const double* T, int dim) {
  if (nq_v_difdot(P1, P0, T, dim) <= 0 && nq_v_difdot(P2, P0, T, dim) >= 0)
    nq_V_mid(P0, P2, P1, dim);
}

// The first derivative jumps at t.
bool isCorner(const SplineArrays& b, double t) {
  const auto derivative = [&](int side) {
    std::vector<double> homogeneous(2 * b.stride()), all(2 * b.dim);
    nqi::eval(b, t, side, 1, homogeneous.data());
    if (b.rat)
      nqi::dehomogenise(b.dim, 1, homogeneous.data(), all.data());
    else
      all = homogeneous;
    return std::vector<double>(all.begin() + b.dim, all.end());
  };
  const std::vector<double> left = derivative(-1), right = derivative(1);
  const double size = nq_v_len(left.data(), b.dim) + nq_v_len(right.data(), b.dim);
  return nq_v_dist(left.data(), right.data(), b.dim) > 1e-6 * size;
}

}  // namespace

namespace {

// For any spline and with ends that may be null. The status of the system.
int solveAsSystem(const nqi::HeldEndsFit& fit, nq_spline* s) {
  const double d[] = {*s->first->kn, *s->end->kn};
  int status = 0;
  nq_mvls* system = nq_mvls_ob(s, !fit.tangents[0] && !fit.tangents[1], &status);
  // Where the curve doesn't end in a control point, as a periodic one, a condition holds it.
  const bool clamped[] = {nq_q_bs_msek(s, 0) == 1, nq_q_bs_msek(s, 1) == 1};
  for (int end : {0, 1}) {
    if (!fit.ends[end] || !clamped[end]) continue;
    const int ij[] = {end ? s->n + s->deg - 1 : 0, 0};
    nq_V_copy(fit.ends[end], end ? nq_cnd_bs_right(s)->crd : s->first->crd, s->dim);
    nq_mvls_con_mx(system, 0, ij, &status);
  }
  nq_mvls_fix(system, &status);
  for (int end : {0, 1}) {
    if (fit.ends[end] && !clamped[end]) nq_mvls_at_pt_h(system, 0, d + end, fit.ends[end], &status);
    if (fit.tangents[end])
      nq_mvls_parallel_h(system, 0, d + end, &kFirst, fit.tangents[end], &status);
  }

  const std::vector<double> zero(s->dim);
  nq_haze haze;
  double at, h;
  const auto [w1, w2] = fit.fairing;
  if (w1 > 0 || w2 > 0)
    for (nq_haze_bs_init(s, s->deg, 1, &haze); nq_haze_bs(&haze, &at, &h);) {
      if (w1 > 0) nq_mvls_sc_dp(system, 0, 1, &at, &kFirst, zero.data(), h * w1, &status);
      if (w2 > 0) nq_mvls_sc_dp(system, 0, 1, &at, &kSecond, zero.data(), h * w2, &status);
    }
  for (int i = 0; i < fit.n; ++i)
    nq_mvls_at_pt_s(system, 0, fit.t + i, nullptr, fit.points[i], 1, &status);
  nq_mvls_solve(system, &status);
  nq_mvls_db(&system);
  return status;
}

}  // namespace

int nq_bs_lsq_fit_1(nq_spline* s, int n, double** pts, const double* t, const double* P0,
                    const double* T0, const double* P1, const double* T1, double w1, double w2) {
  double d[2];
  if (!s || nq_domain(s, d) != 0 || n < 1 || !pts || !t) return 1;
  const int m = s->deg, dim = s->dim;
  if (m == 1) T0 = T1 = nullptr;
  const double share = 1e-4 * (n + 1) / (double(m) * m * (d[1] - d[0]));
  const nqi::HeldEndsFit fit{n,        pts,      t,
                             {P0, P1}, {T0, T1}, {w1 * share, m > 1 ? w2 * share / m : 0}};
  if (!P0 || !P1 || std::find(pts, pts + n, nullptr) != pts + n || !nqi::solve(fit, s))
    if (const int status = solveAsSystem(fit, s); status > 0) return status;

  if (m > 1 && s->n > 1) {
    nq_cnd *first = s->first, *end = nq_cnd_bs_right(s);
    if (T0 && nq_q_bs_msek(s, 0))
      turnTangent(first->crd, first->next->crd, first->next->next->crd, T0, dim);
    if (T1 && nq_q_bs_msek(s, 1)) {
      std::vector<double> back(dim);
      nq_V_neg(T1, back.data(), dim);
      turnTangent(end->crd, end->prev->crd, end->prev->prev->crd, back.data(), dim);
    }
  }
  return 0;
}

int nq_bs_cmp_lsq_fit_cmp_bs(int n, nq_spline** src, double tol, nq_spline** target) {
  double d[2];
  if (n < 1 || !src || !target || nq_domain(*target, d) != 0 || !(d[0] < d[1])) return -1;
  for (int i = 0; i < n; ++i)
    if (!src[i] || !src[i]->first || src[i]->dim != (*target)->dim) return -1;
  SplineArrays source = nqi::load(src[0]);
  for (int i = 1; i < n; ++i) nqi::join(source, nqi::load(src[i]));
  nqi::mapTo(source, d[0], d[1]);

  // Beside the target's own knots corners need theirs, and other joints are good places for one.
  const int deg = (*target)->deg;
  std::vector<nqi::KnotRun> runs = nqi::knotRuns(nqi::load(*target));
  for (const nqi::KnotRun& run : nqi::knotRuns(source)) {
    if (run.mult < 2 || run.t <= d[0] + NQ_tol_knot || run.t >= d[1] - NQ_tol_knot) continue;
    const int mult = isCorner(source, run.t) ? deg : 1;
    auto at = std::lower_bound(runs.begin(), runs.end(), run.t - NQ_tol_knot,
                               [](const nqi::KnotRun& a, double t) { return a.t < t; });
    if (at->t > run.t + NQ_tol_knot) at = runs.insert(at, {run.t, mult});
    at->mult = std::max(at->mult, mult);
  }
  if (!(tol > 0)) tol = NQ_tol_dist;
  SplineArrays result;
  const int most = int(runs.size()) + 2000;
  const bool held = nqi::approximate(source, deg, std::move(runs), tol, most, result);
  result.form = -2;
  nqi::store(*target, result);
  return held ? 0 : 1;
}

nq_spline* nq_bs_hrm_intp(int n, int k, int dim, const double* t, double*** a) {
  const int deg = 2 * k + 1;
  if (n < 2 || k < 0 || deg > kMostDegree || dim < 1 || !t || !a) return nullptr;
  for (int i = 0; i < n; ++i)
    if (!a[i] || !std::isfinite(t[i]) || (i && !(t[i] - t[i - 1] > NQ_tol_knot))) return nullptr;
  SplineArrays b{dim, deg, (n - 2) * (k + 1) + 1, 0, -2, {}, {}};
  b.t.assign(k, t[0]);
  for (int i = 0; i < n; ++i) b.t.insert(b.t.end(), k + 1, t[i]);
  b.t.insert(b.t.end(), k, t[n - 1]);
  // Each knot has k + 1 points, which belong to its copies and k copies of the knots beside it.
  std::vector<double> x(k), point(dim);
  for (int i = 0; i < n; ++i)
    for (int j = 0; j <= k; ++j) {
      for (int r = 0; r < k; ++r)
        x[r] = t[r < k - j ? std::max(i - 1, 0) : std::min(i + 1, n - 1)] - t[i];
      nqi::blossomAt(dim, deg, a[i], x.data(), k, point.data());
      b.P.insert(b.P.end(), point.begin(), point.end());
    }
  return nqi::make(b);
}
