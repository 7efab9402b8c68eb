#pragma once

#include "modeldefn/fillet/records/Records.h"

// Circular arcs as single polynomial Bezier curves.

// The n + 1 points (n from 3 to 7) of the arc about O that starts at O + r D and turns by phi
// radians towards T. Nothing is written for another degree or without a header.
void zs_msf_bez_arc(const zs_msf_header* header, int n, const double* O, const double* D,
                    const double* T, double r, double* cvs, double phi);
void zs_msf_bez_half_circle_7(const double* O, const double* D, const double* T, double r,
                              double* cvs);

// Bring a section of degree 4, 5 or 6 nearer to the circle of its centre and radius. T0 and T1
// point from the ends into the curve, N0 and N1 to the centre; c is the cosine of half the turn.
// Plain and chordal fillets and turns below two degrees stay as they are.
//
// The quartic fit returns 1 when done, 0 when there was nothing to do. The others tell the end
// curvatures; once fitted with `modeInForce`, a^2 / r.
int zs_msf_xse_fit_circle_deg4(int circular, int chordal, int plain, zs_msf_xsection* x,
                               const double* T0, const double* T1, const double* N0,
                               const double* N1, double c);
void zs_msf_xse_fit_circle_deg5(int circular, int chordal, int plain, zs_msf_xsection* x,
                                const double* T0, const double* T1, const double* N0,
                                const double* N1, double c, double* K0, double* K1, int modeInForce,
                                double a);
void zs_msf_xse_fit_circle_deg6(int circular, int chordal, int plain, zs_msf_xsection* x,
                                const double* T0, const double* T1, const double* N0,
                                const double* N1, double c, double* K0, double* K1, int modeInForce,
                                double a);

// The size of the section's curvature along the unit normal N at a side; 0 without a tangent.
double zs_msf_xse_end_curvature(const zs_msf_xsection* x, int side, const double* N);
