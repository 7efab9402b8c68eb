#pragma once

#include "nq/nq_curve.h"

// Least squares and fitting of splines and surfaces.

// ---- Linear conditions on control points
//
// A system holds the control points of one spline or surface, which it solves in place. Functions
// do nothing when *status is positive on entry; they set it to a positive value on failure, to a
// negative one when there is nothing to do. `ob` is the index from nq_mvls_aob_index; t is one
// parameter or (u, v), d one derivative order or two, vectors have the object's dimension.

struct nq_mvls;
struct nq_mvls_mod;

nq_mvls* nq_mvls_ob(nq_ob* geom, int flag, int* status);
void nq_mvls_db(nq_mvls** system);
int nq_mvls_aob_index(nq_mvls* system, const nq_ob* ob, int* status);

// Which points are unknown; before nq_mvls_fix. All are at first.
void nq_mvls_con_mx(nq_mvls* system, int ob, const int* ij, int* status);  // hold one
void nq_mvls_var_mx(nq_mvls* system, int ob, const int* ij, int* status);  // free one again
void nq_mvls_con_mvs(nq_mvls* system, int ob, int* status);                // hold all
// Hold the outer rows of the boundaries v = vmin, u = umax, v = vmax, u = umin.
void nq_mvls_con_srf_bnd_1(nq_mvls* system, int ob, int r0, int r1, int r2, int r3, int* status);
void nq_mvls_eq_per(nq_mvls* system, int ob, int dir, int* status);
void nq_mvls_eq_wrap_bnd(nq_mvls* system, int ob, int dir, int rows, int* status);
void nq_mvls_eq_srf_form_pole(nq_mvls* system, int ob, int* status);
void nq_mvls_fix(nq_mvls* system, int* status);
int nq_mvls_unused_hard_freedom(nq_mvls* system, int* status);

// Hard (_h, _hc) and soft conditions. A hard one without free points gives status 2, one that
// depends on earlier ones 3; neither is taken.
void nq_mvls_at_pt_h(nq_mvls* system, int ob, const double* t, const double* P, int* status);
void nq_mvls_at_pt_s(nq_mvls* system, int ob, const double* t, const int* d, const double* P,
                     double w, int* status);
void nq_mvls_hc_dp(nq_mvls* system, int ob, double c, const double* t, const int* d,
                   const double* V, int* status);
void nq_mvls_sc_dp(nq_mvls* system, int ob, double c, const double* t, const int* d,
                   const double* V, double w, int* status);
void nq_mvls_parallel_h(nq_mvls* system, int ob, const double* t, const int* d, const double* T,
                        int* status);
void nq_mvls_parallel_s(nq_mvls* system, int ob, const double* t, const int* d, const double* T,
                        double w, int* status);
void nq_mvls_normal_h(nq_mvls* system, int ob, const double* t, const int* d, const double* N,
                      int* status);
// The derivative's product with N is `value`; nothing is asked of its other parts.
void nq_mvls_dot_h(nq_mvls* system, int ob, const double* t, const int* d, const double* N,
                   double value, int* status);
void nq_mvls_dot_s(nq_mvls* system, int ob, const double* t, const int* d, const double* N,
                   double value, double w, int* status);
// The open equation: sum of c times derivatives and c times symbolic vectors = 0, then submitted.
void nq_mvls_peq_dPi(nq_mvls* system, double c, int ob, const double* t, const int* d, int opt,
                     int* status);
void nq_mvls_peq_sym(nq_mvls* system, double c, int var, int* status);
void nq_mvls_submit_hc(nq_mvls* system, int* status);
void nq_mvls_haze_same(nq_mvls* system, int ob, double w, int* status);  // stay where they are
void nq_haze_bs_smooth(nq_mvls* system, int ob, double w, int* status);
void nq_mvls_zero(nq_mvls* system, int* status);  // drop the soft conditions
void nq_mvls_solve(nq_mvls* system, int* status);

// Solve once for symbolic right-hand sides; an update is then one product.
void nq_mvls_sym(nq_mvls* system, int* status);
void nq_mvls_solve_sym(nq_mvls* system, nq_mvls_mod** mod, int* status);
void nq_mvls_mod_init(nq_mvls_mod* mod, int opt, int* status);
void nq_mvls_mod_set(nq_mvls_mod* mod, int var, const double* V, int* status);
void nq_mvls_mod_delete(nq_mvls_mod** mod);

// Gauss points, k per non-empty span, whose weights add up to the interval's length.
struct nq_haze {
  const nq_spline* s;
  const nq_cnd* node;
  int k, i;
};
void nq_haze_bs_init(const nq_spline* s, int k, int mode, nq_haze* haze);
int nq_haze_bs(nq_haze* haze, double* t, double* w);  // 0 when none is left

// Layout of a spline or surface: which control points matter at a parameter.
struct nq_mvs {
  int deg[2], n[2];  // deg[1] is 0 for a spline
  double* kn[2];     // n + 2 deg - 1 knots each
};
int nq_mvs_of_bs(const nq_spline* s, nq_mvs* layout);
int nq_mvs_of_srf(const nq_surface* s, nq_mvs* layout);
int nq_mvs_clean(nq_mvs* layout);
int nq_mvs_cv_rank(const nq_mvs* layout, const double* t, int ob, int count, int range[2], int dir,
                   int* status);

// ---- Interpolation and fitting

// Refit the points of s to n points at parameters t. Ends and end tangent directions may be null;
// w1 and w2 weigh the first and second derivative.
int nq_bs_lsq_fit_1(nq_spline* s, int n, double** pts, const double* t, const double* P0,
                    const double* T0, const double* P1, const double* T1, double w1, double w2);
nq_spline* nq_bs_fit_lsq_pts_dir(int dim, int deg, int n, double** pts, const double* t,
                                 double** dirs, double tol, double w, int spans, nq_spline* like,
                                 int* status);
// Refit *target, which may be replaced, to the chain of n splines.
int nq_bs_cmp_lsq_fit_cmp_bs(int n, nq_spline** src, double tol, nq_spline** target);
// Degree 2k + 1 through a[i][0] with derivatives a[i][1] ... a[i][k] at t[i].
nq_spline* nq_bs_hrm_intp(int n, int k, int dim, const double* t, double*** a);
// Cubic with two continuous derivatives through the points. c 2: end derivative T, 3: that of the
// parabola through the last three points; par 0: chord length, 3: the points' own parameters.
nq_spline* nq_bs_cub_intp_cpl(const nq_cpl* points, const double* T0, int c0, const double* T1,
                              int c1, int par, int* err);
nq_spline* nq_bsp_cub_intp_cpl(const nq_cpl* points, int par, int* err);  // periodic
nq_curve* nq_crv_cub_fit_cpl(const nq_cpl* points, double tol, const double* T0, int c0,
                             const double* T1, int c1, int par);
// New cubic in space within tol of f at equal parameters. f gives a point and a tangent, of which
// only the direction counts; T may be null. Status 8 and null: f stays at one point. Status 1: tol
// was missed, the best curve is returned.
nq_spline* nq_bs_fit_pcrv(double t0, double t1,
                          int (*f)(double t, void* data, double* P, double* T), void* data,
                          double tol, int* status);
