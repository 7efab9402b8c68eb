#pragma once

#include "nq/nq_records.h"

// Surfaces: evaluation, building, editing, closest points, pull-back.
//
// Edges: 0 v = vmin, 1 u = umax, 2 v = vmax, 3 u = umin. `dir`: 0 u, 1 v, but for nq_srf_div the
// other way round. Angles of revolution are in radians and left-handed about the axis. "New",
// "eats" and results are as in nq_curve.h.

// ---- Evaluation of a surface, a face or a procedural offset (up to first derivatives)

// Output pointers may be null. At an inner knot the span above counts. Outside the domain the
// nearest point is evaluated and -1 returned.
int nq_eval2_0(double u, double v, const nq_ob* s, double* P);
int nq_eval2_1(double u, double v, const nq_ob* s, double* P, double* Su, double* Sv);
int nq_eval2_2(double u, double v, const nq_ob* s, double* P, double* Su, double* Sv, double* Suu,
               double* Suv, double* Svv);
int nq_eval2_3(double u, double v, const nq_ob* s, double* P, double* Su, double* Sv, double* Suu,
               double* Suv, double* Svv, double* Suuu, double* Suuv, double* Suvv, double* Svvv);
// The normal Su x Sv, made unit with `unit` 1; its limit on a collapsed edge; -1 when there is
// none. A face's normal carries the face's `rev`.
int nq_eval2_0normal(double u, double v, const nq_ob* s, int unit, double* P, double* N);
int nq_eval2_1normal(double u, double v, const nq_ob* s, int unit, double* P, double* Su,
                     double* Sv, double* N);
// One-sided unit normal at a knot line; quadrant 1 (u+, v+), 2 (u-, v+), 3 (u-, v-), 4 (u+, v-).
int nq_eval2_normal(double u, double v, const nq_surface* s, int quadrant, double* N);
int nq_eval_srf_0_n(double u, double v, const nq_surface* s, double* P, double* N);

// Partials: d[i][j] i times by u, j times by v.
struct nq_D2 {
  int nu, nv;
  double d[6][6][3];
};
void nq_eval_bisp(double u, double v, int nu, int nv, const nq_surface* s, nq_D2* D);
void nq_init_spts1(nq_D2* D);  // orders 1, entries 0
void nq_init_spts2(nq_D2* D);
void nq_init_spts3(nq_D2* D);
void nq_init_spts4(nq_D2* D);
void nq_init_spts5(nq_D2* D);
int nq_D2_unit(const nq_D2* A, nq_D2* R);  // partials of A / |A|
void nq_D2_ApbB(const nq_D2* A, double b, const nq_D2* B, nq_D2* R);
// (u, v) of an edge at a parameter of its 3-D curve.
int nq_eval_te(double t, const nq_tedge* edge, double uv[2], int* status);

// ---- Curvature and steps in the parameter plane

int nq_curva_srf(double u, double v, const nq_surface* s, double* k1, double* k2);  // principal
// Normal curvature in the section whose plane has the normal B; the status is returned as well.
int nq_curva_srf_ns(const double* uv, const double* B, int, int flip, const nq_ob* s, double* k,
                    int* status);
// (a, b) with a Su + b Sv = V's part in the tangent plane, made unit; 1 done, 0 singular.
int nq_srf_dV_map_duv(const nq_surface* s, const double* V, double u, double v, double* a,
                      double* b);
int nq_srf_dV_map_duv_not_unitized(const nq_surface* s, const double* V, double u, double v,
                                   double* a, double* b);
// The unit (du, dv) of W from given partials, as by nq_srf_dV_map_duv; 0 done.
int nq_set_ssx_pdir(const double* W, const double* Su, const double* Sv, double* du, double* dv);

// Working records of a point that moves on a surface.
struct nq_sp1 {
  double* uv;  // the caller's
  double P[3], Pu[3], Pv[3], N[3];
};
struct nq_srfdat {
  const nq_surface* srf;
  int sign;
  nq_sp1* sp;
  double u0, u1, v0, v1;
};
void nq_set_sp1(nq_sp1* point, double* uv);
void nq_set_srfdat(nq_srfdat* data, const nq_surface* s, int sign, nq_sp1* point);
int nq_tanpl_duv(const nq_srfdat* data, const double* Q, double* duv);  // -1 singular
void nq_set_duv(nq_srfdat* data, const double* duv);

// ---- New surfaces

// Points 0, clamped knots 0, 1 ...; callers write knots node by node, then join equal ones.
nq_surface* nq_bld_srf(int dim, int nsu, int nsv, int degu, int degv, int rat);
void NQI_joinKnotPointersInU(nq_surface* s);
void NQI_joinKnotPointersInV(nq_surface* s);
// Points 0, the knots of a in u and of b in v.
nq_surface* nq_bld_srf_uv_bs(int dim, const nq_spline* a, const nq_spline* b);
nq_surface* nq_get_bi_Bez(int degu, int degv, int ratu, int ratv, int dim);
// The parallelogram with the sides P0 P1 along u and P0 P2 along v.
nq_surface* nq_srf_pln(const double* P0, const double* P1, const double* P2);
nq_surface* nq_srf_ipl(const double* P, const double* N, const nq_mmbox* box);
// A ruled surface from a at s0 to b at s1; `dir` is the ruling's direction.
nq_surface* nq_srf_rule(const nq_spline* a, const nq_spline* b, double s0, double s1, int dir);
nq_surface* nq_srf_extr_bs(const nq_spline* c, const double* D, double len, double v0, double v1);
nq_surface* nq_srf_sum(const nq_spline* a, const nq_spline* b);  // a(u) + b(v) - b(start)
// Coons surface. The first curve is v = vmin, the others are placed by their corners; d may be
// null.
nq_surface* nq_srf_4bs(const nq_spline* a, const nq_spline* b, const nq_spline* c,
                       const nq_spline* d);
// Coons surface of v = vmin, u = umax, v = vmax, u = umin; without d: v = vmin, v = vmax, u = umin.
int NQI_createBoundarySurface(const nq_spline* a, const nq_spline* b, const nq_spline* c,
                              const nq_spline* d, int, int, nq_surface** s);
nq_surface* nq_srf_tor(const double* C, const double* axis, double R, double r, int* err);
nq_surface* nq_srf_sph(const double* C, double R, int* err);  // u from pole to pole, v about z
// u the azimuth from E - C about N, from a0 to a1; v the angle from N, from p0 to p1.
nq_surface* nq_srf_sph_seg_fit(const double* C, double R, const double* N, const double* E,
                               double p0, double p1, double a0, double a1, double tol, int* status);
// Revolved profile: u along the profile, v the angle. Tolerance 0: exact and rational.
nq_surface* nq_srf_rev_seg_fit(const nq_spline* profile, const double* O, const double* D,
                               double a0, double a1, int, double tol, int* err);
nq_surface* nq_srf_arclen_rev_fit(const nq_spline* profile, const double* O, const double* D,
                                  double a0, int, int* err);
int NQI_createSurfaceRevolution(const nq_spline* profile, const double* O, const double* D,
                                double a0, double a1, double tol, int deg, int rat, int,
                                nq_surface** s);
// The offset, within tol of s + d N at equal parameters. Planes, cylinders, cones, spheres and tori
// are exact, and keep their weights unless it is to be polynomial.
nq_surface* nq_srf_offset(const nq_surface* s, double d, double tol, int polynomial, int* err);
nq_osrf* nq_srf_prc_off(const nq_surface* s, double d);
// Copy with a knot in the middle of each closed direction of one span; null when there is none.
nq_surface* nq_srf_avoid_closed_single_span(const nq_surface* s);
nq_surface* nq_srf_edge_dir(const nq_surface* s, int edge, double len);
nq_surface* nq_srf_parallel_ruled_srf(const nq_spline* c, double width, int, int);
nq_ob* nq_bld_pnt_set(int n, const double* P, const double* N, const double* uv, double w0,
                      double w1, double w2, double w3);
int nq_srf_from_psets_uv(int n, nq_ob** sets, const nq_surface* like, const int* opt,
                         nq_surface** s);

// ---- Editing in place

nq_surface* nq_srf_copy(const nq_surface* s);
int nq_srf_transfer(nq_surface* from, nq_surface* to);  // `to` keeps address and tag
int nq_srf_chv_lnu(nq_surface* s, double u0, double u1);
int nq_srf_chv_lnv(nq_surface* s, double v0, double v1);
int nq_srf_trns(nq_surface* s);       // exchange u and v
int nq_srf_rev_dir_u(nq_surface* s);  // [a, b] becomes [-b, -a]
int nq_srf_rev_dir_v(nq_surface* s);
int nq_srf_deg_up(nq_surface* s, int dir);
int nq_srf_deg_up_u(nq_surface* s);
int nq_srf_deg_up_v(nq_surface* s);
// Raise the multiplicity to `mult`; the number of knots added. Nodes keep their addresses.
int nq_srf_add_knu(double u, int mult, nq_surface* s, double eps);
int nq_srf_add_knv(double v, int mult, nq_surface* s, double eps);
int nq_srf_compat(nq_surface** a, nq_surface** b, int* status);
int nq_srf_crv_knots(nq_surface* s, const nq_spline* c, int dir);
int nq_srf_knmeu(double u0, double u1, nq_surface* s);
// *s keeps the part below t, *rest receives the part above. An empty part is null. dir 1 u, 0 v.
int nq_srf_div(double t, int dir, nq_surface** s, nq_surface** rest);
int nq_srf_mrg_u(nq_surface** a, nq_surface** b);  // eats b
int nq_srf_sub_trim(const double* lo, const double* hi, nq_surface* s);
nq_surface* nq_srf_sub_uvbox(const double* lo, const double* hi, const nq_surface* s);  // new
// Continue the end polynomial to a parameter.
int nq_srf_xtd_u_right(nq_surface* s, double u);
int nq_srf_xtd_u_left(nq_surface* s, double u);
int nq_srf_xtd_v_up(nq_surface* s, double v);
int nq_set_formuv(nq_surface* s);
int nq_set_poleuv(nq_surface* s);

nq_srfl* nq_bld_srfl(nq_surface* s);
int nq_srfl_app_srf(nq_srfl* list, nq_surface* s);
nq_srfs* nq_bld_srfs(nq_srfs* next, nq_srfs* prev, nq_surface* s);
void nq_db_srfs(nq_srfs* member);

// ---- Questions

int nq_dom_def_srf(const nq_surface* s, double* d);  // (umin, vmin, umax, vmax)
int nq_mlt_kn_srf(const nq_snd* node, int dir);
int nq_n_spu_in_srf(const nq_surface* s);
int nq_q_srf_mek_u(const nq_surface* s);  // 1 when both ends are clamped
int nq_q_srf_mek_v(const nq_surface* s);
int nq_q_srf_clsd_u(const nq_surface* s);  // 1 closed, 0 not, -2 closed and not clamped
int nq_q_srf_clsd_v(const nq_surface* s);
int nq_q_srf_clsd_u_eps(const nq_surface* s, double eps);
int nq_q_srf_clsd_v_eps(const nq_surface* s, double eps);
int nq_q_srf_sing(const nq_surface* s, int edge);
// 0 or the collapsed edges at uv: 1 umin, 2 umax, 4 vmin, 8 vmax.
int nq_q_srf_at_pole(const double* uv, const nq_surface* s);
void nq_q_seam_P(const nq_surface* s, const double* uv, int* onU, int* onV);
double nq_adjust_trim_srf_knot_down(double t, int dir, const nq_surface* s);
double nq_adjust_trim_srf_knot_up(double t, int dir, const nq_surface* s);
int nq_q_box_x_pln(const nq_mmbox* box, const double* P, const double* N);
// 2 |ka - kb| / (|ka| + |kb|); curvatures below `zero` or 1 / rmax count as 0.
double nq_q_vda_G2_deviation(double ka, double kb, double zero, double rmax, int mode, int* status);

// ---- Closest points

// opt 0: global; above 0: from the given parameter in at most opt steps, -1 when they end in no
// minimum. The nearest point may lie on the boundary.
int rma_clspt_srf(const nq_surface* s, const double* P, int opt, double* uv);
int rma_clspt_crv(const nq_ob* c, const double* P, int opt, double* t);

// ---- Pull-back and push-forward

// Callers derive from it to add data. The callbacks propose (u, v) and may be null.
struct nq_pullback {
  const nq_surface* srf;
  const nq_ob* crv;
  double tol;
  int (*refine)(const double* P, double* uv, nq_pullback* data);
  int (*guess)(const double* P, double* uv, nq_pullback* data);
};
void rma_pullback_record_init(nq_pullback* data, const nq_surface* s);
// `depth` is how often a stretch may be halved to keep the tolerance, 14 times at most. Where that
// is too little the curve misses it, which only a status of 2 tells.
int rma_pullback_guts(nq_pullback* data, double t0, const double* uv0, const double* T0, double t1,
                      const double* uv1, const double* T1, int depth, nq_spline** uv, int flag,
                      int* status);
int rma_pullback(const nq_ob* srf_or_face, const nq_ob* crv, double t0, const double* uv0,
                 const double* T0, double t1, const double* uv1, const double* T1, double tol,
                 int depth, nq_spline** uv);
int rma_pushforward(const nq_surface* s, const nq_ob* uvcrv, double t0, double t1, double tol,
                    int depth, nq_spline** crv);
int rma_improve_bs(nq_spline* uv, int, int, int, double tol);
int cwm_pullback_P_and_T(nq_pullback* data, const double* P, const double* T, double lo, double hi,
                         int atEnd, int hint, double* uv, double* duv);
int cwm_ensure_uv_on_proper_seam(nq_pullback* data, int atStart, double lo, double hi, double* uv);
