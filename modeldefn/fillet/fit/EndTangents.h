#pragma once

#include "modeldefn/fillet/records/Records.h"

// How cross-sections change along the rail, estimated from the cubic through four of them. A
// "section vector" is a section's control points in one row of nd numbers.

// The weights of P1 - P0, P2 - P0 and P3 - P0 in the cubic's first (a) and second (b) derivative
// at t0. The parameters may rise or fall. 0, or -1 when two are too close.
int zs_msf_cubic_deriv_coeffs(double t0, double t1, double t2, double t3, double* a1, double* a2,
                              double* a3, double* b1, double* b2, double* b3);
void zs_msf_cubic_deriv_estimate(int dim, double w1, double w2, double w3, const double* P0,
                                 const double* P1, const double* P2, const double* P3, double* out);
// 1 when both contacts of the sections at these places of the ring move on, turning by at most 10
// degrees from step to step.
int zs_msf_verify_xses_for_deriv_est(const zs_msf_header* header, int i0, int i1, int i2, int i3);

// The derivatives of d numbers, from offset o, at section i of n, from it and three more in steps
// of s: behind it (dir 1) or before it (0). An end that has none there stands for the other end,
// as on a closed rail. Without D2, D1 is made unit. 0, or -1 for sections that do not exist, -2
// equal parameters, -3 no length, -4 a direction against the first step.
int zs_msf_fit_end_deriv(int d, int o, int n, int i, int dir, int s, const double* const* sections,
                         const double* u, double* D1, double* D2);
// Presses the contact's part of T, which has d numbers, into the plane with the unit normal N.
void zs_msf_fit_tan_to_side_plane(int renorm, double* T, int side, int d, const double* N);
// Where two pieces meet in the section X, turns T_cur (mode 1) or T_prev (0) into the other's
// tangent planes, if these differ by a_min to a_max degrees.
void zs_msf_fit_match_prev_tan(int nd, int mode, const double* X, double* T_prev, double* T_cur,
                               double a_max, double a_min);
