#pragma once

#include "nq/nq_records.h"

// Intersections of rays, curves and surfaces. 0 also when there are no hits.

struct nq_spa_tr;  // spatial tree of one surface, kept between calls

// line 0: only hits with t >= 0, 1: the whole line. Hits rise by |t|; `d` is the gap, 0 for a true
// crossing. *tree null: built and left there.
int nq_x_ray_srf_eps(const double* O, const double* D, const nq_surface* s, int line, double eps,
                     nq_spa_tr** tree, nq_ob** spare, nq_csx** hits);
// Hits by rising t into h->first, which is freed first. Where the curve runs along the surface,
// both ends of that stretch count.
int nq_x_crv_srf_eps(nq_csxh* h);
int nq_x_crv_srf_dat(nq_csxh* h, nq_spa_tr** tree);
void nq_db_csxdl_eps(nq_csx** hits);
void nq_spa_tr_del(nq_spa_tr* tree);

nq_ssxh* nq_bld_ssxh(nq_ob* s1, nq_ob* s2, nq_ob*, nq_ob*, nq_ob*, double tol);
int nq_x_srf_srf_eps(nq_ssxh* h, double tol, int, int, int* err);  // curves into h->crvs

// To drill a hole through a shell, take a cylinder without ends that is longer than the way. With
// each surface that it meets nq_xss_3cvs gives a cut, along which nq_f_split_t divides the face, by
// one curve of all pieces, and the cylinder's face. nq_db_face frees the discs, of which one on a
// seam has two halves, and nq_sh_join_face_e puts in the part of the cylinder between them. Give it
// ten times the cuts' tolerance: where holes cross at a small angle, their cuts end that far apart.

// Three curves that run together, in the direction N1 x N0; piece k is the same stretch in all.
// Curves end where either surface ends and where the surfaces touch in a point. One along which
// they touch is found when it reaches an edge; its direction is free. Parts that lie on each other
// give nothing. An edge that lies on the other surface within `tol` is a curve too, also where both
// end in it and go on smoothly; all that lies in the same zone of tolerance counts as that curve.
struct nq_xseg {
  nq_xseg *next, *prev;
  int id;
  nq_curve *crv, *uv0, *uv1;
};
struct nq_Hsegs {
  nq_ob *s0, *s1;
  // Pass 0. More makes the search look at places that only come near each other. It finds no more
  // there, and may take so long that it is given up: then -1, and curves are missing.
  double gap;
  double tol;  // of the curves
  int n;
  nq_xseg* first;
};
int nq_xss_3cvs(nq_Hsegs* segments);
void nq_db_Hsegs_contents(nq_Hsegs* segments);
nq_xseg* nq_bld_xss_crvseg(nq_xseg* next, nq_xseg* prev, int id, nq_curve* crv, nq_curve* uv0,
                           nq_curve* uv1);  // eats the curves

// The phases of nq_xss_3cvs in order, for callers that stop in between.
struct nq_Hspsp {
  void* work;
};
int nq_xss_tree_prep(nq_Hsegs* segments, nq_Hspsp* data);
int nq_xss_g_exbi_all(nq_Hsegs* segments, nq_Hspsp* data);
int nq_xss_db_ve(nq_Hsegs* segments, nq_Hspsp* data);
int nq_xss_dstrb_cnorm(nq_Hsegs* segments, nq_Hspsp* data);
int nq_xss_dstrb_exbi(nq_Hsegs* segments, nq_Hspsp* data);
int nq_xss_resolve(nq_Hsegs* segments, nq_Hspsp* data);
int nq_xss3_fit_segs(nq_Hsegs* segments, nq_Hspsp* data);
void nq_db_Hspsp_contents(nq_Hspsp* data);

// Crossings of the line u = const or v = const with a face's boundary, rising; free them with
// nq_dal_dbl.
int nq_x_bnd_rayu(double u, const nq_face* face, double tol, int* n, double** v);
int nq_x_bnd_rayv(double v, const nq_face* face, double tol, int* n, double** u);
