#pragma once

#include <vector>

#include "krNQ/Owned.h"
#include "modeldefn/fillet/records/Header.h"
#include "modeldefn/fillet/records/Settings.h"

// Fitting a new surface through sections that are taken from an old one, in a header of its own.

// The control points of the surface's curve at u, as a section holds them. Their number; 0, and
// nothing is written, when they are too many or have weights.
int zs_msf_srf_iso_u_cvs(const nq_surface* srf, double u, double* cvs);

// How many sections a fit of that degree needs: enough for each span, and 8 for each width.
int zs_msf_refit_n_xses(const nq_surface* srf, int degree);

namespace msf {

// About `count` even steps in u from end to end, with all knots and at least `perSpan` in a span.
std::vector<double> samplesInU(const nq_surface* srf, int count, int perSpan = 2);

// A header for given sections of one Bezier span. Both sides are the surface, which may be null,
// borrowed.
OwnedHeader headerForSections(int degree, nq_surface* srf, double dist_tol, double angle_tol);

// Appends a section whose contacts are the points (u, v0) and (u, v1) of the sides' first entries.
void addSectionOn(zs_msf_header* header, double u, double v0, double v1, const double* cvs);

// Takes the first surface out of the header, and frees the others; null when it has none.
krNQ::OwnedSurface takeSurface(zs_msf_header* header);
// Fits with end derivatives, then takes the first surface as takeSurface() does.
krNQ::OwnedSurface fitAndTake(zs_msf_header* header, const FitOptions& options,
                              int* fit_flag = nullptr);

// The angle tolerance for sections of the type: one that only touches a side has not its normal.
double angleToleranceFor(int xsectType, double angle_tol);

}  // namespace msf
