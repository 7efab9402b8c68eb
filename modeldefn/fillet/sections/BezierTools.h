#pragma once

#include "modeldefn/fillet/Values.h"
#include "modeldefn/fillet/records/Records.h"

// Evaluating and shaping the Bezier curve of a cross-section, of a degree n up to 7. Conditions
// are set at the start; for the other end, pass the points from there (zs_msf_xsection::point).
// A function that fails leaves the points as they were.

// The k-th derivative at t in [0, 1].
void zs_msf_eval_Bez_at_t(int n, int k, double t, const double* cvs, double* out);

// Loads the points into a spline with as many, and gives its point and unit tangent. Returns 0.
int zs_msf_xse_eval_with_bs(double t, nq_spline* bs, const double* cvs, double* P, double* T);
// The section as a new spline; a tube's and a profile's have their template's knots.
nq_spline* zs_msf_bs_from_xse(const zs_msf_header* header, const zs_msf_xsection* x);
// The section as one Bezier span in *crv, which is made when it is null or of another degree.
void zs_msf_xse_to_bez_crv(const zs_msf_xsection* x, nq_curve** crv);

// Moves CV2 across the tangent so that the curvature vector is k N. Returns 1.
int zs_msf_set_Bez_P2(int n, const double* N, const double* CV0, const double* CV1, double* CV2,
                      double k);
// Moves CV2 along N and R for the curvature kN along N and kR along R's part across the tangent.
// 1, or 0 when R has no such part.
int zs_msf_set_Bez_P2_kN_kR(int n, const double* N, const double* CV0, const double* CV1,
                            double* CV2, const double* R, double kN, double kR);
// Third-order contact with the surface's normal section at uv; the points keep their places along
// the tangent and, unless `replace`, their offsets from the section's plane. `flat` takes the
// tangent plane for the surface. 1 done, 0 without a tangent plane, -1 without a direction in it.
int zs_msf_set_Bez_G3(int n, double* CV0, double* CV1, double* CV2, double* CV3,
                      const nq_ob* srfObj, const double* uv, int replace, int flat);

// Gives a cubic between the sides' normals N0 and N1 arms in proportion to the distances from its
// ends to where their tangents meet. 0, or -1 when these meet too near or too far.
int zs_msf_Bez_cubic_to_shoulder(const double* N0, const double* N1, const double* CV0, double* CV1,
                                 double* CV2, const double* CV3);
// Shifts the inner points C1 and C2 along the end arms A0 A1 and B0 B1 until the leg between them
// is as long as the mean of the legs to C0 and C3, whatever the degree. 0, or -1 for arms of no
// length.
int zs_msf_Bez_smooth_inner_CV_pair(int n, const double* N0, const double* A0, const double* A1,
                                    const double* N1, const double* B0, const double* B1,
                                    const double* C0, double* C1, double* C2, const double* C3);

namespace msf {

Vector bezierAt(int n, const double* cvs, double t, int derivative = 0);
// Towards the centre of curvature at t; zero where the section stands still.
Vector curvatureVector(const zs_msf_xsection* x, double t);
// Raises the section to that degree, unless it has a higher one; the curve stays.
void zs_msf_xse_Bez_raise_deg(zs_msf_xsection* x, int degree);

// Overwrites the control points of a spline in space, in order.
void loadPoints(nq_spline* bs, const double* cvs);

// The spline, borrowed, whose knots the sections of a tube or profile have; null for other kinds.
const nq_spline* sectionTemplate(const zs_msf_header* header);

}  // namespace msf
