#pragma once

#include <optional>

#include "modeldefn/fillet/Values.h"
#include "modeldefn/fillet/records/Records.h"

// The geometry of a fillet's sides. An entry's oriented normal points to where the fillet lies: it
// is the surface's own normal times the sign from zs_msf_get_fsrf.

// The face (null for a bare surface) and the surface of an entry. Returns the sign, from `flip`
// and the face's reversal; 0 and two nulls for any other object. Outputs may be null.
int zs_msf_get_fsrf(const zs_msf_multiSrf_srf* entry, nq_face** face, nq_surface** srf);
void zs_msf_get_srfobj_fsrf(nq_ob* object, nq_face** face, nq_surface** srf);
int zs_msf_set_srf_flip(const nq_face* face, int flip);  // 1 when the sign would be -1

// Point, partials, the oriented unit normal and its partials; -1 where there is no normal. Outputs
// may be null.
int zs_msf_obj_nrm_eval(const zs_msf_multiSrf_srf* entry, double u, double v, double* P, double* Su,
                        double* Sv, double* N, double* Nu, double* Nv);
int zs_msf_srf_nrm_derivs(const nq_surface* srf, int sign, double u, double v, double* P,
                          double* Su, double* Sv, double* N, double* Nu, double* Nv);

// Normal curvature along (du, dv), positive towards N; -1 when that is no direction.
int zs_msf_eval_normal_k(const double* N, const double* Su, const double* Sv, const double* Suu,
                         const double* Suv, const double* Svv, double du, double dv, double* k);
// Normal curvature along D in space, positive towards Nref.
int zs_msf_srf_kN_ortho_rail(const nq_ob* srf, double u, double v, const double* Nref,
                             const double* D, double* k);
// Normal curvature in the plane of three points, positive towards the oriented normal unless
// `flip`. Negative on failure.
int zs_msf_curva_srf_dir(int flip, const zs_msf_multiSrf_srf* entry, const double* uv,
                         const double* P0, const double* P1, const double* P2, double* k);

// The unit directions, in (u, v) and in space, in which the contacts of a rolling ball move. Its
// radius r changes by dr; O, O1 and O2 are the rail's point and derivatives. -1 when there are
// none, as between parallel sides.
int zs_msf_set_duv_dV(const nq_surface* srf0, int sign0, const double* uv0, const nq_surface* srf1,
                      int sign1, const double* uv1, double r, double dr, const double* O,
                      const double* O1, const double* O2, double* duv0, double* dir0, double* duv1,
                      double* dir1);

// 1 when uv lies in the face, or its point in space within tol of the boundary.
int zs_msf_f_uv_act(const nq_face* face, const double* uv, double tol);
// 1 and uv when it lies in the face, 0 and the nearest place of the boundary, -1 on failure.
int zs_msf_f_uv_to_bnd(const nq_face* face, const double* uv, double* uv_out);

// Finds the first entry of a side that passes within tol of the point or else the nearest foot of
// a perpendicular shorter than max_dist: 1 with entry and uv, else 0. With `use_hint` only *entry
// is searched, from uv, and both stay when nothing is found; without, they become null and -1.
int zs_msf_pt_to_multiSrf(const zs_msf_header* header, int side, const double* point, double tol,
                          double max_dist, int use_hint, zs_msf_multiSrf_srf** entry, double* uv);

// Newton's method for the point where a curve meets a surface, from t and uv. The number of steps;
// 0 when they do not meet within tol, or only more than maxStep from the given t.
int zs_msf_crv_srf_it(const nq_ob* crv, const nq_ob* srf, double* t, double* uv, double tol,
                      double maxStep, int maxIt);

// The mean lengths of the control net's rows.
void zs_msf_get_srf_len(const nq_surface* srf, double* lenU, double* lenV);

namespace msf {

nq_surface* surfaceOf(const zs_msf_multiSrf_srf* entry);  // null when it has none

// The oriented unit normal, its limit on a collapsed edge.
std::optional<Vector> orientedNormal(const zs_msf_multiSrf_srf* entry, const double* uv);

}  // namespace msf
