#include <algorithm>
#include <cmath>
#include <utility>

#include "nq/nq_fit.h"
#include "nq/nq_surface.h"
#include "nqInternal/fitting/GaussRule.h"
#include "nqInternal/fitting/PointSystem.h"
#include "nqInternal/records/Allocation.h"
#include "nqInternal/splines/BasisFunctions.h"
#include "nqInternal/splines/SurfaceArrays.h"

// Least squares on control points as callers put them together, condition by condition.

namespace {

using nqi::PointSystem;
using Condition = PointSystem::Condition;

constexpr int kMostVectors = 10000;  // of a symbolic right-hand side; more would fill the memory

// Runs f, which returns a status, unless something has failed before.
template <class F>
void run(nq_mvls* system, int ob, int* status, F f) {
  if (status && *status > 0) return;
  const int result = system && ob == 0 ? f(*system->system) : 1;
  if (status && result) *status = result;
}
// Like run(): prepare() for what must come before the unknowns are settled, require() for what
// settles them.
template <class F>
void prepare(nq_mvls* system, int ob, int* status, F f) {
  run(system, ob, status, [&](PointSystem& s) { return s.numbered() ? 1 : f(s); });
}
template <class F>
void require(nq_mvls* system, int ob, int* status, F f) {
  run(system, ob, status, [&](PointSystem& s) {
    if (!s.numbered()) s.number();
    return f(s);
  });
}

bool finite(const double* V, int n) {
  return std::all_of(V, V + n, [](double x) { return std::isfinite(x); });
}

// The derivative equals V, or 0 when V is null. False when there are no such numbers.
bool equals(const PointSystem& s, double c, const double* t, const int* d, const double* V,
            Condition& out) {
  if (!t || !std::isfinite(c) || (V && !finite(V, s.dim()))) return false;
  out.value.assign(s.dim(), 0);
  if (V) std::copy_n(V, s.dim(), out.value.begin());
  return s.derivative(t, d, c, out.terms);
}

int demand(PointSystem& s, double c, const double* t, const int* d, const double* V) {
  Condition condition;
  return equals(s, c, t, d, V, condition) ? s.demand({&condition, 1}) : 1;
}
int wish(PointSystem& s, double c, const double* t, const int* d, const double* V, double w) {
  Condition condition;
  if (!(w >= 0) || !std::isfinite(w) || !equals(s, c, t, d, V, condition)) return 1;
  if (w == 0 || condition.terms.empty()) return 0;
  condition.weight = w;
  s.wish(std::move(condition));
  return 0;
}

// The derivative has no part across T: one condition for each direction of a basis of what is
// perpendicular to T, the columns of the reflection that turns an axis onto T.
int parallel(const PointSystem& s, const double* t, const int* d, const double* T, double w,
             std::vector<Condition>& out) {
  const int dim = s.dim();
  Condition condition;
  if (!T || !finite(T, dim) || !equals(s, 1, t, d, nullptr, condition)) return 1;
  std::vector<double> v(dim);
  if (!nq_V_unit_eps(T, v.data(), dim, 0)) return -1;
  v[0] += v[0] < 0 ? -1 : 1;
  const double f = 2 / nq_v_dot(v.data(), v.data(), dim);
  condition.weight = w;
  for (int k = 1; k < dim; ++k) {
    condition.along.assign(dim, 0);
    condition.along[k] = 1;
    nq_V_peq(-f * v[k], v.data(), condition.along.data(), dim);
    out.push_back(condition);
  }
  return 0;
}

// The derivative's product with N is `value`. A status.
int product(const PointSystem& s, const double* t, const int* d, const double* N, double value,
            Condition& condition) {
  const int dim = s.dim();
  if (!N || !finite(N, dim) || !std::isfinite(value) || !equals(s, 1, t, d, nullptr, condition))
    return 1;
  condition.along.resize(dim);
  if (!nq_V_unit_eps(N, condition.along.data(), dim, 0)) return -1;
  nq_V_aA(value / nq_v_len(N, dim), condition.along.data(), condition.value.data(), dim);
  return 0;
}

}  // namespace

nq_mvls* nq_mvls_ob(nq_ob* geom, int, int* status) {
  if (status && *status > 0) return nullptr;
  const int kind = nq_id_object(geom);
  double d[4];
  if ((kind != NQ_K_BS && kind != NQ_K_SRF) || nq_domain(geom, d) != 0) {
    if (status) *status = 1;
    return nullptr;
  }
  nq_mvls* system = nqi::allocate<nq_mvls>();
  system->kind = NQ_K_MVLS;
  system->system = new PointSystem(geom);
  return system;
}
void nq_mvls_db(nq_mvls** system) { nq_delete(system); }

int nq_mvls_aob_index(nq_mvls* system, const nq_ob* ob, int* status) {
  int index = -1;
  run(system, 0, status, [&](PointSystem& s) {
    if (s.geometry() != ob) return 1;
    return index = 0;
  });
  return index;
}

// ---- Unknowns

namespace {

int setHeld(PointSystem& s, const int* ij, bool held) {
  if (!ij) return 1;
  const int j = s.points(1) > 1 ? ij[1] : 0;
  if (ij[0] < 0 || ij[0] >= s.points(0) || j < 0 || j >= s.points(1)) return 1;
  s.hold(ij[0], j, held);
  return 0;
}

}  // namespace

void nq_mvls_con_mx(nq_mvls* system, int ob, const int* ij, int* status) {
  prepare(system, ob, status, [&](PointSystem& s) { return setHeld(s, ij, true); });
}
void nq_mvls_var_mx(nq_mvls* system, int ob, const int* ij, int* status) {
  prepare(system, ob, status, [&](PointSystem& s) { return setHeld(s, ij, false); });
}
void nq_mvls_con_mvs(nq_mvls* system, int ob, int* status) {
  prepare(system, ob, status, [](PointSystem& s) {
    s.holdRows(0, 0, s.points(0));
    return 0;
  });
}

void nq_mvls_con_srf_bnd_1(nq_mvls* system, int ob, int r0, int r1, int r2, int r3, int* status) {
  const int atMinimum[] = {r3, r0}, atMaximum[] = {r1, r2};
  prepare(system, ob, status, [&](PointSystem& s) {
    for (int dir : {0, 1}) {
      if (s.form(dir) == 2) continue;  // no boundary there
      s.holdRows(dir, 0, atMinimum[dir]);
      s.holdRows(dir, s.points(dir) - atMaximum[dir], s.points(dir));
    }
    return 0;
  });
}

void nq_mvls_eq_per(nq_mvls* system, int ob, int dir, int* status) {
  prepare(system, ob, status, [&](PointSystem& s) {
    if (dir < 0 || dir > 1 || s.points(dir) < 2) return 1;
    s.joinRows(dir, s.points(dir) - s.degree(dir), s.degree(dir));
    return 0;
  });
}

void nq_mvls_eq_wrap_bnd(nq_mvls* system, int ob, int dir, int rows, int* status) {
  prepare(system, ob, status, [&](PointSystem& s) {
    if (dir < 0 || dir > 1 || rows >= s.points(dir)) return 1;
    if (rows < 1) return -1;
    s.joinRows(dir, s.points(dir) - rows, rows);
    return 0;
  });
}

void nq_mvls_eq_srf_form_pole(nq_mvls* system, int ob, int* status) {
  prepare(system, ob, status, [&](PointSystem& s) {
    if (s.geometry()->kind != NQ_K_SRF) return -1;
    auto* surface = static_cast<nq_surface*>(s.geometry());
    if (surface->formu == -2 || surface->formv == -2) nq_set_formuv(surface);
    int result = -1;
    for (int dir : {0, 1}) {
      if (const int form = s.form(dir); form == 1 || form == 2) {
        const int rows = form == 2 ? s.degree(dir) : 1;
        s.joinRows(dir, s.points(dir) - rows, rows);
        result = 0;
      }
      const int poles = dir == 0 ? surface->poleu : surface->polev;
      if (poles & 1) s.joinEdge(dir, 0);
      if (poles & 2) s.joinEdge(dir, s.points(dir) - 1);
      if (poles & 3) result = 0;
    }
    return result;
  });
}

void nq_mvls_fix(nq_mvls* system, int* status) {
  require(system, 0, status, [](PointSystem&) { return 0; });
}
int nq_mvls_unused_hard_freedom(nq_mvls* system, int* status) {
  int freedom = 0;
  require(system, 0, status, [&](PointSystem& s) {
    freedom = s.freedoms();
    return 0;
  });
  return freedom;
}

// ---- Conditions

void nq_mvls_at_pt_h(nq_mvls* system, int ob, const double* t, const double* P, int* status) {
  nq_mvls_hc_dp(system, ob, 1, t, nullptr, P, status);
}
void nq_mvls_at_pt_s(nq_mvls* system, int ob, const double* t, const int* d, const double* P,
                     double w, int* status) {
  nq_mvls_sc_dp(system, ob, 1, t, d, P, w, status);
}
void nq_mvls_hc_dp(nq_mvls* system, int ob, double c, const double* t, const int* d,
                   const double* V, int* status) {
  require(system, ob, status, [&](PointSystem& s) { return demand(s, c, t, d, V); });
}
void nq_mvls_sc_dp(nq_mvls* system, int ob, double c, const double* t, const int* d,
                   const double* V, double w, int* status) {
  require(system, ob, status, [&](PointSystem& s) { return wish(s, c, t, d, V, w); });
}

void nq_mvls_parallel_h(nq_mvls* system, int ob, const double* t, const int* d, const double* T,
                        int* status) {
  require(system, ob, status, [&](PointSystem& s) {
    std::vector<Condition> all;
    const int result = parallel(s, t, d, T, 1, all);
    return result || all.empty() ? result : s.demand(all);
  });
}
void nq_mvls_parallel_s(nq_mvls* system, int ob, const double* t, const int* d, const double* T,
                        double w, int* status) {
  require(system, ob, status, [&](PointSystem& s) {
    std::vector<Condition> all;
    const int result = w >= 0 && std::isfinite(w) ? parallel(s, t, d, T, w, all) : 1;
    for (Condition& condition : all) s.wish(std::move(condition));
    return result;
  });
}
void nq_mvls_normal_h(nq_mvls* system, int ob, const double* t, const int* d, const double* N,
                      int* status) {
  nq_mvls_dot_h(system, ob, t, d, N, 0, status);
}
void nq_mvls_dot_h(nq_mvls* system, int ob, const double* t, const int* d, const double* N,
                   double value, int* status) {
  require(system, ob, status, [&](PointSystem& s) {
    Condition condition;
    const int result = product(s, t, d, N, value, condition);
    return result != 0 ? result : s.demand({&condition, 1});
  });
}
void nq_mvls_dot_s(nq_mvls* system, int ob, const double* t, const int* d, const double* N,
                   double value, double w, int* status) {
  require(system, ob, status, [&](PointSystem& s) {
    Condition condition;
    const int result = w >= 0 && std::isfinite(w) ? product(s, t, d, N, value, condition) : 1;
    condition.weight = w;
    if (result == 0) s.wish(std::move(condition));
    return result;
  });
}

void nq_mvls_peq_dPi(nq_mvls* system, double c, int ob, const double* t, const int* d, int,
                     int* status) {
  require(system, ob, status, [&](PointSystem& s) {
    return t && std::isfinite(c) && s.derivative(t, d, c, s.open.terms) ? 0 : 1;
  });
}
void nq_mvls_peq_sym(nq_mvls* system, double c, int var, int* status) {
  require(system, 0, status, [&](PointSystem& s) {
    if (var < 0 || var >= kMostVectors || !std::isfinite(c)) return 1;
    s.open.symbols.push_back({var, c});
    return 0;
  });
}
void nq_mvls_submit_hc(nq_mvls* system, int* status) {
  require(system, 0, status, [](PointSystem& s) {
    Condition condition = std::exchange(s.open, {});
    return s.demand({&condition, 1});
  });
}

void nq_mvls_haze_same(nq_mvls* system, int ob, double w, int* status) {
  require(system, ob, status, [&](PointSystem& s) {
    if (!(w >= 0) || !std::isfinite(w)) return 1;
    for (Condition& condition : s.rest()) {
      condition.weight = w;
      s.wish(std::move(condition));
    }
    return 0;
  });
}
void nq_haze_bs_smooth(nq_mvls* system, int ob, double w, int* status) {
  require(system, ob, status, [&](PointSystem& s) {
    if (s.geometry()->kind != NQ_K_BS) return 1;
    nq_haze haze;
    nq_haze_bs_init(static_cast<const nq_spline*>(s.geometry()), s.degree(0), 1, &haze);
    const int order = 1;
    double t, share;
    int result = 0;
    while (result == 0 && nq_haze_bs(&haze, &t, &share))
      result = wish(s, 1, &t, &order, nullptr, w * share);
    return result;
  });
}

void nq_mvls_zero(nq_mvls* system, int* status) {
  run(system, 0, status, [](PointSystem& s) {
    s.dropWishes();
    return 0;
  });
}
void nq_mvls_solve(nq_mvls* system, int* status) {
  require(system, 0, status, [](PointSystem& s) { return s.solve() ? 0 : 1; });
}

// ---- Symbolic right-hand sides

void nq_mvls_sym(nq_mvls* system, int* status) { nq_mvls_fix(system, status); }

void nq_mvls_solve_sym(nq_mvls* system, nq_mvls_mod** mod, int* status) {
  require(system, 0, status, [&](PointSystem& s) {
    auto response = mod ? s.solveSymbolic() : nullptr;
    if (!response) return 1;
    nq_delete(mod);
    *mod = nqi::allocate<nq_mvls_mod>();
    (*mod)->kind = NQ_K_MVLS_MOD;
    (*mod)->response = response.release();
    return 0;
  });
}

void nq_mvls_mod_init(nq_mvls_mod* mod, int, int* status) {
  if (status && *status > 0) return;
  if (mod)
    std::fill(mod->response->vectors.begin(), mod->response->vectors.end(), 0.0);
  else if (status)
    *status = 1;
}

void nq_mvls_mod_set(nq_mvls_mod* mod, int var, const double* V, int* status) {
  if (status && *status > 0) return;
  const int dim = mod ? mod->response->dim : 0;
  if (!mod || !V || var < 0 || size_t(var) * dim >= mod->response->vectors.size() ||
      !finite(V, dim)) {
    if (status) *status = 1;
    return;
  }
  PointSystem::Response& r = *mod->response;
  std::copy_n(V, dim, &r.vectors[size_t(var) * dim]);
  const double* row = r.rows.data();
  for (double* crd : r.points)
    for (int c = 0; c < dim; ++c) {
      crd[c] = *row++;
      for (double v : r.vectors) crd[c] += *row++ * v;
    }
  nq_boxdel(r.geometry);
}

void nq_mvls_mod_delete(nq_mvls_mod** mod) { nq_delete(mod); }

// ---- Samples

void nq_haze_bs_init(const nq_spline* s, int k, int, nq_haze* haze) {
  if (haze) *haze = {s, s ? s->first : nullptr, std::clamp(k, 1, 64), 0};
}
int nq_haze_bs(nq_haze* haze, double* t, double* w) {
  if (!haze || !haze->s || !haze->node) return 0;
  const nq_cnd* end = haze->s->end;
  while (haze->node != end && haze->node->kn == haze->node->next->kn) haze->node = haze->node->next;
  if (haze->node == end) return 0;
  const nqi::GaussRule& rule = nqi::gaussRule(haze->k);
  const double t0 = *haze->node->kn, h = *haze->node->next->kn - t0;
  if (t) *t = t0 + h * rule.x[haze->i];
  if (w) *w = h * rule.w[haze->i];
  if (++haze->i == haze->k) {
    haze->i = 0;
    haze->node = haze->node->next;
  }
  return 1;
}

// ---- Influence of control points

namespace {

void setAxis(nq_mvs* layout, int dir, int deg, int n, const std::vector<double>& t) {
  layout->deg[dir] = deg;
  layout->n[dir] = n;
  layout->kn[dir] = nq_al_dbl(int(t.size()));
  std::copy(t.begin(), t.end(), layout->kn[dir]);
}

}  // namespace

int nq_mvs_of_bs(const nq_spline* s, nq_mvs* layout) {
  if (!layout) return -1;
  *layout = {};
  if (!s || !s->first) return -1;
  setAxis(layout, 0, s->deg, s->n, nqi::load(s).t);
  return 0;
}
int nq_mvs_of_srf(const nq_surface* s, nq_mvs* layout) {
  if (!layout) return -1;
  *layout = {};
  if (!s || !s->first) return -1;
  const nqi::SurfaceArrays net = nqi::load(s);
  for (int dir : {0, 1}) setAxis(layout, dir, net.deg[dir], net.n[dir], net.t[dir]);
  return 0;
}
int nq_mvs_clean(nq_mvs* layout) {
  if (!layout) return -1;
  for (int dir : {0, 1})
    if (layout->kn[dir]) nq_dal_dbl(&layout->kn[dir], layout->n[dir] + 2 * layout->deg[dir] - 1);
  *layout = {};
  return 0;
}

int nq_mvs_cv_rank(const nq_mvs* layout, const double* t, int ob, int count, int range[2], int dir,
                   int* status) {
  const auto fail = [status] {
    if (status) *status = -1;
    return -1;
  };
  if (status && *status > 0) return -1;
  if (!layout || !t || !range || ob != 0 || dir < 0 || dir > 1 || !layout->kn[dir]) return fail();
  const int m = layout->deg[dir], n = layout->n[dir];
  const nqi::SplineArrays axis{0, m, n, 0, 0, {layout->kn[dir], layout->kn[dir] + n + 2 * m - 1},
                               {}};
  if (!(*t >= axis.start() - NQ_tol_knot && *t <= axis.end() + NQ_tol_knot)) return fail();
  const int k = nqi::span(axis, *t + NQ_tol_knot);
  if (k < 0) return fail();
  std::vector<double> N(m + 1);
  nqi::basis(m, &axis.t[k], std::clamp(*t, axis.knot(k), axis.knot(k + 1)), 0, N.data());

  count = std::clamp(count, 1, m + 1);
  double best = -1;
  for (int i = 0; i + count <= m + 1; ++i) {
    double sum = 0;
    for (int j = i; j < i + count; ++j) sum += N[j];
    if (sum <= best + 1e-12) continue;
    best = sum;
    range[0] = k + i;
    range[1] = k + i + count - 1;
  }
  return 0;
}
