#pragma once

#include "krNQ/Owned.h"
#include "modeldefn/fillet/records/Records.h"

// A fillet as one spline in u whose points are section vectors: its value at u is the control
// polygon of the cross-section there, over v from 0 to 1.

// Evaluates the section spline as a surface with Bezier sections: the point, partials up to the
// order and, from order 1 on, the unit normal. 0, or -1 for an order above 2 or a u outside.
// Outputs may be null.
int zs_msf_eval_bs_zs_srf(const nq_spline* bs, double u, double v, int order, double* S, double* Su,
                          double* Sv, double* Suu, double* Suv, double* Svv, double* N);
// The normal curvature across the rail at a side, positive towards `reference`. 0 or -1.
int zs_msf_bs_zs_srf_kN_ortho_rail(const nq_spline* bs, double u, int side, const double* reference,
                                   double* kN);

// The section spline as a new surface, with the header's knots across; null when these do not suit
// it.
nq_surface* zs_msf_fit_bs_to_srf(const zs_msf_header* header, const nq_spline* bs);
// Copies point k of each section vector into a row along u. 0, or 1 when the lengths differ.
int zs_msf_fit_copy_srf_row(nq_snd* row, const nq_spline* bs, int k);

namespace msf {

void raiseDegree(krNQ::OwnedSpline& spline, int degree);  // unless it has a higher one

}  // namespace msf
