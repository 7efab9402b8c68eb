#pragma once

#include <cstdio>

#include "nq/nq_records.h"
#include "nq/nq_vector.h"

// Splines and curves. "New" objects are the caller's, to be freed with nq_delete; builders return
// null on failure. Unless told otherwise, objects are changed in place and 0 means done. "Eats":
// the function takes the object over. A parameter without a name is not read: pass 0 or null.
//
// An `int* status` tells of a chain of calls whether one failed, so set it to 0 before the first:
// after a failure, which makes it positive, the next ones may do nothing, and success may leave it
// as it was. An `int* err` is only written. Both may be null.

// ---- Objects of any kind

// [t0, t1] of a spline, curve or trimming edge, (umin, vmin, umax, vmax) of a surface or face.
int nq_domain(const nq_ob* ob, double* d);
int nq_count(const nq_ob* ob);                   // parts of an object, 0 for null
nq_ob* nq_index(const nq_ob* ob, int i);         // part i from 0, null outside
int nq_compare(const nq_ob* a, const nq_ob* b);  // 0 when equal within the tolerances, else 1

// Affine maps of all geometry in space; rows, the last column is the translation.
int nq_transform(nq_ob* ob, const double m[3][4]);
int nq_transform_4x4(nq_ob* ob, const double* m);
int nq_translate(nq_ob* ob, const double* v);
int nq_rotate(nq_ob* ob, const double* P, const double* axis, double degrees);
int nq_scale(nq_ob* ob, const double* P, double f);

// One object as a text record that ends itself. Reading it back is exact; null for bad input.
int nq_write(const nq_ob* ob, FILE* file);
nq_ob* nq_read(FILE* file);
// Little-endian values; the number of values written or read.
int nq_fwrite_ints(const int* values, int n, FILE* file);
int nq_fwrite_doubles(const double* values, int n, FILE* file);
int nq_fread_ints(int* values, int n, FILE* file);
int nq_fread_doubles(double* values, int n, FILE* file);

// ---- Building splines

// Control points 0, weights 1, knots 0, 1 ... n; callers then write `*node->kn` from `first` to
// `end`. Form 2 gives a periodic knot vector, else both ends are clamped. `kn` has no effect.
nq_spline* nq_bld_bs_kn(int dim, nq_spline* next, nq_spline* prev, int tag, int deg, int n, int rat,
                        int form, int kn);
nq_spline* nq_bld_bs(int dim, nq_spline* next, nq_spline* prev, int tag, int deg, int n, int rat);
// The knots, degree and form of `like`, polynomial, points 0.
nq_spline* nq_bld_bskn(const nq_spline* like, int dim, double eps);
// A spline of n + 2 deg - 1 knots; points 0.
nq_spline* nq_bs_array(int deg, int n, const double* knots, int dim);
// One span on [0, 1], points 0.
nq_spline* nq_Bez_get(int deg, int rat, int form, int dim = 1);
void nq_Bez_ret(nq_spline* s);
int nq_set_bs_unif_kn(nq_spline* s, double t0, double t1);

// Lines: P0 at t0, P1 at t1; or over [0, distance], [0, 1] when the points coincide.
nq_spline* nq_bs_line_t2pt(double t0, double t1, const double* P0, const double* P1, int dim);
nq_curve* nq_crv_line_t2pt(double t0, double t1, const double* P0, const double* P1, int dim);
nq_spline* nq_bs_line_2pt(const double* P0, const double* P1, int dim);
nq_curve* nq_crv_line_2pt(const double* P0, const double* P1, int dim);

// Exact circular arc about C, right-handed about N, angles in radians from the direction S - C. Its
// interval is its angle: in one curve with lines, give it its length by nq_bs_chv_ln.
nq_spline* nq_bs_carc_ang(const double* C, const double* N, double r, const double* S, double a0,
                          double a1, int dim);
nq_curve* nq_crv_carc_ang(const double* C, const double* N, double r, const double* S, double a0,
                          double a1, int dim);
// Exact arc from P0 to P1 that turns left-handed about N.
nq_spline* nq_bs_carc_radius(const double* P0, const double* P1, const double* C, const double* N,
                             double r, int dim, int* status);
// Full circle from P0 over P1, then P2; status 1 when they lie on a line.
nq_spline* nq_bs_cir_3pt(const double* P0, const double* P1, const double* P2, int dim,
                         int* status);
// The full circle of nq_bs_cir_3pt with parameter and angle less than 1e-4 apart.
nq_spline* nq_bs_arclen_cir_3pt(const double* P0, const double* P1, const double* P2, int dim,
                                int* status);
nq_curve* nq_crv_carc_3pt(const double* P0, const double* P1, const double* P2, int dim);
// Exact arc of C + A cos x + B sin x for x from a0 to a1.
nq_spline* nq_bs_ell(const double* C, const double* A, const double* B, double a0, double a1,
                     int dim, int* status);
// Exact arc, from P0 to P1, of the hyperbola C + a X cosh x + b Y sinh x.
nq_spline* nq_bs_hyper(const double* C, const double* Y, double b, const double* X, double a,
                       const double* P0, const double* P1, int dim);
// Exact arc, from P0 to P1, of the parabola with apex C, axis X and focal distance f.
nq_spline* nq_bs_parab(const double* C, const double* Y, const double* X, double f,
                       const double* P0, const double* P1, int dim);

// Polynomial approximations of arcs with equal spans.
struct nq_arc_place {
  double C[3], X[3], Y[3];
  int dim;
};
struct nq_arc_prec {
  double tol;
  int n;
};
void NQI_setArcPlacement(nq_arc_place* place, const double* C, const double* X, const double* Y,
                         int dim = 3);
void NQI_setArcPrecisionByTolerance(nq_arc_prec* precision, double tol);
void NQI_setArcPrecisionByNumSpans(nq_arc_prec* precision, int n);
int NQI_numSpansNeededForArc(double tol, int deg, double r, double angle);
// mode 0 arc, 1 closed, 2 periodic.
nq_spline* NQI_createArc(const nq_arc_place* place, const nq_arc_prec* precision, double r,
                         double a0, double a1, int deg, int mode);

// ---- Evaluation of splines and curves

// Output pointers may be null. At an inner knot the span behind it counts. Outside the domain the
// nearest end is evaluated and -1 returned; -1 likewise in a gap between the pieces of a curve.
int nq_eval1_0(double t, const nq_ob* c, double* P);
int nq_eval1_1(double t, const nq_ob* c, double* P, double* D1);
int nq_eval1_2(double t, const nq_ob* c, double* P, double* D1, double* D2);
// D[0] ... D[k-1] receive the orders 1 ... k; side -1 takes the limit from the left at knots.
int nq_eval1_n(double t, const nq_ob* c, int side, int k, double* P, double* const* D);
int nq_eval1_0tk(double t, const nq_ob* c, double* P, double* T, double* K);  // tangent, curvature
int nq_eval_crv_0(double t, const nq_curve* c, double* P);
void nq_set_pt_soe_bs(const nq_spline* s, int end, double* P);  // end 0 start, 1 end
void nq_set_pt_soe_crv(const nq_curve* c, int end, double* P);

// ---- Parameters and direction

// Linear maps of the interval; -1 and unchanged unless t0 < t1.
int nq_bs_chv_ln(nq_spline* s, double t0, double t1);
int nq_bs_chv_ln01(nq_spline* s);
int nq_crv_chv_ln(nq_curve* c, double t0, double t1);
// Shift to start at t0; the pieces of a curve are laid end to end.
int nq_bs_re_par(nq_spline* s, double t0);
int nq_crv_re_par(nq_curve* c, double t0);
// Reverse: [a, b] becomes [-b, -a].
int nq_bs_rev_dir(nq_spline* s);
int nq_bs_dir_rev(nq_spline* s);
int nq_crv_rev_dir(nq_curve* c);
int nq_crv_dir_rev(nq_curve* c);
// A periodic spline starts one node later; -1 when it is not periodic.
int nq_bsp_loop_right(nq_spline* s);

// ---- Knots and degree

// Raise the multiplicity at t to at least `mult`; the number of nodes added. Nodes keep their
// address, `cur` becomes the first node of the knot.
int nq_bs_add_knot(double t, int mult, nq_spline* s, double eps);
int nq_bs_add_kn(double t, int mult, nq_spline* s);
int nq_bs_ins_kn(double t, int mult, nq_spline* s);
int nq_bs_Bez_spans(nq_spline* s);
// The span at `cur` on its own interval; fills and returns `reuse` when given.
nq_spline* nq_bs_sp_to_Bez(const nq_spline* s, nq_spline* reuse);
// One span: keep the part [0, s] or [s, 1], a fraction; the knots stay as they were.
int nq_Bez01_spl_l(double s, nq_spline* b);
int nq_Bez01_spl_r(double s, nq_spline* b);
int nq_bs_pow_to_Bez(nq_spline* s);           // one span: power coefficients become control points
nq_spline* nq_bs_deg_up(const nq_spline* s);  // new, degree one higher
nq_spline* nq_bs_Bez_up_deg(nq_spline* s);    // one span, in place, returned
int nq_set_deg_bs(nq_spline* s, int deg);     // lowering approximates within NQ_tol_dist
int nq_bs_mek(nq_spline* s, int end);         // clamp both ends (0), the start (1), the end (2)
int nq_q_bs_mek(const nq_spline* s);          // 1 when both ends are clamped
int nq_q_bs_msek(const nq_spline* s, int end);  // the same for the start (0) or end (1)
// Remove inner knots that the curve does not need within tol; the number removed.
int nq_bs_rem_kn_red(nq_spline* s, double tol);
nq_spline* nq_bs_refit_simple_kn(const nq_spline* s, int deg, double tol, int* err);
int nq_n_sp_in_bs(const nq_spline* s);  // non-empty spans
int nq_n_sp_in_crv(const nq_curve* c);
int nq_q_bs_at_knot(double t, const nq_spline* s);
// 1 when both spans at this knot are one polynomial, 0 at a real break.
int nq_mono_poly_multi_internal_knot(const nq_cnd* node, const nq_spline* s);
nq_cnd* nq_cnd_bs_right(const nq_spline* s);  // node of the last control point
nq_cnd* NQI_getLastNode(const nq_spline* s);
void nq_db_cnd(nq_cnd* node, int width);  // unlink one node; the caller lowers n

// Making two splines alike.
int nq_bs_kn_refine_eps(nq_spline* a, nq_spline* b, double eps);     // the same distinct knots
int nq_bs_knmlt_compat_eps(nq_spline* a, nq_spline* b, double eps);  // and multiplicities
// Degree, weights and knots; b is mapped onto a's interval.
int nq_bs_compat_eps(nq_spline* a, nq_spline* b, double epsk, double eps);
int nq_bs_compat(nq_spline* a, nq_spline* b);

int nq_bs_dim_up(nq_spline* s, double v);   // one coordinate more, with value v
int nq_bs_dim_down(nq_spline* s, int dim);  // keep the first coordinates
int nq_crv_dim_down(nq_curve* c, int dim);
int nq_bs_make_rat(nq_spline* s);

// ---- Forms: 0 open, 1 closed, 2 periodic, -1 broken or empty

int nq_get_form_bs(nq_spline* s);  // classifies when not set
int nq_get_form_crv(nq_curve* c);
int nq_set_form_bs(nq_spline* s);  // classifies always
int nq_set_form_crv(nq_curve* c);
void nq_set_form_bs_value(nq_spline* s, int form);
void nq_set_form_crv_value(nq_curve* c, int form);
void nq_set_form_bs_invalid(nq_spline* s);
void nq_set_form_crv_invalid(nq_curve* c);
int nq_q_bsp(const nq_spline* s, double epsk, double eps);
int nq_q_bs_clsd(const nq_spline* s);

// ---- Cutting, extending, joining

// The part before t is new, s keeps the part after it. Null for t at the start, s itself for t at
// the end, both unchanged. The part before t is linked into the ring in front of s.
nq_spline* nq_bs_div(double t, nq_spline* s);
nq_curve* nq_crv_div(double t, nq_curve* c);  // two separate curves
void nq_bs_unlink(nq_spline* s);              // out of its ring; a ring of one afterwards
// Always new; null when less than NQ_tol_knot remains.
nq_spline* nq_bs_trim(double t0, double t1, const nq_spline* s);
nq_curve* nq_crv_trim(double t0, double t1, const nq_curve* c);
// Continue or cut the end span to t; -1 when t passes the next knot.
int nq_bs_xtd_left(nq_spline* s, double t);
int nq_bs_xtd_right(nq_spline* s, double t);

// Join b behind a; eats b.
int nq_bs_merge(nq_spline* a, nq_spline** b);
int nq_bs_merge_no_form(nq_spline* a, nq_spline** b);
int nq_bs_tmerge(nq_spline* a, nq_spline** b);
nq_curve* nq_bld_crv(int dim);
// New curve that eats the spline and the rest of its ring.
nq_curve* nq_crv_bs(nq_spline* s);
int NQI_convertToCurve(nq_spline* s, nq_curve** c);
int nq_crv_app_bs(nq_curve* c, nq_spline* s);  // eats the ring; shifted to start at the curve's end
void NQI_deleteCurveNotBs(nq_curve** c);       // leaves the pieces, each a ring of one
// New spline of all pieces. Pieces that do not meet give a ring of several splines.
nq_spline* nq_bs_crv(const nq_curve* c);
nq_spline* nq_bs_from_bsl(nq_spline* ring);  // merges a ring into its first member
int nq_crv_bs_merge(nq_curve* c, double t0);
int nq_crv_merge_bs_G1(nq_curve* c);                 // leaves corners
nq_curve* nq_crv_combine(nq_curve* a, nq_curve* b);  // new; a and b stay as empty curves
nq_spline* nq_bs_copy(const nq_spline* s);
nq_spline* nq_bsl_copy(const nq_spline* ring);
nq_curve* nq_crv_copy(const nq_curve* c);
// `to` takes the contents and keeps address, links and tag; `from` is left empty.
int nq_bs_transfer(nq_spline* from, nq_spline* to);
void nq_db_bs(nq_spline* s);
void nq_db_bs_loop(nq_spline* ring);

// Lists; all eat the curve, which may be null.
nq_crvl* nq_bld_crvl(nq_curve* c);
int nq_crvl_app_crv(nq_crvl* list, nq_curve* c);
nq_crvs* nq_bld_crvs(nq_crvs* next, nq_crvs* prev, nq_curve* c);
nq_crvl* nq_crvl_crv(nq_curve* c, double tol, int opt);  // one curve per smooth stretch
nq_curve* nq_crv_crvl(const nq_crvl* list);              // one curve of all pieces
nq_cpl* nq_bld_cpl(nq_cpt* first, nq_cpt* last, int n, int dim);
nq_cpll* nq_bld_cpl_l();
nq_cpt* nq_bld_cpt(nq_cpt* next, nq_cpt* prev, const double* P, int dim);
int nq_cpl_app_pt(nq_cpl* list, const double* P);
void nq_db_cpt(nq_cpt* point);  // unlinks and frees
// n entries of nvec vectors of three doubles, a[i][k], in one block for nq_dal_mem.
double*** nq_bld_sp_ary(int nvec, int n);

// ---- Arithmetic: new splines, polynomial operands only

nq_spline* nq_bs_plus_bs(const nq_spline* a, const nq_spline* b);
nq_spline* nq_bs_minus_bs(const nq_spline* a, const nq_spline* b);
nq_spline* nq_bs_times_c(const nq_spline* a, double c);
nq_spline* nq_bs_der(const nq_spline* a);
nq_spline* nq_bs_dot_bs(const nq_spline* a, const nq_spline* b);
// mode 1: scalar a times b, 3: cross product.
nq_spline* nq_bs_mult_bs(const nq_spline* a, const nq_spline* b, int mode, int = 0, int = 0,
                         int = 0);
int nq_q_bs_same(const nq_spline* a, const nq_spline* b, double eps);
int nq_q_bs2_G1(const nq_spline* a, const nq_spline* b);  // 1 when b leaves where a arrives

// ---- Measuring and searching

// Length within tol (0: within 1e-9 of the size); -1 on failure.
double nq_len_bs(const nq_spline* s, double tol, int* status);
double nq_len_crv(const nq_curve* c, double tol, int* status = nullptr);
// The point at arc length s, at a fraction of the length. Outputs may be null.
int nq_crvp_fs_bs(const nq_spline* c, double s, double tol, double* P, double* t);
int nq_crvp_fract_bs(const nq_spline* c, double f, double tol, double* P, double* t, double* len);
int nq_crvp_fract_crv(const nq_curve* c, double f, double tol, double* P, double* t);
// The closest point of the whole curve: 1 found, 0 not.
int nq_cls_pt_bs(const nq_spline* s, const double* P, double* t, int* status);
int nq_cls_pt_crv(const nq_curve* c, const double* P, double* t);
// The closest point as well, but 0 when done; opt 1 prefers the minimum that a search from *t
// finds.
int NQI_getClosestPoint(const nq_spline* s, const double* P, int opt, double* t);
int nq_md_pebs_pt_it(const double* P, const nq_tedge* edge, double* t);  // from *t
// Extreme of the distance near t1, t2: 0 common perpendicular, 1 at a domain end, -1 none.
int nq_extr_bs_bs_it(const nq_spline* a, const nq_spline* b, double* t1, double* t2);
// Inner parameters, rising, where the tangent's part along D changes its sign.
int nq_ext_dir_bs(const double* D, const nq_spline* s, nq_bs_pt** list, int* err);
void nq_db_bs_pt(nq_bs_pt* list);
// Crossing with a plane near t0, the ends continued; 0 found.
int nq_x_ebs_pln_it(const nq_spline* s, double t0, const double* P, const double* N, double tol,
                    double* t);
// First crossing with u = const: 1 found, 0 none.
int nq_x_bs_rayu_v(double u, const nq_spline* uv, double* v, double* t);
// Area to the left of the curve, closed by its chord, in the first two coordinates.
int nq_signed_area_crv(const nq_curve* c, int opt, double tol, double* area, int* status);
// New curve of the coordinates along U and V about O after projection along N.
nq_curve* nq_crv_proj_pln(const nq_curve* c, const double* O, const double* N, const double* U,
                          const double* V);
nq_spline* nq_sub_str_get(nq_spline* s, int what);  // its argument
// Halves the spans of a spline in Bezier form until parameter and arc length agree within 1 %.
int nq_bs_Bez_to_pc_al(nq_spline* sub, nq_spline* s, double* dev);

// Hits of two curves: all places where they come nearer than eps.
nq_ccxh* nq_bld_ccxh_eps(nq_curve* c1, nq_curve* c2, double eps, int opt);
int nq_x_crv_crv_eps(nq_ccxh* h);
int nq_clean_Hcc_eps1(nq_ccxh* h);  // drops hits that repeat one on either curve
int nq_clean_Hcc_eps2(nq_ccxh* h);  // keeps one hit per end of an overlap
int nq_improve_Hcc(nq_ccxh* h);
void nq_db_ccxh_eps(nq_ccxh* h);  // the curves stay

// ---- Curves on surfaces

// Iso-curves: u = const (dir 0), v = const (dir 1). `reuse` is filled and returned when given.
nq_spline* nq_bs_srf_u(double u, const nq_surface* s, nq_spline* reuse);
nq_spline* nq_bs_srf_v(double v, const nq_surface* s, nq_spline* reuse);
nq_spline* nq_bs_srf_u_v(int dir, double t, const nq_surface* s, nq_spline* reuse);
// The image of a curve in the parameter plane, within tol and on the same interval. ang 0: no
// bound.
nq_curve* nq_crv_fit_bs_uv(const nq_spline* uv, const nq_surface* s, double tol, double ang,
                           int* err);
nq_curve* nq_crv_srf_xyz_uv(const nq_surface* s, const nq_curve* uv, double tol, int* status);
// Edge 0 v = vmin, 1 u = umax, 2 v = vmax, 3 u = umin, counter-clockwise; in space or in (u, v).
nq_curve* nq_crv_srf_e(const nq_surface* s, int edge);
nq_curve* nq_crv_srf_uv_e(const nq_surface* s, int edge);
