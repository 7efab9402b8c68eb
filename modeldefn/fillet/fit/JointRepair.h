#pragma once

#include "modeldefn/fillet/records/Records.h"

// The joints between Bezier spans that were fitted apart.

// Gives both spans of a joint that is not smooth the mean of their derivatives, if that makes it
// so. Mode 1 looks at tangent planes, mode 2 from degree 5 on at curvatures too; other modes and
// degrees below 3 do nothing. 1 when a joint was repaired, else 2 when one could not be, else 0.
int zs_msf_fit_repair_joints(int mode, double g2_tol, const zs_msf_header* header, nq_spline* S);

// 1 when the end of s1 in u meets the start of s2 within the sine angle_tol and, with `cont` 2,
// the relative difference of curvature g2_tol. Radii above the environment variable
// VINDO_G2_INFINITY_TOL, or else 100000, count as flat. Tells the largest values found.
int zs_msf_srf_joint_dev(const nq_surface* s1, const nq_surface* s2, int cont, double angle_tol,
                         double g2_tol, double* sine, double* g2);
