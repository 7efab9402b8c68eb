#pragma once

#include "nq/nq_records.h"

// Shells, faces, boundaries and trimming edges. Builders eat what the new object owns and set the
// back links of the rings they are given. A parameter without a name is not read: pass 0 or null.

nq_shell* nq_bld_sh(nq_shell* next, nq_shell* prev, nq_ob* owner, int type, nq_face* faces);
nq_face* nq_bld_face(nq_face* next, nq_face* prev, nq_shell* shell, nq_surface* s, int rev, int act,
                     nq_boundary* bnd);
nq_boundary* nq_bld_bnd(nq_boundary* next, nq_boundary* prev, nq_face* face, int hole,
                        nq_tedge* edges);
// Links the twin both ways. When it is taken already, the new edge gets a curve of its own.
nq_tedge* nq_bld_te(nq_tedge* next, nq_tedge* prev, nq_boundary* bnd, nq_curve* crv, double tol,
                    int rev, int mate, int sing, nq_curve* pcrv, double ptol, nq_tedge* twin);

nq_face* nq_face_srf(nq_surface* s);  // with its natural boundary
nq_shell* nq_sh_face(nq_face* faces);
nq_face* nq_face_copy(const nq_face* face);
// A plane face within a loop whose pieces meet within 10 NQ_tol_dist, which is 0.0001; not 0 for
// others. The setCapSurface of a topology (PlanarCaps.h) takes wider gaps.
int NQI_createPlanarTrimSurface(const nq_curve* loop, nq_face** face, int);
// Sweep of ribs along one rail or two; u along the first rail, v along the rib. Between two rails
// each rib runs from the first to the second. It passes all ribs, of several at one place only one,
// with a crease at each. A fair hull has a curve through each of their control points instead.
nq_shell* nq_sh_ribs_2rail(const nq_curve* r1, const nq_curve* r2, int n, nq_curve** ribs,
                           int* status);
nq_curve* nq_edge_of_te(const nq_tedge* edge);  // its own or its twin's
nq_face* nq_face_of_te(const nq_tedge* edge);
nq_surface* nq_srf_of_face(const nq_face* face);
// Unlink and free one element; the last frees a ring of edges.
void nq_db_te(nq_tedge* edge);
void nq_db_bnd(nq_boundary* bnd);
void nq_db_face(nq_face* face);
void nq_db_tedl(nq_tedge** edges);
// Divides an edge, its (u, v) curve and its twin at the point P of parameter t of the 3-D curve; a
// pole, which has none, by its (u, v) curve. The new edge follows. Not 0 for a t at an end.
int nq_te_div_at_pt(double t, nq_tedge* edge, const double* P);

// ---- Orientation and repair

int nq_sh_flipnrm(nq_shell* shell);
int nq_bnd_dir_rev(nq_boundary* bnd);
int nq_sh_set_outer(nq_shell* shell);  // notes in its type whether it is wound outwards
int nq_set_bnd_mono(nq_boundary* bnd, int* status = nullptr);
int nq_face_sub_trim(nq_face* face);
int nq_face_sub_trim_natural(nq_face* face, int uFree, int vFree);
double nq_face_calc_tolerance(const nq_face* face, double least);
void nq_set_face_tol(nq_face* face, double tol, double ptol);
// Edges joined, 0 when none; then the face stays the caller's. Compares n + 1 points of edges.
int nq_sh_join_face_e(nq_shell* shell, nq_face* face, double tol, double, int, int n);
int nq_n_sh_null_twin(const nq_shell* shell, int);  // edges without a neighbour, except at poles

// ---- Points, areas, containment

// 3 inside, 2 near the boundary on its inner side, -2 on its outer side, -3 outside. Also the
// nearest edge and its parameter, null when farther than tol.
int nq_act_pt_face(const nq_face* face, const double* uv, double tol, nq_tedge** edge, double* t);
int nq_q_f_uv_act(const nq_face* face, const double* uv, int* status);  // status 0 exactly inside
int nq_bnd_active(const double* uv, const nq_boundary* bnd);
int nq_q_bnd_ins_bnd(const nq_boundary* a, const nq_boundary* b);  // a inside b
// 1 and a point well inside. Searched for on lines that lie `step` times the face's width apart;
// 0 stands for 0.1.
int nq_uv_f_act(const nq_face* face, double step, double* uv, int* err);
int nq_get_bnd_dir(const nq_boundary* bnd);  // 1 counter-clockwise, -1 clockwise, 0 not clear
int nq_q_bnd_type_x(const nq_boundary* bnd, int* err);  // 0 outer, 1 hole, -1 not clear
double nq_get_te_delta_area(const nq_curve* uv, int n);
int nq_q_te_sing(const nq_tedge* edge, int, int);
int nq_q_f_bnd_eq_srf(const nq_face* face);

// ---- Splitting

// Cuts the face along all pieces of a curve in (u, v), which nq_crv_combine puts together. `added`
// new faces follow it in its ring. Negative, or e1, e2 non-zero: failed and unchanged.
int nq_f_split_t(nq_face* face, nq_ob*, const nq_curve* uv, int, double tol, int, int* added,
                 int* e1, int* e2);
// The parts of a curve that lie in the face, a ring of edges; null when none. The curve is one in
// (u, v) or, with `is3d`, in space, of which only what is within `tol` of the surface counts.
nq_tedge* nq_pcrv_or_crv_to_tedls(const nq_face* face, const nq_curve* c, int is3d, double tol,
                                  int* status);
